import type { TimelineView } from './timeline-view';
import { wheelZoom } from './zoom';

const pixelsPerLine = 16;

/**
 * Zooms in time, or scrolls when the wheel turns sideways or with Shift. What it does with Alt is up to the editor,
 * which is told by how many pixels the wheel turned.
 */
export function handleLaneWheel(
  view: TimelineView,
  event: WheelEvent,
  turnWithAlt: (pixels: number) => void,
): void {
  event.preventDefault();
  const { app, doc, width } = view;
  const unit = pixelsPerUnit(event, view.surface);
  const deltaY = event.deltaY * unit;
  const deltaX = event.shiftKey && event.deltaX === 0 ? deltaY : event.deltaX * unit;
  if (event.altKey) {
    turnWithAlt(deltaY);
  } else if (event.shiftKey || Math.abs(deltaX) > Math.abs(deltaY)) {
    const frames = deltaX * view.fpp;
    doc.setView(doc.view.start + frames, doc.view.end + frames);
  } else {
    wheelZoom(app, doc, { deltaY, ctrlKey: event.ctrlKey }, view.pointIn(event).x, width);
  }
}

/** Some browsers count in lines or pages. */
export function pixelsPerUnit({ deltaMode }: WheelEvent, surface: HTMLElement): number {
  if (deltaMode === WheelEvent.DOM_DELTA_LINE) return pixelsPerLine;
  return deltaMode === WheelEvent.DOM_DELTA_PAGE ? surface.clientHeight : 1;
}
