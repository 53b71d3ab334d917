import type { Prefs } from '../../core/prefs';

const places: Readonly<Record<string, string>> = {
  t: 'start',
  m: 'center',
  b: 'end',
  l: 'start',
  c: 'center',
  r: 'end',
};

/** Gives the time over the picture the place, size and ground that the settings say. */
export function styleTimecode({ style }: HTMLElement, prefs: Prefs): void {
  const position = prefs.get('videoTcPosition');
  const [row, column] = /^[tmb][lcr]$/.test(position) ? position : 'bc';
  style.placeSelf = `${places[row]} ${places[column]}`;
  const size = Math.min(100, Math.max(10, prefs.get('videoTcSize') || 30));
  const opacity = Math.min(100, Math.max(0, prefs.get('videoTcOpacity')));
  style.setProperty('--scale', String(size / 100));
  style.backgroundColor = `rgb(0 0 0 / ${opacity}%)`;
}
