import type { FrameSpan } from '../../core/frame-spans';
import { readCssVar } from '../../core/ui/colors';
import type { Clip } from '../../session/records';
import { formatVolumeDb } from '../level-text';
import { clipBadges, clipStatus } from './clip-label';
import { type ClipRect, isWhole } from './clip-rects';
import type { MultitrackView } from './multitrack-view';

const handleSize = 7;
/** The minimum width of a clip with fade handles. */
const minWidthForHandles = 18;
/** The minimum width of a clip that shows its gain. */
const minWidthForGain = 90;
const gainGap = 6;
/** Enough for a few letters beside a handle. */
const minNameWidth = 60;

/** The positions of the handles and texts in the name band of a clip, for drawing and hit testing. */
export interface BandLayout {
  readonly fadeIn: number;
  readonly fadeOut: number;
  readonly hasHandles: boolean;
  readonly hasGain: boolean;
  readonly textStart: number;
  /** The right edge of the gain. */
  readonly textEnd: number;
  /** The right limit of the name and its badges if no gain is shown. */
  readonly labelEnd: number;
}

export function layOutBand(view: MultitrackView, { clip, left, right, uncovered }: ClipRect): BandLayout {
  const { fadeInset, fpp, width, app } = view;
  const inset = 10 + fadeInset;
  const clipWidth = right - left;
  const hasHandles = app.prefs.get('clipFadeHandles') && clipWidth > minWidthForHandles;
  const fadeIn = left + Math.max(fadeInset, clip.fadeIn.length / fpp);
  const fadeOut = right - Math.max(fadeInset, clip.fadeOut.length / fpp);
  const [spanStart, spanEnd] = isWhole(clip, uncovered)
    ? [Math.max(0, left), Math.min(width, right)]
    : findNameSpan(view, uncovered);
  const middle = (spanStart + spanEnd) / 2;
  let textStart = Math.max(0, left) + inset;
  let textEnd = Math.min(width, right) - inset;
  if (spanStart > Math.max(0, left)) textStart = Math.max(textStart, spanStart + 6);
  if (spanEnd < Math.min(width, right)) textEnd = Math.min(textEnd, spanEnd - 6);
  // Texts don't overlap visible handles: they are between them, or beside a handle that is past the middle.
  if (hasHandles && fadeIn + 7 > textStart - 4 && fadeIn < width) {
    if (fadeIn + 8 <= middle) textStart = Math.max(textStart, fadeIn + 8);
    else textEnd = Math.min(textEnd, fadeIn - 8);
  }
  if (hasHandles && fadeOut - 7 < textEnd && fadeOut > 0) {
    if (fadeOut - 8 >= middle) textEnd = fadeOut - 8;
    else textStart = Math.max(textStart, fadeOut + 8);
  }
  const hasGain = app.prefs.get('clipGainControls') && clipWidth > minWidthForGain;
  const labelEnd = hasHandles ? textEnd : spanEnd - 8;
  return { fadeIn, fadeOut, hasHandles, hasGain, textStart, textEnd, labelEnd };
}

/**
 * Returns the visible part of a clip for its name: the first uncovered part that is wide enough, or else the widest
 * one.
 */
function findNameSpan(
  view: MultitrackView,
  uncovered: readonly FrameSpan[],
): readonly [left: number, right: number] {
  let widest: readonly [number, number] = [0, 0];
  for (const [start, end] of uncovered) {
    const part = [Math.max(0, view.xOf(start)), Math.min(view.width, view.xOf(end))] as const;
    if (part[1] - part[0] > widest[1] - widest[0]) widest = part;
    if (widest[1] - widest[0] >= minNameWidth) break;
  }
  return widest;
}

/** Returns the texts of a name band. The gain is empty if it isn't shown. */
export function bandTexts(view: MultitrackView, clip: Clip, { hasGain, textStart, textEnd }: BandLayout) {
  const { textCache } = view;
  const label = clip.name + clipStatus(view, clip);
  const badges = clipBadges(view, clip);
  const gain = formatVolumeDb(clip.gain);
  const needed = badges.reduce((sum, { text }) => sum + textCache.width(text) + 14, textCache.width(label));
  // A gain of 0 dB is hidden if the name needs its space.
  const isGainShown = changesLevel(clip) || textStart + needed + textCache.width(gain) + gainGap <= textEnd;
  return { label, badges, gain: hasGain && isGainShown ? gain : '' };
}

function changesLevel({ gain }: Clip): boolean {
  return Math.abs(gain) >= 0.05;
}

/** Draws the name band of a clip: name, badges, gain and fade handles. */
export function drawBand(view: MultitrackView, rect: ClipRect): void {
  const layout = layOutBand(view, rect);
  if (layout.labelEnd - layout.textStart > 8) drawTexts(view, rect, layout);
  if (layout.hasHandles && rect.right >= 0 && rect.left <= view.width) drawFadeHandles(view, rect, layout);
}

function drawTexts(view: MultitrackView, { clip, boxTop, bandHeight }: ClipRect, layout: BandLayout): void {
  const { canvas, textCache } = view;
  const { context } = canvas;
  const { textStart, textEnd, labelEnd } = layout;
  const middle = boxTop + bandHeight / 2 + 0.5;
  const { label, badges, gain } = bandTexts(view, clip, layout);
  const maxRight = gain ? textEnd - textCache.width(gain) - gainGap : labelEnd;
  const drawn = textCache.truncate(label, maxRight - textStart);
  textCache.draw(drawn, textStart, middle);
  let at = textStart + textCache.width(drawn) + 6;
  for (const { text, isRemix } of badges) {
    const badgeWidth = textCache.width(text) + 10;
    if (at + badgeWidth <= maxRight) {
      context.globalAlpha = isRemix ? 0.16 : 0.22;
      context.fillStyle = readCssVar(isRemix ? '--accent' : '--text-strong');
      context.fillRect(at, boxTop + 2, badgeWidth, bandHeight - 4);
      context.globalAlpha = 0.9;
      context.strokeStyle = readCssVar('--accent');
      if (isRemix)
        context.strokeRect(Math.round(at) + 0.5, boxTop + 2.5, Math.round(badgeWidth) - 1, bandHeight - 5);
      context.globalAlpha = 1;
      textCache.draw(text, at + 5, middle);
    }
    at += badgeWidth + 4;
  }
  context.globalAlpha = changesLevel(clip) ? 1 : 0.75;
  textCache.draw(gain, textEnd - textCache.width(gain), middle);
  context.globalAlpha = 1;
}

function drawFadeHandles(
  view: MultitrackView,
  { clip, uncovered, boxTop }: ClipRect,
  { fadeIn, fadeOut }: BandLayout,
): void {
  const { context } = view.canvas;
  context.fillStyle = readCssVar('--text-strong');
  // Handles below another clip can't be reached.
  const isReachable = (x: number) =>
    isWhole(clip, uncovered) || uncovered.some(([start, end]) => x >= view.xOf(start) && x <= view.xOf(end));
  if (isReachable(fadeIn)) context.fillRect(Math.round(fadeIn - 3), boxTop + 4, handleSize, handleSize);
  if (isReachable(fadeOut)) context.fillRect(Math.round(fadeOut - 4), boxTop + 4, handleSize, handleSize);
}
