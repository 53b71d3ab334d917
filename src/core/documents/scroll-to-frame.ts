import type { AppDocument } from './document';

/** Scrolls a frame into view if it is not visible, and shows a tenth of the view before it. */
export function scrollToFrame(document: AppDocument, frame: number): void {
  const { start, end } = document.view;
  if (frame >= start && frame <= end) return;
  const span = end - start;
  document.setView(frame - span / 10, frame + span * 0.9);
}
