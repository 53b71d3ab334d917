import { memoize } from '../../core/memoize';
import { roundTo } from '../../core/numbers';
import { automationFrames } from '../../engine/mix/fader';
import type { MixEnvelopePoint } from '../../engine/mix/graph';
import {
  type Envelope,
  type EnvelopeLine,
  type EnvelopePoint,
  silentVolume,
  type TrackLevel,
} from '../records';

/** Within a session, the lowest volume is silence. */
export function dbToGain(decibels: number): number {
  return decibels <= silentVolume ? 0 : 10 ** (decibels / 20);
}

function gainToDb(gain: number): number {
  return gain <= 0 ? silentVolume : Math.max(silentVolume, roundTo(20 * Math.log10(gain), 9));
}

/** Steps in dB that still sound even when the mixer draws them as straight lines in gain. */
const maxStepDb = 3;
const maxSteps = 16;

/** An envelope in dB as one in gain, with points between where it is steep. */
export const dbEnvelopeToGain = memoize((points: Envelope): MixEnvelopePoint[] =>
  points.flatMap((point, index) => {
    const before = points[index - 1];
    const corner = { t: point.t, v: dbToGain(point.v) };
    return before ? [...stepsBetween(before, point), corner] : [corner];
  }),
);

/** An envelope of -100 to 100 as the mixer has pans. */
export const panEnvelopeToUnit = memoize((points: Envelope): MixEnvelopePoint[] =>
  points.map(({ t, v }) => ({ t, v: v / 100 })),
);

/**
 * The level that is heard at a frame of an envelope: of volumes in dB, of pans from -100 to 100. What is drawn, found
 * and told of it goes by this, too. `none` is the level where there are no points.
 */
export function levelAt(points: Envelope, level: TrackLevel, t: number, none = 0): number {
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
    : valueOnLine(lineThrough(points[low - 1], points[low], level), level, t);
}

/**
 * The points at which an envelope ends and begins anew where it is cut. They know the line that they were set on, so that
 * both pieces sound as the whole did.
 */
export function cutPoints(
  points: Envelope,
  level: TrackLevel,
  t: number,
): [left: EnvelopePoint, right: EnvelopePoint] {
  const next = points.findLastIndex((point) => point.t < t) + 1;
  const last = points.findLastIndex((point) => point.t <= t);
  const lineTo = (index: number) =>
    index > 0 && index < points.length ? lineThrough(points[index - 1], points[index], level) : null;
  const [leading, following] = [lineTo(next), lineTo(last + 1)];
  /** The mixer looks beyond a cut, but not far. */
  const isNear = ([from, to]: EnvelopeLine) =>
    from.v !== to.v && from.t - t < automationFrames && t - to.t < automationFrames;
  const point = (v: number, ...lines: (EnvelopeLine | null)[]): EnvelopePoint => {
    const on = lines.find((line) => line && isNear(line));
    return on ? { t, v, on } : { t, v };
  };
  const goesOn = leading && leading[1].t > t ? next : last + 1;
  const cameFrom = following && following[0].t < t ? last + 1 : next;
  return [
    point(
      leading ? valueOnLine(leading, level, t) : ((points[next] ?? points.at(-1))?.v ?? 0),
      lineTo(goesOn),
      lineTo(goesOn + 1),
    ),
    point(
      following ? valueOnLine(following, level, t) : (points[Math.max(0, last)]?.v ?? 0),
      lineTo(cameFrom),
      lineTo(cameFrom - 1),
    ),
  ];
}

/**
 * The envelope of a clip as it is heard, counted from `before` frames in front of the clip. The mixer draws it from one
 * multiple of some frames to the next: at a cut, it needs the line to go on beyond the clip's edges.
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

/** The line between two neighbours. Where a cut has left only a piece of one, it is still that. */
function lineThrough(before: EnvelopePoint, point: EnvelopePoint, level: TrackLevel): EnvelopeLine {
  const isOn = (line: EnvelopeLine, { t, v }: EnvelopePoint) =>
    t >= line[0].t && t <= line[1].t && Math.abs(valueOnLine(line, level, t) - v) < 1e-6;
  const cut = [point.on, before.on].find((line) => line && isOn(line, before) && isOn(line, point));
  return cut ?? [before, point];
}

function valueOnLine(line: EnvelopeLine, level: TrackLevel, t: number): number {
  const [from, to] = line;
  if (t <= from.t) return from.v;
  if (t >= to.t) return to.v;
  if (level === 'pan') return from.v + ((to.v - from.v) * (t - from.t)) / (to.t - from.t);
  const corners = [{ t: from.t, v: dbToGain(from.v) }, ...stepsOf(line), { t: to.t, v: dbToGain(to.v) }];
  const next = corners.findIndex((corner) => corner.t >= t);
  const [a, b] = [corners[next - 1], corners[next]];
  return gainToDb(a.v + ((b.v - a.v) * (t - a.t)) / (b.t - a.t));
}

/** What of the line that leads from one point to the next lies between them, in the mixer's steps. */
function stepsBetween(before: EnvelopePoint, point: EnvelopePoint): MixEnvelopePoint[] {
  return stepsOf(lineThrough(before, point, 'volume')).filter(({ t }) => t > before.t && t < point.t);
}

/** The steps of a line, without its ends. */
function stepsOf([from, to]: EnvelopeLine): MixEnvelopePoint[] {
  const rise = to.t > from.t ? to.v - from.v : 0;
  const steps = Math.min(maxSteps, Math.ceil(Math.abs(rise) / maxStepDb));
  return Array.from({ length: Math.max(0, steps - 1) }, (_, index) => {
    const share = (index + 1) / steps;
    return { t: from.t + (to.t - from.t) * share, v: dbToGain(from.v + rise * share) };
  });
}
