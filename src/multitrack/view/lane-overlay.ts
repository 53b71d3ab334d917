import type { Marker } from '../../core/documents/markers';
import { readCssVar } from '../../core/ui/colors';
import { canvasLabelFont } from '../../core/ui/crisp-canvas';
import { drawMarkerLines, drawSelectionEdges } from '../../timeline/marks';
import { drawClipOverlays } from './clip-overlay';
import type { ClipRect } from './clip-rects';
import { drawAutomation } from './envelopes';
import type { MultitrackView } from './multitrack-view';

/**
 * Draws the layer above the waveforms: outlines and handles of clips, automation, markers and the hints of gestures.
 */
export function drawLaneOverlay(view: MultitrackView, rects: readonly ClipRect[]): void {
  const { canvas, height, width, contentHeight, scrollY } = view;
  const { context } = canvas;
  canvas.clear();
  context.font = canvasLabelFont.replace(/^\d+px/, '11px');
  context.textBaseline = 'middle';
  // Drawn before the names of clips, so that it doesn't tint them.
  const markers = view.markers();
  drawMarkerRanges(view, markers);
  drawClipOverlays(view, rects);
  drawGrowingTake(view);
  for (const row of view.visibleRows()) drawAutomation(view, row);
  drawMarkerLines(canvas, view, markers);
  drawSelectionEdges(canvas, view, height);
  drawGestureHints(view);
  const end = contentHeight - scrollY;
  if (end < height) {
    context.globalAlpha = 0.5;
    canvas.fill(readCssVar('--bg-panel-alt'), 0, end, width, height);
    context.globalAlpha = 1;
  }
}

function drawMarkerRanges(view: MultitrackView, markers: readonly Marker[]): void {
  if (!view.app.prefs.get('showMarkerLines')) return;
  const { canvas, width, height } = view;
  for (const { start, duration } of markers) {
    const [left, right] = [view.xOf(start), view.xOf(start + duration)];
    if (duration > 0 && right > 0 && left < width) {
      canvas.fill(readCssVar('--marker-range'), Math.max(0, left), 0, Math.min(width, right), height);
    }
  }
}

/** Draws the growing take of a recording on the armed tracks. */
function drawGrowingTake(view: MultitrackView): void {
  const { app, canvas, doc, scrollY, width } = view;
  const take = app.multitrack?.growingTake(doc);
  const [left, right] = [view.xOf(take?.start ?? 0), view.xOf(view.playhead)];
  if (!take || right <= 0 || left >= right) return;
  canvas.context.globalAlpha = 0.35;
  for (const { track, top, height } of view.visibleRows()) {
    if (!take.tracks.includes(track.id)) continue;
    const y = top - scrollY;
    canvas.fill(readCssVar('--meter-red'), Math.max(0, left), y + 1, Math.min(width, right), y + height - 1);
  }
  canvas.context.globalAlpha = 1;
}

function drawGestureHints(view: MultitrackView): void {
  const { canvas, marquee, snapLine, dropHint, splitHint, width, scrollY } = view;
  const { context } = canvas;
  if (marquee) {
    const { left, top, right, bottom } = marquee;
    canvas.fill(readCssVar('--accent-soft'), left, top, right, bottom);
    context.setLineDash([4, 3]);
    context.strokeStyle = readCssVar('--sel-edge');
    context.strokeRect(left + 0.5, top + 0.5, right - left, bottom - top);
    context.setLineDash([]);
  }
  if (snapLine !== null) {
    context.globalAlpha = 0.8;
    canvas.verticalLine(readCssVar('--text-strong'), view.xOf(snapLine));
    context.globalAlpha = 1;
  }
  if (dropHint) {
    const row = dropHint.trackId ? view.rowOf(dropHint.trackId) : null;
    const top = (row?.top ?? view.contentHeight) - scrollY + 2;
    context.lineWidth = 2;
    context.strokeStyle = readCssVar('--accent');
    context.strokeRect(view.xOf(dropHint.at), top, Math.min(120, width), (row?.height ?? 60) - 4);
    context.lineWidth = 1;
  }
  if (splitHint) {
    const top = splitHint.row.top - scrollY;
    const color = readCssVar('--playhead');
    if (splitHint.allTracks) canvas.verticalLine(color, view.xOf(splitHint.frame));
    else canvas.verticalLine(color, view.xOf(splitHint.frame), top, top + splitHint.row.height);
  }
}
