import type { App } from '../../core/app';
import { TimelineEditor } from '../../timeline/timeline-editor';

const gap = 12;

/** Moves a dialog that covers the selection beside or below it, if there is enough space. */
export function placeBesideSelection({ active, currentView }: App, dialog: HTMLElement): void {
  if (!active || !(currentView instanceof TimelineEditor)) return;
  const { start, end } = active.selection;
  if (end <= start || !currentView.surface.isConnected) return;
  const lanes = currentView.surface.getBoundingClientRect();
  const left = Math.max(lanes.left, lanes.left + currentView.xOf(start));
  const right = Math.min(lanes.right, lanes.left + currentView.xOf(end));
  const box = dialog.getBoundingClientRect();
  const isBeside = right <= left || box.left >= right || box.right <= left || box.top >= lanes.bottom;
  if (isBeside) return;
  const move = (x: number, y: number) => {
    dialog.style.translate = `${x}px ${y}px`;
    addEventListener('resize', () => dialog.style.removeProperty('translate'), { once: true });
  };
  if (right + box.width + 2 * gap <= innerWidth) move(right + gap - box.left, 0);
  else if (left - box.width - 2 * gap >= 0) move(left - gap - box.right, 0);
  else if (lanes.bottom + box.height + 2 * gap <= innerHeight) move(0, lanes.bottom + gap - box.top);
}
