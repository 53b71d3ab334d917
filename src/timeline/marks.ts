import { type Marker, markerEnd } from '../core/documents/markers';
import { readCssVar } from '../core/ui/colors';
import type { CrispCanvas } from '../core/ui/crisp-canvas';
import { markerColor } from './marker-color';
import type { TimelineView } from './timeline-view';

/** Draws the markers over the whole height, unless the settings keep them to the ruler. */
export function drawMarkerLines(canvas: CrispCanvas, view: TimelineView, markers: readonly Marker[]): void {
  if (!view.app.prefs.get('showMarkerLines')) return;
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

/** Draws where the selection begins and ends, as far as that is in view. */
export function drawSelectionEdges(canvas: CrispCanvas, view: TimelineView, height: number): void {
  const { hasSelection, selection } = view.doc;
  if (!hasSelection) return;
  const left = view.xOf(selection.start);
  const right = view.xOf(selection.end);
  if (left >= 0) canvas.upright(readCssVar('--sel-edge'), left, 0, height);
  if (right <= canvas.width) canvas.upright(readCssVar('--sel-edge'), right - 1, 0, height);
}
