import { readCssVar } from '../../core/ui/colors';
import { fadeCurve } from '../../engine/mix/fade';
import type { OverlapFade } from '../../engine/mix/graph';
import { frameAt } from '../../session/clip-edges';
import type { ClipParts } from '../../session/graph/parts';
import { clipEnd } from '../../session/queries';
import type { Clip, ClipEdge, ClipFade } from '../../session/records';
import { remixSeamPositions } from '../../session/remix/settings';
import { drawBand } from './clip-band';
import { type ClipRect, isWhole } from './clip-rects';
import type { PreviewedClip } from './clip-waves';
import { drawClipEnvelopes, drawEmptyEnvelopes } from './envelopes';
import type { MultitrackView } from './multitrack-view';

const fadeSteps = 32;
const pointRadius = 4;

/** Draws the outlines, fades, names, handles and envelopes of the visible clips. */
export function drawClipOverlays(view: MultitrackView, rects: readonly ClipRect[]): void {
  drawOutlines(view, rects);
  const visibleRects = rects.filter(({ clip, visible, left, right }) => {
    const isHidden = visible.parts.length === 0 && !view.doc.selectedClips.has(clip.id);
    return right - left >= 3 && !isHidden;
  });
  drawEmptyEnvelopes(view, visibleRects);
  for (const rect of visibleRects) {
    const { clip, visible, left, right, waveHeight, bandHeight } = rect;
    const isCut = !isWhole(clip, visible.parts) && !view.doc.selectedClips.has(clip.id);
    if (isCut) maskToVisible(view, rect);
    if (waveHeight > 6) {
      for (const fade of fadesOf(clip, visible)) drawFade(view, rect, fade);
    }
    if (waveHeight > 12 && clip.remix && !(clip as PreviewedClip).remixPreview) drawSeams(view, rect);
    if (view.stretchHandles) drawStretchHandles(view, rect);
    drawClipEnvelopes(view, rect);
    if (isCut) view.canvas.context.restore();
    if (bandHeight > 0 && right - left > 6) drawBand(view, rect);
  }
}

/**
 * Sets a canvas clipping region to the visible parts of a clip. Otherwise, its lines would seem to belong to the clips
 * above. Selected clips show all of their lines.
 */
function maskToVisible(view: MultitrackView, { clip, visible, boxTop, boxHeight }: ClipRect): void {
  const { context } = view.canvas;
  context.save();
  context.beginPath();
  for (const [from, to] of visible.parts) {
    // The points at both ends of an envelope extend beyond the clip.
    const left = view.xOf(from) - (from === clip.start ? pointRadius : 0);
    const right = view.xOf(to) + (to === clipEnd(clip) ? pointRadius : 0);
    context.rect(left, boxTop, right - left, boxHeight);
  }
  context.clip();
}

function drawOutlines(view: MultitrackView, rects: readonly ClipRect[]): void {
  const { context } = view.canvas;
  const paths = { selected: new Path2D(), other: new Path2D() };
  for (const { clip, visible, left, right, boxTop, boxHeight } of rects) {
    const x = Math.round(Math.max(-2, left)) + 0.5;
    const end = Math.max(x + 1, Math.round(Math.min(view.width + 2, right)) - 0.5);
    const [top, bottom] = [boxTop + 0.5, boxTop + Math.max(1.5, boxHeight - 0.5)];
    if (view.doc.selectedClips.has(clip.id)) {
      paths.selected.rect(x, top, end - x, bottom - top);
      continue;
    }
    // An edge below another clip would look like a cut in the upper one.
    const isStartVisible = visible.parts[0]?.[0] === clip.start;
    const isEndVisible = visible.parts.at(-1)?.[1] === clipEnd(clip);
    if (isStartVisible && isEndVisible) {
      paths.other.rect(x, top, end - x, bottom - top);
      continue;
    }
    for (const [edgeX, isVisible] of [
      [x, isStartVisible],
      [end, isEndVisible],
    ] as const) {
      if (!isVisible) continue;
      paths.other.moveTo(edgeX, top);
      paths.other.lineTo(edgeX, bottom);
    }
  }
  context.lineWidth = 1;
  context.strokeStyle = readCssVar('--border-soft');
  context.stroke(paths.other);
  context.lineWidth = 1.5;
  context.strokeStyle = readCssVar('--accent');
  context.stroke(paths.selected);
  context.lineWidth = 1;
}

