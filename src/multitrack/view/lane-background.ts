import { getResolvedTheme } from '../../core/prefs/theme';
import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';
import { type ClipRect, clipColor } from './clip-rects';
import type { MultitrackView } from './multitrack-view';

/** Draws the layer below the waveforms: rows, the beat grid, the time selection and the bodies of clips. */
export function drawLaneBackground(
  canvas: CrispCanvas,
  view: MultitrackView,
  rects: readonly ClipRect[],
): void {
  const { width, height } = view;
  canvas.clear();
  canvas.fill(readCssVar('--bg-editor'), 0, 0, width, height);
  drawRows(canvas, view);
  drawBeatGrid(canvas, view);
  drawSelectedTime(canvas, view, Math.min(height, view.contentHeight - view.scrollY));
  drawClipBodies(canvas, view, rects);
}

/** Highlights the time selection from the top of the canvas to `bottom`. */
export function drawSelectedTime(canvas: CrispCanvas, view: MultitrackView, bottom: number): void {
  const { doc, width } = view;
  if (!doc.hasSelection) return;
  const [left, right] = [doc.selection.start, doc.selection.end].map((frame) => view.xOf(frame));
  if (right <= 0 || left >= width) return;
  canvas.fill(readCssVar('--accent-soft'), Math.max(0, left), 0, Math.min(width, right), bottom);
}

function drawRows(canvas: CrispCanvas, view: MultitrackView): void {
  const { width, scrollY, doc } = view;
  for (const { track, index, top: rowTop, height, total, autoHeight } of view.visibleRows()) {
    const top = rowTop - scrollY;
    const color = index % 2 === 1 ? '--bg-track-alt' : '--bg-track';
    canvas.fill(readCssVar(track.type === 'master' ? '--bg-panel-alt' : color), 0, top, width, top + height);
    if (track.id === doc.selectedTrack) canvas.fill(readCssVar('--grid'), 0, top, width, top + height);
    if (autoHeight > 0) canvas.fill(readCssVar('--bg-panel-alt'), 0, top + height, width, top + total);
    canvas.horizontalLine(readCssVar('--border'), top + total - 1);
  }
}

function drawBeatGrid(canvas: CrispCanvas, view: MultitrackView): void {
  if (view.app.prefs.get('timeFormat') !== 'bars') return;
  const step = view.rulerStepFrames();
  const { start, end } = view.doc.view;
  for (let frame = Math.ceil(start / step) * step; frame < end; frame += step) {
    canvas.verticalLine(readCssVar('--grid'), view.xOf(frame));
  }
}

/** Fills consecutive clips of the same style with one call. */
function drawClipBodies(canvas: CrispCanvas, view: MultitrackView, rects: readonly ClipRect[]): void {
  const { context } = canvas;
  const { doc, width } = view;
  const defaultAlpha = getResolvedTheme() === 'dark' ? 0.3 : 0.24;
  let style = '';
  let bodies = new Path2D();
  let bands = new Path2D();
  let fill = () => {};
  const offline: ClipRect[] = [];
  for (const rect of rects) {
    const { clip, row, boxTop, boxHeight, bandHeight } = rect;
    const isOffline = !doc.pool.get(clip.sourceId)?.channels.length;
    const selected = doc.selectedClips.has(clip.id);
    const color = clip.mute || isOffline ? readCssVar('--text-faint') : clipColor(clip, row.track);
    const [bodyAlpha, bandAlpha] = clip.mute ? [0.12, 0.3] : selected ? [0.5, 0.95] : [defaultAlpha, 0.7];
    const clipStyle = `${color} ${bodyAlpha}`;
    if (clipStyle !== style) {
      fill();
      style = clipStyle;
      const [allBodies, allBands] = [(bodies = new Path2D()), (bands = new Path2D())];
      fill = () => {
        context.fillStyle = color;
        context.globalAlpha = bodyAlpha;
        context.fill(allBodies);
        context.globalAlpha = bandAlpha;
        context.fill(allBands);
        context.globalAlpha = 1;
      };
    }
    const left = Math.round(Math.max(-2, rect.left));
    const visibleWidth = Math.max(1, Math.round(Math.min(width + 2, rect.right)) - left);
    bodies.rect(left, boxTop, visibleWidth, boxHeight);
    if (bandHeight > 0) bands.rect(left, boxTop, visibleWidth, bandHeight);
    if (isOffline) offline.push(rect);
  }
  fill();
  for (const rect of offline) drawHatching(canvas, rect, width);
}

/** Draws the hatching of a clip whose source is missing. */
export function drawHatching(
  { context }: CrispCanvas,
  rect: Pick<ClipRect, 'left' | 'right' | 'boxTop' | 'boxHeight'>,
  width: number,
): void {
  const { boxTop, boxHeight } = rect;
  const [left, right] = [Math.max(-2, rect.left), Math.min(width + 2, rect.right)];
  const strokeSize = Math.min(boxHeight, 40);
  const strokes = new Path2D();
  for (let x = Math.trunc(left / 12) * 12; x < right; x += 12) {
    strokes.moveTo(x, boxTop + boxHeight);
    strokes.lineTo(x + strokeSize, boxTop + boxHeight - strokeSize);
  }
  context.save();
  context.beginPath();
  context.rect(left, boxTop, right - left, boxHeight);
  context.clip();
  context.globalAlpha = 0.35;
  context.strokeStyle = readCssVar('--danger');
  context.lineWidth = 1;
  context.stroke(strokes);
  context.restore();
}
