import type { MarkerType } from '../core/documents/markers';
import { readCssVar } from '../core/ui/colors';

/** The colour of a marker's flag and line. Types without one of their own look like cue markers. */
export function markerColor(type: MarkerType): string {
  return (type !== 'cue' && readCssVar(`--marker-${type}`)) || readCssVar('--marker');
}
