import type { MarkerType } from '../core/documents/markers';
import { readCssVar } from '../core/ui/colors';

/** The colour of a marker's flag and line. Types without a colour of their own use that of cue markers. */
export function markerColor(type: MarkerType): string {
  return (type !== 'cue' && readCssVar(`--marker-${type}`)) || readCssVar('--marker');
}
