import { buildElement } from '../core/ui/element';
import './legend.css';

export interface LegendEntry {
  readonly label: string;
  readonly color: string;
  readonly dashed?: boolean;
}

/** Shows the meaning of the colours of a graph. */
export function buildLegend() {
  const el = buildElement('div.legend');
  let shown = '';
  return {
    el,
    show(entries: readonly LegendEntry[]): void {
      const key = JSON.stringify(entries);
      if (key === shown) return;
      shown = key;
      el.replaceChildren(
        ...entries.map(({ label, color, dashed }) =>
          buildElement('span', { class: dashed ? 'dashed' : '', style: { '--swatch': color } }, label),
        ),
      );
    },
  };
}
