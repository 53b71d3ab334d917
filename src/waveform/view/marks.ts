import { markerEnd } from '../../core/documents/markers';
import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';
import { markerColor } from '../../timeline/marker-color';
import type { WaveformView } from './waveform-view';

/** Draws what lies over the waveform: the file's end, markers and the selection. */
export function drawMarks(canvas: CrispCanvas, view: WaveformView): void {
  const { width, height } = canvas;
  const { doc, waveHeight } = view;
  const lanes = view.lanes();
  canvas.clear();
  for (const { top } of view.layered ? [] : lanes.slice(1)) canvas.level(readCssVar('--divider'), top - 1);
  const end = view.xOf(doc.length);
  if (end < width) canvas.fill(readCssVar('--bg-panel-alt'), Math.max(0, end), 0, width, height);
  if (view.app.prefs.get('showMarkerLines')) drawMarkerLines(canvas, view);
  if (!doc.hasSelection) return;
  const left = view.xOf(doc.selection.start);
  const right = view.xOf(doc.selection.end);
  for (const { top, bottom } of view.enabledLanes()) {
    canvas.fill(readCssVar('--sel-bg'), Math.max(0, left), top, Math.min(width, right), bottom);
  }
  if (left >= 0) canvas.upright(readCssVar('--sel-edge'), left, 0, waveHeight);
  if (right <= width) canvas.upright(readCssVar('--sel-edge'), right - 1, 0, waveHeight);
}

function drawMarkerLines(canvas: CrispCanvas, view: WaveformView): void {
  const markers = view.markers();
  for (const marker of markers) {
    if (marker.duration === 0) continue;
    const left = view.xOf(marker.start);
    const right = view.xOf(markerEnd(marker));
    if (right < 0 || left > canvas.width) continue;
    canvas.fill(readCssVar('--marker-range'), left, 0, right, canvas.height);
  }
  for (const { start, type } of markers) {
    const x = view.xOf(start);
    if (x >= 0 && x <= canvas.width) canvas.dashed(markerColor(type), x);
  }
}
