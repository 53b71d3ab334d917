import { readCssVar } from '../../core/ui/colors';
import { envelopeValueAt } from '../../session/graph/levels';
import type { Clip, Envelope, EnvelopePoint, Track, TrackParameter } from '../../session/records';
import { knobDbToPosition, knobPositionToDb, panToPosition, positionToPan } from '../fader-curve';
import { type ClipRect, isWhole } from './clip-rects';
import type { MultitrackView } from './multitrack-view';
import type { Row } from './rows';

/** The vertical area in which an envelope is drawn. */
export interface EnvelopeArea {
  readonly top: number;
  readonly height: number;
}

export const minEnvelopeHeight = 14;
const laneMargin = 4;

export function clipEnvelopeArea({ waveTop, waveHeight }: ClipRect): EnvelopeArea {
  return { top: waveTop + 2, height: Math.max(1, waveHeight - 4) };
}

export function automationArea(view: MultitrackView, { autoTop, autoHeight }: Row): EnvelopeArea {
  return { top: autoTop - view.scrollY + laneMargin, height: autoHeight - 2 * laneMargin };
}

/** Converts the value of a parameter to a vertical position. High volumes, and pan to the left, are at the top. */
export function valueToY({ top, height }: EnvelopeArea, param: TrackParameter, value: number): number {
  const position = param === 'pan' ? panToPosition(value) : knobDbToPosition(value);
  return top + (1 - position) * height;
}

export function yToValue({ top, height }: EnvelopeArea, param: TrackParameter, y: number): number {
  const position = 1 - (y - top) / height;
  return param === 'pan'
    ? Math.round(positionToPan(position))
    : Math.round(knobPositionToDb(position) * 10) / 10;
}

export function clipEnvelope(clip: Clip, param: TrackParameter): Envelope {
  return param === 'pan' ? clip.panEnv : clip.volumeEnv;
}

/** The parameter in the open automation lane of a track. The master has no pan. */
export function automatedParam({ type, autoParam }: Track): TrackParameter {
  return type === 'master' ? 'volume' : autoParam;
}

/** The kinds of envelopes that are visible on clips. The first one is drawn on top. */
export function visibleEnvelopes({ app: { prefs } }: MultitrackView): TrackParameter[] {
  const volume: TrackParameter[] = prefs.get('clipVolumeEnvelopes') ? ['volume'] : [];
  return prefs.get('clipPanEnvelopes') ? [...volume, 'pan'] : volume;
}

function envelopeColor(param: TrackParameter): string {
  return readCssVar(param === 'pan' ? '--envelope-pan' : '--envelope-vol');
}

/**
 * Draws a faint line on clips without envelope points, from which users can drag a first point. Most clips have none,
 * so a single path draws all of them.
 */
export function drawEmptyEnvelopes(view: MultitrackView, rects: readonly ClipRect[]): void {
  const { context } = view.canvas;
  for (const param of visibleEnvelopes(view)) {
    const lines = new Path2D();
    for (const rect of rects) {
      if (rect.waveHeight <= minEnvelopeHeight || clipEnvelope(rect.clip, param).length > 0) continue;
      const y = Math.round(valueToY(clipEnvelopeArea(rect), param, 0)) + 0.5;
      const { parts } = rect.visible;
      const spans = isWhole(rect.clip, parts)
        ? [[rect.left, rect.right]]
        : parts.map((part) => part.map((frame) => view.xOf(frame)));
      for (const [left, right] of spans) {
        lines.moveTo(Math.max(0, left), y);
        lines.lineTo(Math.min(view.width, right), y);
      }
    }
    context.globalAlpha = 0.3;
    context.strokeStyle = envelopeColor(param);
    context.stroke(lines);
    context.globalAlpha = 1;
  }
}

/** Draws the envelopes of a clip that have points. */
export function drawClipEnvelopes(view: MultitrackView, rect: ClipRect): void {
  const { clip, left, right, waveHeight } = rect;
  if (waveHeight <= minEnvelopeHeight) return;
  for (const param of visibleEnvelopes(view).toReversed()) {
    const points = clipEnvelope(clip, param);
    if (points.length === 0) continue;
    const area = clipEnvelopeArea(rect);
    const span = { left: Math.max(0, left), right: Math.min(view.width, right) };
    drawEnvelope(view, { owner: clip.id, param, points, area, span, start: clip.start });
  }
}

