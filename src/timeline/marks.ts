import { type Marker, markerEdges, markerTypes } from '../core/documents/markers';
import { readCssVar } from '../core/ui/colors';
import type { CrispCanvas } from '../core/ui/crisp-canvas';
import { markerColor } from './marker-color';
import type { TimelineView } from './timeline-view';

/** Draws lines at the start and end of markers over the whole height, unless the settings hide them. */
export function drawMarkerLines(canvas: CrispCanvas, view: TimelineView, markers: readonly Marker[]): void {
  if (!view.app.prefs.get('showMarkerLines')) return;
  for (const { id } of markerTypes) {
    const ofType = markers.filter(({ type }) => type === id);
    const places = markerEdges(ofType).map((frame) => view.xOf(frame));
    canvas.dashedLines(
      markerColor(id),
      places.filter((x) => x >= 0 && x <= canvas.width),
    );
  }
}

/** Draws the visible edges of the selection. */
export function drawSelectionEdges(canvas: CrispCanvas, view: TimelineView, height: number): void {
  const { hasSelection, selection } = view.doc;
  if (!hasSelection) return;
  const left = view.xOf(selection.start);
  const right = view.xOf(selection.end);
  if (left >= 0) canvas.verticalLine(readCssVar('--sel-edge'), left, 0, height);
  if (right <= canvas.width) canvas.verticalLine(readCssVar('--sel-edge'), right - 1, 0, height);
}
