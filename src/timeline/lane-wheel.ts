import type { WaveformView } from '../waveform/view/waveform-view';
import { wheelZoom } from './zoom';

const ampPerPixel = 1.0015;
const pixelsPerLine = 16;

/** Zooms in time, or scrolls when the wheel turns sideways or with Shift. With Alt it zooms the level. */
export function handleLaneWheel(view: WaveformView, event: WheelEvent): void {
  event.preventDefault();
  const { app, doc, width, height } = view;
  // Some browsers count in lines or pages.
  const unit = [1, pixelsPerLine, height][event.deltaMode];
  const deltaY = event.deltaY * unit;
  const deltaX = event.shiftKey && event.deltaX === 0 ? deltaY : event.deltaX * unit;
  if (event.altKey) {
    doc.setAmp(doc.view.amp * ampPerPixel ** -deltaY);
  } else if (event.shiftKey || Math.abs(deltaX) > Math.abs(deltaY)) {
    const frames = deltaX * view.fpp;
    doc.setView(doc.view.start + frames, doc.view.end + frames);
  } else {
    wheelZoom(app, doc, { deltaY, ctrlKey: event.ctrlKey }, view.pointIn(event).x, width);
  }
}
