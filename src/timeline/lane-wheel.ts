import type { TimelineView } from './timeline-view';
import { wheelZoom } from './zoom';

const pixelsPerLine = 16;

/**
 * Handles the mouse wheel on the lanes: zooms in time, or scrolls if the wheel turns horizontally or Shift is held.
 * With Alt, it calls `onAltWheel` with the distance in pixels.
 */
export function handleLaneWheel(
  view: TimelineView,
  event: WheelEvent,
  onAltWheel: (pixels: number) => void,
): void {
  // A pinch on a trackpad. Otherwise, a page that was zoomed until only the lanes are visible would stay zoomed.
  if (event.ctrlKey && document.documentElement.hasAttribute('data-zoomed')) return;
  event.preventDefault();
  const { app, doc, width } = view;
  const unit = pixelsPerUnit(event, view.surface);
  const deltaY = event.deltaY * unit;
  const deltaX = event.shiftKey && event.deltaX === 0 ? deltaY : event.deltaX * unit;
  if (event.altKey) {
    onAltWheel(deltaY);
  } else if (event.shiftKey || Math.abs(deltaX) > Math.abs(deltaY)) {
    const frames = deltaX * view.fpp;
    doc.setView(doc.view.start + frames, doc.view.end + frames);
  } else {
    wheelZoom(app, doc, { deltaY, ctrlKey: event.ctrlKey }, view.pointIn(event).x, width);
  }
}

/** Returns the pixels per unit of a wheel event, since some browsers report lines or pages. */
export function pixelsPerUnit({ deltaMode }: WheelEvent, surface: HTMLElement): number {
  if (deltaMode === WheelEvent.DOM_DELTA_LINE) return pixelsPerLine;
  return deltaMode === WheelEvent.DOM_DELTA_PAGE ? surface.clientHeight : 1;
}
