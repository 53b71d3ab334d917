import { readCssVar } from '../../core/ui/colors';
import type { FrameSpan } from '../../effects/silence';
import { fadeCurve } from '../../engine/mix/fade';
import { wholeFade } from '../../session/edits/fades';
import { clipEnd } from '../../session/queries';
import type { Clip, ClipEdge, ClipFade } from '../../session/records';
import { remixSeamPositions } from '../../session/remix/settings';
import { formatVolumeDb } from '../level-text';
import { clipBadges, clipNotes } from './clip-label';
import { type ClipRect, isWhole } from './clip-rects';
import type { PreviewedClip } from './clip-waves';
import { drawClipEnvelopes, drawPlainEnvelopes } from './envelopes';
import type { MultitrackView } from './multitrack-view';

const handleSize = 7;
/** Narrower clips are too small for their handles, and for the gain. */
const leastHandleWidth = 18;
const leastGainWidth = 90;
const gainGap = 6;
/** For a few letters beside a handle. */
const leastNameWidth = 60;
const fadeSteps = 32;
const pointReach = 4;

/** Where the handles and texts of a clip's name band stand. Presses find them by the same. */
export interface BandPlaces {
  readonly fadeIn: number;
  readonly fadeOut: number;
  readonly hasHandles: boolean;
  readonly hasGain: boolean;
  readonly textStart: number;
  /** The right end of the gain. */
  readonly textEnd: number;
  /** How far the name and its labels may go without a gain behind them. */
  readonly labelEnd: number;
}

export function bandPlaces(view: MultitrackView, { clip, left, right, free }: ClipRect): BandPlaces {
  const { fadeInset, fpp, width, app } = view;
  const inset = 10 + fadeInset;
  const wide = right - left;
  const hasHandles = app.prefs.get('clipFadeHandles') && wide > leastHandleWidth;
  const fadeIn = left + Math.max(fadeInset, clip.fadeIn.length / fpp);
  const fadeOut = right - Math.max(fadeInset, clip.fadeOut.length / fpp);
  const [roomStart, roomEnd] = isWhole(clip, free)
    ? [Math.max(0, left), Math.min(width, right)]
    : nameRoom(view, free);
  const middle = (roomStart + roomEnd) / 2;
  let textStart = Math.max(0, left) + inset;
  let textEnd = Math.min(width, right) - inset;
  if (roomStart > Math.max(0, left)) textStart = Math.max(textStart, roomStart + 6);
  if (roomEnd < Math.min(width, right)) textEnd = Math.min(textEnd, roomEnd - 6);
  // Texts keep clear of the handles, where these are in sight: between them, or beside one that is past the middle.
  if (hasHandles && fadeIn + 7 > textStart - 4 && fadeIn < width) {
    if (fadeIn + 8 <= middle) textStart = Math.max(textStart, fadeIn + 8);
    else textEnd = Math.min(textEnd, fadeIn - 8);
  }
  if (hasHandles && fadeOut - 7 < textEnd && fadeOut > 0) {
    if (fadeOut - 8 >= middle) textEnd = fadeOut - 8;
    else textStart = Math.max(textStart, fadeOut + 8);
  }
  const hasGain = app.prefs.get('clipGainControls') && wide > leastGainWidth;
  const labelEnd = hasHandles ? textEnd : roomEnd - 8;
  return { fadeIn, fadeOut, hasHandles, hasGain, textStart, textEnd, labelEnd };
}

/** Where in sight a clip's name stands: in the first part that other clips leave room in, else in the widest one. */
function nameRoom(view: MultitrackView, free: readonly FrameSpan[]): readonly [left: number, right: number] {
  let widest: readonly [number, number] = [0, 0];
  for (const [start, end] of free) {
    const part = [Math.max(0, view.xOf(start)), Math.min(view.width, view.xOf(end))] as const;
    if (part[1] - part[0] > widest[1] - widest[0]) widest = part;
    if (widest[1] - widest[0] >= leastNameWidth) break;
  }
  return widest;
}

