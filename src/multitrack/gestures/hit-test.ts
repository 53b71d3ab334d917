import { levelAt } from '../../session/graph/levels';
import type { TrackLevel } from '../../session/records';
import { bandPlaces, bandTexts } from '../view/clip-band';
import { type ClipRect, clipRects } from '../view/clip-rects';
import {
  automationArea,
  clipEnvelope,
  clipEnvelopeArea,
  type EnvelopeArea,
  laneLevel,
  leastEnvelopeHeight,
  levelToY,
  shownEnvelopes,
} from '../view/envelopes';
import type { MultitrackView } from '../view/multitrack-view';
import type { Row } from '../view/rows';

const keyReach = 5;
const edgeReach = 5;
const handleReach = 6;
const cornerReach = 12;
/** From the right end of the gain's text. */
const gainReach = [-52, 4] as const;

export type ClipPart =
  'stretchIn' | 'stretchOut' | 'fadeIn' | 'fadeOut' | 'gain' | 'header' | 'edgeIn' | 'edgeOut' | 'body';

/** What lies under a point of the lanes. */
export type Hit =
  | { readonly part: 'none'; readonly row: null }
  | { readonly part: 'empty' | 'auto'; readonly row: Row }
  | { readonly part: 'autoKey'; readonly row: Row; readonly level: TrackLevel; readonly index: number }
  | { readonly part: 'autoLine'; readonly row: Row; readonly level: TrackLevel }
  | { readonly part: ClipPart; readonly row: Row; readonly rect: ClipRect }
  | {
      readonly part: 'key';
      readonly row: Row;
      readonly rect: ClipRect;
      readonly level: TrackLevel;
      readonly index: number;
    }
  | { readonly part: 'line'; readonly row: Row; readonly rect: ClipRect; readonly level: TrackLevel };

export type ClipHit = Extract<Hit, { rect: ClipRect }>;

export function isClipHit(hit: Hit): hit is ClipHit {
  return 'rect' in hit;
}

/** How much further a finger reaches for what is small. */
const touchReach = 2;

/** `touch`: a finger points there, which hides what it means to take. */
export function hitTest(view: MultitrackView, x: number, y: number, touch = false): Hit {
  const row = view.rowAt(y);
  if (!row) return { part: 'none', row };
  const reach = touch ? touchReach : 1;
  if (row.autoHeight > 0 && y + view.scrollY >= row.autoTop) return hitAutomation(view, row, x, y, reach);
  const distance = ({ left, right }: ClipRect) => Math.max(0, left - x, x - right);
  const near = clipRects(view, [row]).filter(
    (rect) => distance(rect) <= 2 * reach && y >= rect.boxTop && y <= rect.boxTop + rect.boxHeight,
  );
  // A short clip has no edge to grab beside it, and does not get in the way of its neighbour.
  const rect = near.findLast((one) => distance(one) <= reachIn(one, edgeReach, reach)) ?? near.at(-1);
  return rect ? hitClip(view, rect, x, y, reach) : { part: 'empty', row };
}

function hitAutomation(view: MultitrackView, row: Row, x: number, y: number, reach: number): Hit {
  const { track } = row;
  const level = laneLevel(track);
  const points = track.automation[level];
  const area = automationArea(view, row);
  const index = points.findLastIndex(
    ({ t, v }) =>
      Math.abs(x - view.xOf(t)) <= keyReach * reach &&
      Math.abs(y - levelToY(area, level, v)) <= keyReach * reach,
  );
  if (index >= 0) return { part: 'autoKey', row, level, index };
  const line = levelToY(area, level, levelAt(points, level, view.frameAt(x), track[level]));
  return Math.abs(line - y) <= 4 * reach ? { part: 'autoLine', row, level } : { part: 'auto', row };
}

function hitClip(view: MultitrackView, rect: ClipRect, x: number, y: number, reach: number): Hit {
  const { row, clip, left, right, boxTop, bandHeight, waveHeight } = rect;
  const clipPart = (part: ClipPart): Hit => ({ part, row, rect });
  if (view.stretchHandles && !clip.locked && !clip.remix && right - left > 25 && y <= boxTop + cornerReach) {
    if (x <= left + cornerReach) return clipPart('stretchIn');
    if (x >= right - cornerReach) return clipPart('stretchOut');
  }
  if (bandHeight > 0 && y <= boxTop + bandHeight) return clipPart(hitBand(view, rect, x, reach));
  const area = clipEnvelopeArea(rect);
  const levels = waveHeight > leastEnvelopeHeight ? shownEnvelopes(view) : [];
  const keyWidth = reachIn(rect, keyReach, reach);
  for (const level of levels) {
    const index = clipEnvelope(clip, level).findLastIndex(
      ({ t, v }) =>
        Math.abs(x - view.xOf(clip.start + t)) <= keyWidth &&
        Math.abs(y - levelToY(area, level, v)) <= keyReach * reach,
    );
    if (index >= 0) return { part: 'key', row, rect, level, index };
  }
  const edge = reachIn(rect, edgeReach, reach);
  if (Math.abs(x - left) <= edge) return clipPart('edgeIn');
  if (Math.abs(x - right) <= edge) return clipPart('edgeOut');
  // The volume line runs through the middle of a clip, where people drag the clip itself. So it responds only after a
  // click on the clip. A clip can also be selected because it was inserted, or together with others.
  const { clickedClip, doc } = view;
  if (clickedClip?.id !== clip.id || clickedClip.selection !== doc.selectedClips) return clipPart('body');
  const level = levels.find((one) => Math.abs(lineY(view, rect, area, one, x) - y) <= 3 * reach);
  return level ? { part: 'line', row, rect, level } : clipPart('body');
}

/** The whole band belongs to its handles and texts: edges and envelopes begin below it. */
function hitBand(view: MultitrackView, rect: ClipRect, x: number, reach: number): ClipPart {
  const places = bandPlaces(view, rect);
  const { fadeIn, fadeOut, hasHandles, textEnd } = places;
  if (hasHandles) {
    const handle = reachIn(rect, handleReach, reach);
    if (Math.abs(x - fadeIn) <= handle) return 'fadeIn';
    if (Math.abs(x - fadeOut) <= handle) return 'fadeOut';
  }
  const isAtGain = x > textEnd + gainReach[0] && x < textEnd + gainReach[1];
  return isAtGain && bandTexts(view, rect.clip, places).gain ? 'gain' : 'header';
}

/** Edges, points and handles reach into a clip only as far as there is room left to take hold of the clip itself. */
function reachIn({ left, right }: ClipRect, pixels: number, reach: number): number {
  return Math.min(pixels * reach, (right - left) / 4);
}

function lineY(view: MultitrackView, { clip }: ClipRect, area: EnvelopeArea, level: TrackLevel, x: number) {
  return levelToY(area, level, levelAt(clipEnvelope(clip, level), level, view.frameAt(x) - clip.start));
}
