import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';
import { drawMarkerLines, drawSelectionEdges } from '../../timeline/marks';
import type { WaveformView } from './waveform-view';

/** Draws the overlay of the waveform: the end of the file, markers and the selection. */
export function drawMarks(canvas: CrispCanvas, view: WaveformView): void {
  const { width, height } = canvas;
  const { doc, waveHeight } = view;
  canvas.clear();
  for (const { top } of view.distinctLanes().slice(1)) {
    canvas.horizontalLine(readCssVar('--divider'), top - 1);
  }
  const end = view.xOf(doc.length);
  if (end < width) canvas.fill(readCssVar('--bg-panel-alt'), Math.max(0, end), 0, width, height);
  drawMarkerLines(canvas, view, view.markers());
  if (doc.hasSelection) {
    const left = Math.max(0, view.xOf(doc.selection.start));
    const right = Math.min(width, view.xOf(doc.selection.end));
    for (const { top, bottom } of view.enabledLanes()) {
      canvas.fill(readCssVar('--sel-bg'), left, top, right, bottom);
    }
  }
  drawSelectionEdges(canvas, view, waveHeight);
}