/** What stands in a clip's name band. The gain is empty where there is none. */
export function bandTexts(view: MultitrackView, clip: Clip, { hasGain, textStart, textEnd }: BandPlaces) {
  const { words } = view;
  const label = clip.name + clipNotes(view, clip);
  const badges = clipBadges(view, clip);
  const gain = formatVolumeDb(clip.gain);
  const needed = badges.reduce((sum, { text }) => sum + words.width(text) + 14, words.width(label));
  // A gain that changes nothing makes room for the name.
  const hasRoom = changesLevel(clip) || textStart + needed + words.width(gain) + gainGap <= textEnd;
  return { label, badges, gain: hasGain && hasRoom ? gain : '' };
}

function changesLevel({ gain }: Clip): boolean {
  return Math.abs(gain) >= 0.05;
}

/** Outlines, fades, names, handles and envelopes of the clips in sight. */
export function drawClipFrames(view: MultitrackView, rects: readonly ClipRect[]): void {
  drawOutlines(view, rects);
  const seen = rects.filter(({ clip, shown, left, right }) => {
    const isHidden = shown.parts.length === 0 && !view.doc.selectedClips.has(clip.id);
    return right - left >= 3 && !isHidden;
  });
  drawPlainEnvelopes(view, seen);
  for (const rect of seen) {
    const { clip, shown, left, right, waveHeight, bandHeight } = rect;
    const isCut = !isWhole(clip, shown.parts) && !view.doc.selectedClips.has(clip.id);
    if (isCut) keepToShown(view, rect);
    if (waveHeight > 6) {
      drawFade(view, rect, 'in', shown.fadeIn);
      drawFade(view, rect, 'out', shown.fadeOut);
    }
    if (waveHeight > 12 && clip.remix && !(clip as PreviewedClip).remixPreview) drawSeams(view, rect);
    if (view.stretchHandles) drawStretchHandles(view, rect);
    drawClipEnvelopes(view, rect);
    if (isCut) view.canvas.context.restore();
    if (bandHeight > 0 && right - left > 6) drawBand(view, rect);
  }
}

/** Lines on another clip would seem to be that one's. Only what is selected shows all that it has. */
function keepToShown(view: MultitrackView, { clip, shown, boxTop, boxHeight }: ClipRect): void {
  const { context } = view.canvas;
  context.save();
  context.beginPath();
  for (const [from, to] of shown.parts) {
    // The points at the ends of an envelope reach beyond the clip.
    const left = view.xOf(from) - (from === clip.start ? pointReach : 0);
    const right = view.xOf(to) + (to === clipEnd(clip) ? pointReach : 0);
    context.rect(left, boxTop, right - left, boxHeight);
  }
  context.clip();
}

