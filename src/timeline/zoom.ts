import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { minViewFrames } from '../core/documents/timeline-document';
import type { FrameRange } from '../core/frame-range';

/** What one step of zooming in leaves of the view's span. */
export function zoomStepFactor(app: App): number {
  return 1 - app.prefs.get('zoomStep') / 100;
}

/** Zooms in time by a factor on the view's span. The playhead stays in place, or else the middle. */
export function zoomAroundPlayhead(app: App, factor: number): void {
  const document = app.active;
  if (!document) return;
  const { start, end } = document.view;
  const anchor = isInView(document, app.playhead) ? app.playhead : (start + end) / 2;
  zoomAround(document, anchor, factor);
}

/** Zooms in time by a turn of the wheel, around the pointer at `x` in a view `width` pixels wide. */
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

/** Centres the view on a frame, and lets it keep its span unless another is given. */
export function centreView(
  document: AppDocument,
  frame: number,
  span = document.view.end - document.view.start,
): void {
  const half = Math.max(minViewFrames, span) / 2;
  document.setView(frame - half, frame + half);
}

/** Shows a range of frames with a little room on both sides. */
export function zoomToRange(document: AppDocument, { start, end }: FrameRange): void {
  const margin = (end - start) * 0.02;
  document.setView(start - margin, end + margin);
}

function zoomAround(document: AppDocument, anchor: number, factor: number): void {
  const { start, end } = document.view;
  // A view that cannot get any shorter must not wander off instead.
  const share = Math.max(factor, minViewFrames / (end - start));
  document.setView(anchor - (anchor - start) * share, anchor + (end - anchor) * share);
}
