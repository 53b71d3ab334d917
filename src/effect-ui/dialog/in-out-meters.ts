import { gainToDb } from '../../core/decibels';
import { buildElement } from '../../core/ui/element';
import './in-out-meters.css';

/** The quietest level that shows, in dB. */
const floor = -60;

export interface InOutMeters {
  readonly el: HTMLElement;
  /** Shows linear peaks, one or two a row. */
  set(input: readonly number[], output: readonly number[]): void;
}

/** What goes into an effect and what comes out, side by side for the eye. */
export function createInOutMeters(): InOutMeters {
  const rows = ['In', 'Out'].map((label) => {
    const bars = [buildElement('span.bar'), buildElement('span.bar')];
    return { bars, cells: [buildElement('span', label), buildElement('span.bars', bars)] };
  });
  return {
    el: buildElement(
      'div.in-out-meters',
      { 'aria-hidden': 'true' },
      rows.flatMap(({ cells }) => cells),
    ),
    set(...levels) {
      for (const [row, { bars }] of rows.entries()) {
        for (const [channel, bar] of bars.entries()) {
          const level = levels[row][channel] ?? levels[row][0] ?? 0;
          bar.style.setProperty('--level', String(levelShare(level)));
          bar.classList.toggle('clipping', level >= 0.999);
        }
      }
    },
  };
}

function levelShare(level: number): number {
  return level <= 0.001 ? 0 : Math.min(1, Math.max(0, 1 - gainToDb(level) / floor));
}
