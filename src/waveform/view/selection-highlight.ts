import { type Color, parseCssColor, readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import type { Lane } from './lanes';

/**
 * Gives the selected part of the waveform its own colour by lighting it. Moving the light over the finished
 * picture costs nothing, where drawing the waveform in two colours would have to start again at every step.
 */
export class SelectionHighlight {
  readonly el = buildElement('div.selection-highlight');

  /** Lights the lanes from `left` to `right`. Without any, the light is out. */
  show(left: number, right: number, lanes: readonly Lane[]): void {
    this.el.hidden = !(right > left) || lanes.length === 0;
    if (this.el.hidden) return;
    const colorStyles = highlightStyles(
      parseCssColor(readCssVar('--wave')),
      parseCssColor(readCssVar('--wave-sel')),
    );
    const { style } = this.el;
    style.left = `${left}px`;
    style.width = `${right - left}px`;
    while (this.el.childElementCount > lanes.length) this.el.lastChild!.remove();
    while (this.el.childElementCount < lanes.length) this.el.append(buildElement('div'));
    for (const [index, { top, bottom }] of lanes.entries()) {
      const { style } = this.el.children[index] as HTMLElement;
      style.top = `${top}px`;
      style.height = `${bottom - top}px`;
      for (const [name, value] of Object.entries(colorStyles)) style.setProperty(name, value);
    }
  }
}

/**
 * The styles that turn one colour into another, near enough: they brighten in the dark theme and darken in the light one.
 * With a tint of its own the light would colour the grid as well.
 */
function highlightStyles(from: Color, to: Color): Record<string, string> {
  const brightens = to[0] + to[1] + to[2] >= from[0] + from[1] + from[2];
  const shares = [0, 1, 2].map((i) => (brightens ? from[i] / to[i] : (1 - from[i]) / (1 - to[i])));
  const share = Math.min(1, ...shares.filter(Number.isFinite));
  if (navigator.vendor.startsWith('Apple')) {
    // WebKit has no blend modes over canvases, and Firefox no such filters.
    const brightness = `brightness(${1 / share})`;
    const filter = brightens ? brightness : `invert(1) ${brightness} invert(1)`;
    return { '-webkit-backdrop-filter': filter, 'backdrop-filter': filter };
  }
  const grey = Math.round((brightens ? 1 - share : share) * 255);
  return {
    background: `rgb(${grey} ${grey} ${grey})`,
    'mix-blend-mode': brightens ? 'color-dodge' : 'color-burn',
  };
}