/** The fades at the edges of a clip, and those that overlapping clips cause. */
function fadesOf(clip: Clip, { fadeIn, fadeOut, overlapFades = [] }: ClipParts): OverlapFade[] {
  const edgeFade = (edge: ClipEdge, { length, curve, cut = [0, 0] }: ClipFade): OverlapFade => {
    const [near, far, silent, full] = [0, length, -cut[0], length + cut[1]].map((depth) =>
      frameAt(clip, edge, depth),
    );
    return { start: Math.min(near, far), end: Math.max(near, far), silent, full, curve };
  };
  return [edgeFade('in', fadeIn), edgeFade('out', fadeOut), ...overlapFades];
}

/** Darkens the area above the curve of a fade. */
function drawFade(view: MultitrackView, rect: ClipRect, fade: OverlapFade): void {
  const { waveTop, waveHeight } = rect;
  const { start, end, silent, full } = fade;
  const from = view.xOf(start);
  const fadeWidth = view.xOf(end) - from;
  if (fadeWidth < 1 || from > view.width || from + fadeWidth < 0) return;
  const { context } = view.canvas;
  const curve = new Path2D();
  for (let step = 0; step <= fadeSteps; step++) {
    const fraction = step / fadeSteps;
    const frame = start + (end - start) * fraction;
    const gain = fadeCurve((frame - silent) / (full - silent), fade.curve);
    const [x, y] = [from + fadeWidth * fraction, waveTop + waveHeight * (1 - gain)];
    if (step === 0) curve.moveTo(x, y);
    else curve.lineTo(x, y);
  }
  const above = new Path2D(curve);
  above.lineTo(from + fadeWidth, waveTop);
  above.lineTo(from, waveTop);
  context.globalAlpha = 0.35;
  context.fillStyle = readCssVar('--overlay');
  context.fill(above);
  context.globalAlpha = 0.9;
  context.strokeStyle = readCssVar('--envelope-vol');
  context.stroke(curve);
  context.globalAlpha = 1;
}

/** Draws the seams between the segments of a remix as dashed lines with a notch at each end. */
function drawSeams(view: MultitrackView, { clip, left, waveTop, waveHeight }: ClipRect): void {
  const { context } = view.canvas;
  const depth = Math.min(9, Math.max(5, waveHeight / 6));
  const bottom = waveTop + waveHeight;
  const lines = new Path2D();
  const notches = new Path2D();
  let last = Number.NEGATIVE_INFINITY;
  for (const position of remixSeamPositions(clip)) {
    const x = Math.round(left + position / view.fpp) + 0.5;
    if (x < 0 || x > view.width || x - last < 6) continue;
    last = x;
    lines.moveTo(x, waveTop + depth + 1);
    lines.lineTo(x, bottom - depth - 1);
    for (const [edge, signedDepth] of [
      [waveTop, depth],
      [bottom, -depth],
    ]) {
      notches.moveTo(x, edge);
      notches.lineTo(x - 2.5, edge + signedDepth / 3);
      notches.lineTo(x + 2.5, edge + (signedDepth * 2) / 3);
      notches.lineTo(x, edge + signedDepth);
    }
  }
  context.setLineDash([2, 3]);
  context.globalAlpha = 0.35;
  context.strokeStyle = readCssVar('--text-strong');
  context.stroke(lines);
  context.setLineDash([]);
  context.globalAlpha = 0.95;
  context.lineWidth = 1.5;
  context.strokeStyle = readCssVar('--accent');
  context.stroke(notches);
  context.lineWidth = 1;
  context.globalAlpha = 1;
}

function drawStretchHandles({ canvas, doc }: MultitrackView, rect: ClipRect): void {
  const { clip, left, right, boxTop, boxHeight } = rect;
  if (clip.locked || clip.remix || right - left <= 25 || boxHeight <= 14) return;
  const { context } = canvas;
  const selected = doc.selectedClips.has(clip.id);
  const corners = new Path2D();
  for (const [x, signedSize] of [
    [left + 1, 10],
    [right - 1, -10],
  ]) {
    corners.moveTo(x, boxTop + 1);
    corners.lineTo(x + signedSize, boxTop + 1);
    corners.lineTo(x, boxTop + 11);
    corners.closePath();
  }
  context.globalAlpha = selected ? 0.95 : 0.55;
  context.fillStyle = readCssVar(selected ? '--accent' : '--text-strong');
  context.fill(corners);
  context.globalAlpha = 1;
}
