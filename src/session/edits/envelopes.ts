import { cutPoints, shiftEnvelope } from '../graph/levels';
import { clipEnd } from '../queries';
import {
  type Envelope,
  type EnvelopePoint,
  type SessionState,
  silentVolume,
  type TrackParameter,
} from '../records';
import { updateClips } from './clips';
import { updateTrack } from './tracks';
import { withChanges } from './with-changes';

/** Splits an envelope. The points of each part are relative to its start. */
export function splitEnvelope(
  points: Envelope,
  param: TrackParameter,
  at: number,
): [left: Envelope, right: Envelope] {
  if (points.length === 0) return [points, points];
  const [end, beginning] = cutPoints(points, param, at);
  const later = points.filter(({ t }) => t > at);
  return [[...points.filter(({ t }) => t < at), end], shiftEnvelope([beginning, ...later], -at)];
}

/** The part of an envelope from `from` to `from + length`, relative to `from`. */
export function cropEnvelope(
  points: Envelope,
  param: TrackParameter,
  from: number,
  length: number,
): Envelope {
  if (points.length === 0) return points;
  const to = from + length;
  const inside = points.filter(({ t }) => t > from && t < to);
  return shiftEnvelope(
    [cutPoints(points, param, from)[1], ...inside, cutPoints(points, param, to)[0]],
    -from,
  );
}

/** Deletes the time from `from` to `to` from an envelope, and moves later points to the left. */
export function deleteFromEnvelope(
  points: Envelope,
  param: TrackParameter,
  from: number,
  to: number,
): Envelope {
  // Before its first and after its last point, an envelope is constant.
  if (points.every(({ t }) => t <= from)) return points;
  if (points.every(({ t }) => t >= to)) return shiftEnvelope(points, from - to);
  const earlier = points.filter(({ t }) => t < from);
  const later = points.filter(({ t }) => t > to);
  const [left] = cutPoints(points, param, from);
  const [, right] = cutPoints(points, param, to);
  return [...earlier, left, ...shiftEnvelope([right, ...later], from - to)];
}

/** Rounds and sorts points, limits them to the clip, and keeps one for each frame. */
export function normalizeEnvelope(points: Envelope, clipLength: number): Envelope {
  const fit = (point: EnvelopePoint) => {
    const t = Math.min(clipLength, Math.max(0, Math.round(point.t)));
    return t === point.t ? point : { t, v: point.v };
  };
  return byTime(points.map(fit)).filter(
    ({ t }, index, all) => t !== all[index - 1]?.t || index === all.length - 1,
  );
}

export function setClipEnvelope(
  state: SessionState,
  clipId: string,
  param: TrackParameter,
  points: Envelope,
): SessionState {
  return updateClips(state, [clipId], ({ length }) => ({
    [param === 'pan' ? 'panEnv' : 'volumeEnv']: normalizeEnvelope(points, length),
  }));
}

/** Replaces an automation lane of a track or the master. */
export function setTrackAutomation(
  state: SessionState,
  trackId: string,
  param: TrackParameter,
  points: Envelope,
): SessionState {
  return updateTrack(state, trackId, ({ automation }) => ({
    automation: withChanges(automation, { [param]: byTime(points) }),
  }));
}

/**
 * Adds a point and returns its index. An empty envelope of a clip first becomes a constant line over its `length`, so
 * that the point can be dragged out of it.
 */
export function insertEnvelopePoint(
  points: Envelope,
  t: number,
  v: number,
  length?: number,
  base = 0,
): { points: Envelope; index: number } {
  const needsLine = length !== undefined && points.length === 0;
  const existing = needsLine
    ? [
        { t: 0, v: base },
        { t: length, v: base },
      ]
    : points;
  const point = { t: Math.round(t), v };
  const all = byTime([...existing, point]);
  return { points: all, index: all.findIndex((other) => other.t === point.t && other.v === v) };
}

/** Replaces the points from `from` to `to`, inclusive. */
export function replaceEnvelopeRange(
  points: Envelope,
  from: number,
  to: number,
  replacement: Envelope,
): Envelope {
  return byTime([...points.filter(({ t }) => t < from || t > to), ...replacement]);
}

/**
 * Silences clips between two frames of the session by their volume envelopes, with ramps of `ramp` frames on both
 * sides.
 */
export function silenceClipRange(
  state: SessionState,
  ids: Iterable<string>,
  start: number,
  end: number,
  ramp = 0,
): SessionState {
  const [from, to] = [Math.round(start), Math.round(end)];
  const width = Math.max(1, Math.round(ramp));
  if (to <= from) return state;
  return updateClips(state, ids, (clip) => {
    if (clip.start >= to || clipEnd(clip) <= from) return {};
    const { length, volumeEnv } = clip;
    const first = Math.max(0, from - clip.start);
    const last = Math.min(length, to - clip.start);
    const rampStart = Math.max(0, first - width);
    const rampEnd = Math.min(length, last + width);
    const silence = [first, last].map((t) => ({ t, v: silentVolume }));
    const left = first > 0 ? [cutPoints(volumeEnv, 'volume', rampStart)[0]] : [];
    const right = last < length ? [cutPoints(volumeEnv, 'volume', rampEnd)[1]] : [];
    const points = replaceEnvelopeRange(volumeEnv, rampStart, rampEnd, [...left, ...silence, ...right]);
    return { volumeEnv: normalizeEnvelope(points, length) };
  });
}

function byTime(points: Envelope): EnvelopePoint[] {
  return points.toSorted((a, b) => a.t - b.t);
}
