import { type Color, parseCssColor, readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import type { Lane } from './lanes';

/**
 * Recolours the selected part of the waveform by blending elements over it. Moving these elements is cheap, while
 * drawing the waveform in two colours would redraw it at every step of a drag.
 */
export class SelectionHighlight {
  readonly el = buildElement('div.selection-highlight');

  /** Highlights the lanes from `left` to `right`. Hidden if the range or `lanes` is empty. */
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
 * Returns CSS styles that approximately turn one colour into another by brightening, as in the dark theme, or
 * darkening, as in the light one. The blend colour is grey, since a tint would colour the grid, too.
 */
function highlightStyles(from: Color, to: Color): Record<string, string> {
  const brightens = to[0] + to[1] + to[2] >= from[0] + from[1] + from[2];
  const shares = [0, 1, 2].map((i) => (brightens ? from[i] / to[i] : (1 - from[i]) / (1 - to[i])));
  const share = Math.min(1, ...shares.filter(Number.isFinite));
  if (navigator.vendor.startsWith('Apple')) {
    // WebKit can't blend elements over canvases. Firefox can't apply such backdrop filters.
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
