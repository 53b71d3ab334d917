import type { AppDocument } from './document';

/** Brings a frame into sight where it is not, with a little of what comes before it. */
export function scrollToFrame(document: AppDocument, frame: number): void {
  const { start, end } = document.view;
  if (frame >= start && frame <= end) return;
  const span = end - start;
  document.setView(frame - span / 10, frame + span * 0.9);
}
