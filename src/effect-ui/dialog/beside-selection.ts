import type { App } from '../../core/app';
import { TimelineEditor } from '../../timeline/timeline-editor';

const gap = 12;

/**
 * Moves a dialog that covers the selection beside or below it, if there is enough space.
 * @param closed Aborted when the dialog closes.
 */
export function placeBesideSelection(
  { active, currentView }: App,
  dialog: HTMLElement,
  closed: AbortSignal,
): void {
  if (!active || !(currentView instanceof TimelineEditor)) return;
  const { start, end } = active.selection;
  if (end <= start || !currentView.surface.isConnected) return;
  const editorBox = currentView.surface.getBoundingClientRect();
  const left = Math.max(editorBox.left, editorBox.left + currentView.xOf(start));
  const right = Math.min(editorBox.right, editorBox.left + currentView.xOf(end));
  const dialogBox = dialog.getBoundingClientRect();
  const isBeside =
    right <= left || dialogBox.left >= right || dialogBox.right <= left || dialogBox.top >= editorBox.bottom;
  if (isBeside) return;
  const move = (x: number) => {
    dialog.style.translate = `${x}px`;
    // Without the signal, the window would keep the dialog and its document in memory.
    const moveBack = () => dialog.style.removeProperty('translate');
    addEventListener('resize', moveBack, { once: true, signal: closed });
  };
  // The dialog is centered as if its collapsed sections were expanded.
  const fullHeight = innerHeight - 2 * dialogBox.top;
  if (right + dialogBox.width + 2 * gap <= innerWidth) move(right + gap - dialogBox.left);
  else if (left - dialogBox.width - 2 * gap >= 0) move(left - gap - dialogBox.right);
  else if (editorBox.bottom + fullHeight + 2 * gap <= innerHeight)
    dialog.parentElement!.style.setProperty('--space-above', `${editorBox.bottom}px`);
}