function drawOutlines(view: MultitrackView, rects: readonly ClipRect[]): void {
  const { context } = view.canvas;
  const paths = { selected: new Path2D(), other: new Path2D() };
  for (const { clip, shown, left, right, boxTop, boxHeight } of rects) {
    const x = Math.round(Math.max(-2, left)) + 0.5;
    const end = Math.max(x + 1, Math.round(Math.min(view.width + 2, right)) - 0.5);
    const [top, bottom] = [boxTop + 0.5, boxTop + Math.max(1.5, boxHeight - 0.5)];
    if (view.doc.selectedClips.has(clip.id)) {
      paths.selected.rect(x, top, end - x, bottom - top);
      continue;
    }
    // An edge below another clip would look like a cut in that one.
    const begins = shown.parts[0]?.[0] === clip.start;
    const ends = shown.parts.at(-1)?.[1] === clipEnd(clip);
    if (begins && ends) {
      paths.other.rect(x, top, end - x, bottom - top);
      continue;
    }
    for (const [edge, isSeen] of [
      [x, begins],
      [end, ends],
    ] as const) {
      if (!isSeen) continue;
      paths.other.moveTo(edge, top);
      paths.other.lineTo(edge, bottom);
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

/** Above its curve, a fade sinks the sound into the ground. */
function drawFade(view: MultitrackView, rect: ClipRect, edge: ClipEdge, fade: ClipFade): void {
  const { left, right, waveTop, waveHeight } = rect;
  const [beyond] = fade.cut ?? [0];
  const wide = fade.length / view.fpp;
  const from = edge === 'in' ? left : right - wide;
  if (wide < 1 || from > view.width || from + wide < 0) return;
  const { context } = view.canvas;
  const curve = new Path2D();
  for (let step = 0; step <= fadeSteps; step++) {
    const share = step / fadeSteps;
    const passed = beyond + fade.length * (edge === 'in' ? share : 1 - share);
    const gain = fadeCurve(passed / wholeFade(fade), fade.curve);
    const [x, y] = [from + wide * share, waveTop + waveHeight * (1 - gain)];
    if (step === 0) curve.moveTo(x, y);
    else curve.lineTo(x, y);
  }
  const above = new Path2D(curve);
  above.lineTo(from + wide, waveTop);
  above.lineTo(from, waveTop);
  context.globalAlpha = 0.35;
  context.fillStyle = readCssVar('--overlay');
  context.fill(above);
  context.globalAlpha = 0.9;
  context.strokeStyle = readCssVar('--envelope-vol');
  context.stroke(curve);
  context.globalAlpha = 1;
}

/** Where the passages of a remix meet: a dashed line between two notches. */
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
    for (const [edge, way] of [
      [waveTop, depth],
      [bottom, -depth],
    ]) {
      notches.moveTo(x, edge);
      notches.lineTo(x - 2.5, edge + way / 3);
      notches.lineTo(x + 2.5, edge + (way * 2) / 3);
      notches.lineTo(x, edge + way);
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

function drawBand(view: MultitrackView, rect: ClipRect): void {
  const { clip, left, right, boxTop, bandHeight } = rect;
  const places = bandPlaces(view, rect);
  const { textStart, hasHandles, labelEnd } = places;
  const { canvas, words } = view;
  const { context } = canvas;
  if (labelEnd - textStart > 8) {
    const middle = boxTop + bandHeight / 2 + 0.5;
    const { label, badges, gain } = bandTexts(view, clip, places);
    const limit = gain ? places.textEnd - words.width(gain) - gainGap : labelEnd;
    const drawn = words.shorten(label, limit - textStart);
    words.draw(drawn, textStart, middle);
    let at = textStart + words.width(drawn) + 6;
    for (const { text, isRemix } of badges) {
      const wide = words.width(text) + 10;
      if (at + wide <= limit) {
        context.globalAlpha = isRemix ? 0.16 : 0.22;
        context.fillStyle = readCssVar(isRemix ? '--accent' : '--text-strong');
        context.fillRect(at, boxTop + 2, wide, bandHeight - 4);
        context.globalAlpha = 0.9;
        context.strokeStyle = readCssVar('--accent');
        if (isRemix)
          context.strokeRect(Math.round(at) + 0.5, boxTop + 2.5, Math.round(wide) - 1, bandHeight - 5);
        context.globalAlpha = 1;
        words.draw(text, at + 5, middle);
      }
      at += wide + 4;
    }
    if (gain) {
      context.globalAlpha = changesLevel(clip) ? 1 : 0.75;
      words.draw(gain, places.textEnd - words.width(gain), middle);
      context.globalAlpha = 1;
    }
  }
  if (!hasHandles || right < 0 || left > view.width) return;
  context.fillStyle = readCssVar('--text-strong');
  // What another clip covers cannot be reached.
  const isFree = (x: number) =>
    isWhole(clip, rect.free) || rect.free.some(([start, end]) => x >= view.xOf(start) && x <= view.xOf(end));
  if (isFree(places.fadeIn)) {
    context.fillRect(Math.round(places.fadeIn - 3), boxTop + 4, handleSize, handleSize);
  }
  if (isFree(places.fadeOut)) {
    context.fillRect(Math.round(places.fadeOut - 4), boxTop + 4, handleSize, handleSize);
  }
}

function drawStretchHandles({ canvas, doc }: MultitrackView, rect: ClipRect): void {
  const { clip, left, right, boxTop, boxHeight } = rect;
  if (clip.locked || clip.remix || right - left <= 25 || boxHeight <= 14) return;
  const { context } = canvas;
  const selected = doc.selectedClips.has(clip.id);
  const corners = new Path2D();
  for (const [x, way] of [
    [left + 1, 10],
    [right - 1, -10],
  ]) {
    corners.moveTo(x, boxTop + 1);
    corners.lineTo(x + way, boxTop + 1);
    corners.lineTo(x, boxTop + 11);
    corners.closePath();
  }
  context.globalAlpha = selected ? 0.95 : 0.55;
  context.fillStyle = readCssVar(selected ? '--accent' : '--text-strong');
  context.fill(corners);
  context.globalAlpha = 1;
}
