import { readCssVar } from '../../core/ui/colors';
export function getMarkerColor(type: string): string {
  return (type !== 'cue' && readCssVar(`--marker-${type}`)) || readCssVar('--marker');
}