/** Draws the automation lane below a track, if it is open. */
export function drawAutomation(view: MultitrackView, row: Row): void {
  if (row.autoHeight === 0) return;
  const { track } = row;
  const param = automatedParam(track);
  const isOff = track.mode === 'off';
  const { context } = view.canvas;
  const area = automationArea(view, row);
  context.fillStyle = readCssVar('--text-dim');
  const name = param === 'pan' ? 'Pan' : 'Volume';
  context.fillText(isOff ? `${name} (off)` : name, 6, area.top - laneMargin + 9);
  context.globalAlpha = isOff ? 0.45 : 1;
  const points = track.automation[param];
  const span = { left: 0, right: view.width };
  if (points.length > 0) {
    drawEnvelope(view, { owner: track.id, param, points, area, span, start: 0 });
  } else {
    // Without automation, the dashed line shows the static value.
    const y = Math.round(valueToY(area, param, track[param])) + 0.5;
    context.setLineDash([4, 3]);
    context.strokeStyle = envelopeColor(param);
    context.beginPath();
    context.moveTo(0, y);
    context.lineTo(view.width, y);
    context.stroke();
    context.setLineDash([]);
  }
  context.globalAlpha = 1;
}

interface DrawnEnvelope {
  readonly owner: string;
  readonly param: TrackParameter;
  readonly points: Envelope;
  readonly area: EnvelopeArea;
  readonly span: { readonly left: number; readonly right: number };
  /** The frame to which the times of the points are relative. */
  readonly start: number;
}

/** The horizontal distance between the computed points of a curve. */
const curveStepPixels = 3;

function drawEnvelope(view: MultitrackView, envelope: DrawnEnvelope): void {
  const { owner, param, points, area, span, start } = envelope;
  const { context } = view.canvas;
  const color = envelopeColor(param);
  const yOf = (value: number) => Math.round(valueToY(area, param, value)) + 0.5;
  const xOf = ({ t }: EnvelopePoint) => view.xOf(start + t);
  const line = new Path2D();
  line.moveTo(span.left, yOf(points[0].v));
  points.forEach((point, index) => {
    const before = points[index - 1];
    // Between two points, the curve is the same as in the mix.
    if (before && before.v !== point.v) {
      const end = Math.min(span.right, xOf(point));
      for (let x = Math.max(span.left, xOf(before)); x < end; x += curveStepPixels) {
        line.lineTo(x, valueToY(area, param, envelopeValueAt(points, param, view.frameAt(x) - start)) + 0.5);
      }
    }
    line.lineTo(xOf(point), yOf(point.v));
  });
  line.lineTo(span.right, yOf(points[points.length - 1].v));
  context.save();
  context.beginPath();
  context.rect(span.left - 4, area.top - 4, span.right - span.left + 8, area.height + 8);
  context.clip();
  // A wide background line keeps the envelope visible on a loud waveform.
  const { globalAlpha } = context;
  context.globalAlpha = globalAlpha * 0.6;
  context.strokeStyle = readCssVar('--bg-track');
  context.lineWidth = 3;
  context.stroke(line);
  context.globalAlpha = globalAlpha;
  context.strokeStyle = color;
  context.lineWidth = 1;
  context.stroke(line);
  const { selectedKeys } = view.doc;
  const selectedPoints =
    selectedKeys?.owner === owner && selectedKeys.param === param ? selectedKeys.indices : null;
  points.forEach((point, index) => {
    const x = Math.round(xOf(point));
    if (x < span.left - 4 || x > span.right + 4) return;
    const y = Math.floor(yOf(point.v));
    context.fillStyle = selectedPoints?.has(index) ? color : readCssVar('--bg-track');
    context.fillRect(x - 3, y - 3, 7, 7);
    context.strokeRect(x - 2.5, y - 2.5, 6, 6);
  });
  context.restore();
}
