import type { FrameSpan } from '../../core/frame-spans';
import { readCssVar } from '../../core/ui/colors';
import type { Clip } from '../../session/records';
import { formatVolumeDb } from '../level-text';
import { clipBadges, clipNotes } from './clip-label';
import { type ClipRect, isWhole } from './clip-rects';
import type { MultitrackView } from './multitrack-view';

const handleSize = 7;
/** Narrower clips are too small for their handles, and for the gain. */
const leastHandleWidth = 18;
const leastGainWidth = 90;
const gainGap = 6;
/** For a few letters beside a handle. */
const leastNameWidth = 60;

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

/** The name of a clip with what else is told of it, its gain and its fade handles. */
export function drawBand(view: MultitrackView, rect: ClipRect): void {
  const places = bandPlaces(view, rect);
  if (places.labelEnd - places.textStart > 8) drawTexts(view, rect, places);
  if (places.hasHandles && rect.right >= 0 && rect.left <= view.width) drawFadeHandles(view, rect, places);
}

function drawTexts(view: MultitrackView, { clip, boxTop, bandHeight }: ClipRect, places: BandPlaces): void {
  const { canvas, words } = view;
  const { context } = canvas;
  const { textStart, textEnd, labelEnd } = places;
  const middle = boxTop + bandHeight / 2 + 0.5;
  const { label, badges, gain } = bandTexts(view, clip, places);
  const limit = gain ? textEnd - words.width(gain) - gainGap : labelEnd;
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
  context.globalAlpha = changesLevel(clip) ? 1 : 0.75;
  words.draw(gain, textEnd - words.width(gain), middle);
  context.globalAlpha = 1;
}

function drawFadeHandles(
  view: MultitrackView,
  { clip, free, boxTop }: ClipRect,
  { fadeIn, fadeOut }: BandPlaces,
): void {
  const { context } = view.canvas;
  context.fillStyle = readCssVar('--text-strong');
  // What another clip covers cannot be reached.
  const isFree = (x: number) =>
    isWhole(clip, free) || free.some(([start, end]) => x >= view.xOf(start) && x <= view.xOf(end));
  if (isFree(fadeIn)) context.fillRect(Math.round(fadeIn - 3), boxTop + 4, handleSize, handleSize);
  if (isFree(fadeOut)) context.fillRect(Math.round(fadeOut - 4), boxTop + 4, handleSize, handleSize);
}
