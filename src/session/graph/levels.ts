import { memoize } from '../../core/memoize';
import { roundTo } from '../../core/numbers';
import { automationFrames } from '../../engine/mix/fader';
import type { MixEnvelopePoint } from '../../engine/mix/graph';
import {
  type Envelope,
  type EnvelopeLine,
  type EnvelopePoint,
  silentVolume,
  type TrackParameter,
} from '../records';

/** Converts the volume of a clip, track or send to a linear gain. The lowest volume is silence. */
export function dbToGain(decibels: number): number {
  return decibels <= silentVolume ? 0 : 10 ** (decibels / 20);
}

function gainToDb(gain: number): number {
  return gain <= 0 ? silentVolume : Math.max(silentVolume, roundTo(20 * Math.log10(gain), 9));
}

/** The largest step that sounds like a straight line in dB, although the mixer interpolates gains linearly. */
const maxStepDb = 3;
const maxSteps = 16;

/** Converts an envelope from dB to linear gains, with additional points on steep lines. */
export const dbEnvelopeToGain = memoize((points: Envelope): MixEnvelopePoint[] =>
  points.flatMap((point, index) => {
    const before = points[index - 1];
    const corner = { t: point.t, v: dbToGain(point.v) };
    return before ? [...stepsBetween(before, point), corner] : [corner];
  }),
);

/** Converts an envelope of pans from -100 to 100 to the range of the mixer, -1 to 1. */
export const panEnvelopeToUnit = memoize((points: Envelope): MixEnvelopePoint[] =>
  points.map(({ t, v }) => ({ t, v: v / 100 })),
);

/**
 * The value of an envelope at a frame, exactly as the mixer plays it: volumes in dB, pans from -100 to 100. Used for
 * drawing, too. `none` is the value of an empty envelope.
 */
export function envelopeValueAt(points: Envelope, param: TrackParameter, t: number, none = 0): number {
  if (points.length === 0) return none;
  let low = 0;
  let high = points.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (points[middle].t <= t) low = middle + 1;
    else high = middle;
  }
  if (low === 0) return points[0].v;
  return low === points.length
    ? points[low - 1].v
    : valueOnLine(lineThrough(points[low - 1], points[low], param), param, t);
}

/**
 * The points that end and begin the parts of an envelope that is cut. They store the line that they were set on, so
 * that both parts keep their curves.
 */
export function cutPoints(
  points: Envelope,
  param: TrackParameter,
  t: number,
): [left: EnvelopePoint, right: EnvelopePoint] {
  const next = points.findLastIndex((point) => point.t < t) + 1;
  const last = points.findLastIndex((point) => point.t <= t);
  const lineTo = (index: number) =>
    index > 0 && index < points.length ? lineThrough(points[index - 1], points[index], param) : null;
  const [leading, following] = [lineTo(next), lineTo(last + 1)];
  /** The mixer interpolates over `automationFrames`, so lines that end further away have no influence. */
  const isNear = ([from, to]: EnvelopeLine) =>
    from.v !== to.v && from.t - t < automationFrames && t - to.t < automationFrames;
  const point = (v: number, ...lines: (EnvelopeLine | null)[]): EnvelopePoint => {
    const on = lines.find((line) => line && isNear(line));
    return on ? { t, v, on } : { t, v };
  };
  const lineAfter = leading && leading[1].t > t ? next : last + 1;
  const lineBefore = following && following[0].t < t ? last + 1 : next;
  return [
    point(
      leading ? valueOnLine(leading, param, t) : ((points[next] ?? points.at(-1))?.v ?? 0),
      lineTo(lineAfter),
      lineTo(lineAfter + 1),
    ),
    point(
      following ? valueOnLine(following, param, t) : (points[Math.max(0, last)]?.v ?? 0),
      lineTo(lineBefore),
      lineTo(lineBefore - 1),
    ),
  ];
}

/**
 * The envelope of a clip, relative to `before` frames ahead of its start. The mixer interpolates gains between
 * multiples of `automationFrames`, so lines that were cut have to continue beyond the edges of the clip.
 */
export function envelopeOfPiece(points: Envelope, length: number, before: number): Envelope {
  const [first, last] = [points[0], points[points.length - 1]];
  const begins = (first.t <= 0 && first.on?.filter(({ t }) => t < 0)) || [];
  const ends = (last.t >= length && last.on?.filter(({ t }) => t > length)) || [];
  return begins.length + ends.length + before === 0
    ? points
    : shiftEnvelope([...begins, ...points, ...ends], before);
}

export function shiftEnvelope(points: Envelope, frames: number): Envelope {
  if (frames === 0) return points;
  const move = ({ t, v }: EnvelopePoint): EnvelopePoint => ({ t: t + frames, v });
  return points.map(({ on, ...point }) =>
    on ? { ...move(point), on: [move(on[0]), move(on[1])] } : move(point),
  );
}

/** The line between two adjacent points. If a cut has left only a part of a line, the original line. */
function lineThrough(before: EnvelopePoint, point: EnvelopePoint, param: TrackParameter): EnvelopeLine {
  const isOn = (line: EnvelopeLine, { t, v }: EnvelopePoint) =>
    t >= line[0].t && t <= line[1].t && Math.abs(valueOnLine(line, param, t) - v) < 1e-6;
  const cut = [point.on, before.on].find((line) => line && isOn(line, before) && isOn(line, point));
  return cut ?? [before, point];
}

function valueOnLine(line: EnvelopeLine, param: TrackParameter, t: number): number {
  const [from, to] = line;
  if (t <= from.t) return from.v;
  if (t >= to.t) return to.v;
  if (param === 'pan') return from.v + ((to.v - from.v) * (t - from.t)) / (to.t - from.t);
  const corners = [{ t: from.t, v: dbToGain(from.v) }, ...stepsOf(line), { t: to.t, v: dbToGain(to.v) }];
  const next = corners.findIndex((corner) => corner.t >= t);
  const [a, b] = [corners[next - 1], corners[next]];
  return gainToDb(a.v + ((b.v - a.v) * (t - a.t)) / (b.t - a.t));
}

/** The interpolated points between two adjacent ones. */
function stepsBetween(before: EnvelopePoint, point: EnvelopePoint): MixEnvelopePoint[] {
  return stepsOf(lineThrough(before, point, 'volume')).filter(({ t }) => t > before.t && t < point.t);
}

/** The points that approximate a line in dB by linear gains, without its ends. */
function stepsOf([from, to]: EnvelopeLine): MixEnvelopePoint[] {
  const rise = to.t > from.t ? to.v - from.v : 0;
  const steps = Math.min(maxSteps, Math.ceil(Math.abs(rise) / maxStepDb));
  return Array.from({ length: Math.max(0, steps - 1) }, (_, index) => {
    const share = (index + 1) / steps;
    return { t: from.t + (to.t - from.t) * share, v: dbToGain(from.v + rise * share) };
  });
}
