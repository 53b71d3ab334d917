import { onDrag } from '../../core/ui/drag';
import type { SlotRow } from './slot-row';

/** Makes slots draggable by their grip, and highlights the target. `drop` receives indices. */
export function dragSlots(rows: readonly SlotRow[], drop: (from: number, to: number) => void): void {
  for (const [from, { el, grip }] of rows.entries()) {
    onDrag(grip, (press) => {
      if (el.classList.contains('empty')) return undefined;
      press.preventDefault();
      const centers = rows.map((row) => {
        const { top, height } = row.el.getBoundingClientRect();
        return top + height / 2;
      });
      let to = from;
      const finish = (place: number) => {
        el.classList.remove('dragging');
        rows[to].el.classList.remove('drop-target');
        if (place !== from) drop(from, place);
      };
      el.classList.add('dragging');
      return {
        move({ clientY }) {
          rows[to].el.classList.remove('drop-target');
          const below = centers.findIndex((middle) => middle > clientY);
          if (below < 0) to = rows.length - 1;
          else to = below > from ? below - 1 : below;
          if (to !== from) rows[to].el.classList.add('drop-target');
        },
        end: () => finish(to),
        cancel: () => finish(from),
      };
    });
  }
}
