import { envelopeValueAt } from '../../session/graph/levels';
import type { TrackParameter } from '../../session/records';
import { bandTexts, layOutBand } from '../view/clip-band';
import { type ClipRect, clipRects } from '../view/clip-rects';
import {
  automatedParam,
  automationArea,
  clipEnvelope,
  clipEnvelopeArea,
  type EnvelopeArea,
  minEnvelopeHeight,
  valueToY,
  visibleEnvelopes,
} from '../view/envelopes';
import type { MultitrackView } from '../view/multitrack-view';
import type { Row } from '../view/rows';

const keyTolerance = 5;
const edgeTolerance = 5;
const handleTolerance = 6;
const cornerSize = 12;
/** The clickable range of the gain, relative to the right edge of its text. */
const gainRange = [-52, 4] as const;

export type ClipPart =
  'stretchIn' | 'stretchOut' | 'fadeIn' | 'fadeOut' | 'gain' | 'header' | 'edgeIn' | 'edgeOut' | 'body';

/** The element under a point of the lanes. */
export type Hit =
  | { readonly part: 'none'; readonly row: null }
  | { readonly part: 'empty' | 'auto'; readonly row: Row }
  | { readonly part: 'autoKey'; readonly row: Row; readonly param: TrackParameter; readonly index: number }
  | { readonly part: 'autoLine'; readonly row: Row; readonly param: TrackParameter }
  | { readonly part: ClipPart; readonly row: Row; readonly rect: ClipRect }
  | {
      readonly part: 'key';
      readonly row: Row;
      readonly rect: ClipRect;
      readonly param: TrackParameter;
      readonly index: number;
    }
  | { readonly part: 'line'; readonly row: Row; readonly rect: ClipRect; readonly param: TrackParameter };

export type ClipHit = Extract<Hit, { rect: ClipRect }>;

export function isClipHit(hit: Hit): hit is ClipHit {
  return 'rect' in hit;
}

/** The factor for all tolerances on touch screens. */
const touchFactor = 2;

/** Hit test: finds the element under a point of the lanes. `touch` increases the tolerances. */
export function hitTest(view: MultitrackView, x: number, y: number, touch = false): Hit {
  const row = view.rowAt(y);
  if (!row) return { part: 'none', row };
  const factor = touch ? touchFactor : 1;
  if (row.autoHeight > 0 && y + view.scrollY >= row.autoTop) return hitAutomation(view, row, x, y, factor);
  const distance = ({ left, right }: ClipRect) => Math.max(0, left - x, x - right);
  const nearby = clipRects(view, [row]).filter(
    (rect) => distance(rect) <= 2 * factor && y >= rect.boxTop && y <= rect.boxTop + rect.boxHeight,
  );
  // The edges of a short clip have a smaller tolerance, so that its neighbour stays reachable.
  const rect =
    nearby.findLast((one) => distance(one) <= limitTolerance(one, edgeTolerance, factor)) ?? nearby.at(-1);
  return rect ? hitClip(view, rect, x, y, factor) : { part: 'empty', row };
}

function hitAutomation(view: MultitrackView, row: Row, x: number, y: number, factor: number): Hit {
  const { track } = row;
  const param = automatedParam(track);
  const points = track.automation[param];
  const area = automationArea(view, row);
  const index = points.findLastIndex(
    ({ t, v }) =>
      Math.abs(x - view.xOf(t)) <= keyTolerance * factor &&
      Math.abs(y - valueToY(area, param, v)) <= keyTolerance * factor,
  );
  if (index >= 0) return { part: 'autoKey', row, param, index };
  const line = valueToY(area, param, envelopeValueAt(points, param, view.frameAt(x), track[param]));
  return Math.abs(line - y) <= 4 * factor ? { part: 'autoLine', row, param } : { part: 'auto', row };
}

function hitClip(view: MultitrackView, rect: ClipRect, x: number, y: number, factor: number): Hit {
  const { row, clip, left, right, boxTop, bandHeight, waveHeight } = rect;
  const clipPart = (part: ClipPart): Hit => ({ part, row, rect });
  if (view.stretchHandles && !clip.locked && !clip.remix && right - left > 25 && y <= boxTop + cornerSize) {
    if (x <= left + cornerSize) return clipPart('stretchIn');
    if (x >= right - cornerSize) return clipPart('stretchOut');
  }
  if (bandHeight > 0 && y <= boxTop + bandHeight) return clipPart(hitBand(view, rect, x, factor));
  const area = clipEnvelopeArea(rect);
  const params = waveHeight > minEnvelopeHeight ? visibleEnvelopes(view) : [];
  const keyToleranceX = limitTolerance(rect, keyTolerance, factor);
  for (const param of params) {
    const index = clipEnvelope(clip, param).findLastIndex(
      ({ t, v }) =>
        Math.abs(x - view.xOf(clip.start + t)) <= keyToleranceX &&
        Math.abs(y - valueToY(area, param, v)) <= keyTolerance * factor,
    );
    if (index >= 0) return { part: 'key', row, rect, param, index };
  }
  const edge = limitTolerance(rect, edgeTolerance, factor);
  if (Math.abs(x - left) <= edge) return clipPart('edgeIn');
  if (Math.abs(x - right) <= edge) return clipPart('edgeOut');
  // The volume line runs through the middle of a clip, where people drag the clip itself. So it responds only after a
  // click on the clip. A clip can also be selected because it was inserted, or together with others.
  const { clickedClip, doc } = view;
  if (clickedClip?.id !== clip.id || clickedClip.selection !== doc.selectedClips) return clipPart('body');
  const param = params.find((one) => Math.abs(lineY(view, rect, area, one, x) - y) <= 3 * factor);
  return param ? { part: 'line', row, rect, param } : clipPart('body');
}

/** The name band contains only its handles and texts. Edges and envelopes begin below it. */
function hitBand(view: MultitrackView, rect: ClipRect, x: number, factor: number): ClipPart {
  const layout = layOutBand(view, rect);
  const { fadeIn, fadeOut, hasHandles, textEnd } = layout;
  if (hasHandles) {
    const handle = limitTolerance(rect, handleTolerance, factor);
    if (Math.abs(x - fadeIn) <= handle) return 'fadeIn';
    if (Math.abs(x - fadeOut) <= handle) return 'fadeOut';
  }
  const isAtGain = x > textEnd + gainRange[0] && x < textEnd + gainRange[1];
  return isAtGain && bandTexts(view, rect.clip, layout).gain ? 'gain' : 'header';
}

/** Limits the tolerance of edges, points and handles in short clips, so that the clip itself can still be dragged. */
function limitTolerance({ left, right }: ClipRect, pixels: number, factor: number): number {
  return Math.min(pixels * factor, (right - left) / 4);
}

function lineY(
  view: MultitrackView,
  { clip }: ClipRect,
  area: EnvelopeArea,
  param: TrackParameter,
  x: number,
) {
  return valueToY(
    area,
    param,
    envelopeValueAt(clipEnvelope(clip, param), param, view.frameAt(x) - clip.start),
  );
}
