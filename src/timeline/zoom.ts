import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { minViewFrames } from '../core/documents/timeline-document';
import type { FrameRange } from '../core/frame-range';

/** The factor by which one step of zooming in changes the length of the view. */
export function zoomStepFactor(app: App): number {
  return 1 - app.prefs.get('zoomStep') / 100;
}

/**
 * Zooms in time: multiplies the length of the view by a factor. The playhead stays in place or, if it is not visible,
 * the centre.
 */
export function zoomAroundPlayhead(app: App, factor: number): void {
  const document = app.active;
  if (!document) return;
  const { start, end } = document.view;
  const anchor = isInView(document, app.playhead) ? app.playhead : (start + end) / 2;
  zoomAround(document, anchor, factor);
}

/** Zooms in time by the mouse wheel, around the pointer at `x` in a view that is `width` pixels wide. */
export function wheelZoom(
  app: App,
  document: AppDocument,
  wheel: Pick<WheelEvent, 'deltaY' | 'ctrlKey'>,
  x: number,
  width: number,
): void {
  const { start, end } = document.view;
  const speed = app.prefs.get('wheelZoomFactor');
  const keepsPlayhead = app.prefs.get('wheelZoomAnchor') === 'playhead' && isInView(document, app.playhead);
  const anchor = keepsPlayhead ? app.playhead : start + (x / width) * (end - start);
  zoomAround(document, anchor, 1.0025 ** (wheel.deltaY * (wheel.ctrlKey ? 3 : 1) * speed));
}

export function isInView({ view }: AppDocument, frame: number): boolean {
  return frame >= view.start && frame <= view.end;
}

/** Centres the view on a frame. Default: without a change of its length. */
export function centerView(
  document: AppDocument,
  frame: number,
  span = document.view.end - document.view.start,
): void {
  const half = Math.max(minViewFrames, span) / 2;
  document.setView(frame - half, frame + half);
}

/** Shows a range of frames with a small margin on both sides. */
export function zoomToRange(document: AppDocument, { start, end }: FrameRange): void {
  const margin = (end - start) * 0.02;
  document.setView(start - margin, end + margin);
}

function zoomAround(document: AppDocument, anchor: number, factor: number): void {
  const { start, end } = document.view;
  // At the minimum length, zooming in must not scroll the view.
  const share = Math.max(factor, minViewFrames / (end - start));
  document.setView(anchor - (anchor - start) * share, anchor + (end - anchor) * share);
}
