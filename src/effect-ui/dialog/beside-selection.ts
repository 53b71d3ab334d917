import type { App } from '../../core/app';
import type { TimelineView } from '../../timeline/timeline-view';

const gap = 12;

/** Moves a dialog off the selection that it works on, where there is room for it beside or below. */
export function placeBesideSelection({ active, currentView }: App, dialog: HTMLElement): void {
  if (!active || !currentView || !('xOf' in currentView)) return;
  const view = currentView as unknown as TimelineView;
  const { start, end } = active.selection;
  if (end <= start || !view.surface.isConnected) return;
  const lanes = view.surface.getBoundingClientRect();
  const left = Math.max(lanes.left, lanes.left + view.xOf(start));
  const right = Math.min(lanes.right, lanes.left + view.xOf(end));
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
