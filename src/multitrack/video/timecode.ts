import type { Prefs } from '../../core/prefs';

const alignments: Readonly<Record<string, string>> = {
  t: 'start',
  m: 'center',
  b: 'end',
  l: 'start',
  c: 'center',
  r: 'end',
};

/** Applies the settings for position, size and background of the timecode overlay. */
export function styleTimecode({ style }: HTMLElement, prefs: Prefs): void {
  const position = prefs.get('videoTcPosition');
  const [row, column] = /^[tmb][lcr]$/.test(position) ? position : 'bc';
  style.placeSelf = `${alignments[row]} ${alignments[column]}`;
  style.setProperty('--scale', String(prefs.get('videoTcSize') / 100));
  style.backgroundColor = `rgb(0 0 0 / ${prefs.get('videoTcOpacity')}%)`;
}
