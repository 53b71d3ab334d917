import { type Color, parseCssColor, readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import type { Lane } from './lanes';

/**
 * Gives the selected part of the waveform its own colour by lighting it. Moving the light over the finished
 * picture costs nothing, where drawing the waveform in two colours would have to start again at every step.
 */
export class SelectionLight {
  readonly el = buildElement('div.selection-light');

  /** Lights the lanes from `left` to `right`. Without any, the light is out. */
  shine(left: number, right: number, lanes: readonly Lane[]): void {
    this.el.hidden = !(right > left) || lanes.length === 0;
    if (this.el.hidden) return;
    const { color, mode } = lightBetween(
      parseCssColor(readCssVar('--wave')),
      parseCssColor(readCssVar('--wave-sel')),
    );
    const { style } = this.el;
    style.left = `${left}px`;
    style.width = `${right - left}px`;
    style.mixBlendMode = mode;
    style.background = lanes
      .map(({ top, bottom }) => `linear-gradient(${color} 0 0) 0 ${top}px / 100% ${bottom - top}px no-repeat`)
      .join();
  }
}

/**
 * The grey light that turns one colour into another, near enough: a bright one for the dark theme, a shade for
 * the light one. With a tint of its own it would colour the grid as well.
 */
function lightBetween(from: Color, to: Color) {
  const brighter = to[0] + to[1] + to[2] >= from[0] + from[1] + from[2];
  const shares = [0, 1, 2].map((i) => (brighter ? from[i] / to[i] : (1 - from[i]) / (1 - to[i])));
  const share = Math.min(1, ...shares.filter(Number.isFinite));
  const grey = Math.round((brighter ? 1 - share : share) * 255);
  return { color: `rgb(${grey} ${grey} ${grey})`, mode: brighter ? 'color-dodge' : 'color-burn' };
}
