import { clipEnd, envelopeValueAt } from '../queries';
import {
  type Envelope,
  type EnvelopePoint,
  type SessionState,
  silentVolume,
  type TrackLevel,
} from '../records';
import { updateClips } from './clips';
import { updateTrack } from './tracks';
import { withChanges } from './with-changes';

/** The same curve in two, each counted from its own start. */
export function splitEnvelope(points: Envelope, at: number): [left: Envelope, right: Envelope] {
  if (points.length === 0) return [points, points];
  const v = envelopeValueAt(points, at);
  return [
    [...points.filter(({ t }) => t < at), { t: at, v }],
    [
      { t: 0, v },
      ...shiftEnvelope(
        points.filter(({ t }) => t > at),
        -at,
      ),
    ],
  ];
}

/** What lies between `from` and `from + length`, counted from there. */
export function cropEnvelope(points: Envelope, from: number, length: number): Envelope {
  if (points.length === 0) return points;
  const inside = points.filter(({ t }) => t > from && t < from + length);
  return [
    { t: 0, v: envelopeValueAt(points, from) },
    ...shiftEnvelope(inside, -from),
    { t: length, v: envelopeValueAt(points, from + length) },
  ];
}

export function shiftEnvelope(points: Envelope, frames: number): Envelope {
  return frames === 0 ? points : points.map(({ t, v }) => ({ t: t + frames, v }));
}

/** Whole frames within the clip, in their order, one point at each. */
export function normalizeEnvelope(points: Envelope, clipLength: number): Envelope {
  return byTime(
    points.map(({ t, v }) => ({ t: Math.min(clipLength, Math.max(0, Math.round(t))), v })),
  ).filter(({ t }, index, all) => t !== all[index - 1]?.t || index === all.length - 1);
}

export function setClipEnvelope(
  state: SessionState,
  clipId: string,
  param: TrackLevel,
  points: Envelope,
): SessionState {
  return updateClips(state, [clipId], ({ length }) => ({
    [param === 'pan' ? 'panEnv' : 'volumeEnv']: normalizeEnvelope(points, length),
  }));
}

/** Replaces a lane of a track or the master. */
export function setTrackAutomation(
  state: SessionState,
  trackId: string,
  param: TrackLevel,
  points: Envelope,
): SessionState {
  return updateTrack(state, trackId, ({ automation }) => ({
    automation: withChanges(automation, { [param]: byTime(points) }),
  }));
}

/**
 * Adds a point and says where it came to stand. A clip's envelope that is empty first becomes a level line over its
 * `length`, so that one can pull the point out of it.
 */
export function insertEnvelopePoint(
  points: Envelope,
  t: number,
  v: number,
  length?: number,
  base = 0,
): { points: Envelope; index: number } {
  const line = length !== undefined && points.length === 0;
  const there = line
    ? [
        { t: 0, v: base },
        { t: length, v: base },
      ]
    : points;
  const point = { t: Math.round(t), v };
  const all = byTime([...there, point]);
  return { points: all, index: all.findIndex((other) => other.t === point.t && other.v === v) };
}

/** Puts new points in the place of those from `from` up to and with `to`. */
export function replaceEnvelopeRange(
  points: Envelope,
  from: number,
  to: number,
  replacement: Envelope,
): Envelope {
  return byTime([...points.filter(({ t }) => t < from || t > to), ...replacement]);
}

/** Silences clips between two frames of the session by their volume envelopes, which take `ramp` frames on each side. */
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
    const asBefore = (t: number) => ({ t, v: envelopeValueAt(volumeEnv, t) });
    const left = first > 0 ? [asBefore(rampStart)] : [];
    const right = last < length ? [asBefore(rampEnd)] : [];
    const points = replaceEnvelopeRange(volumeEnv, rampStart, rampEnd, [...left, ...silence, ...right]);
    return { volumeEnv: normalizeEnvelope(points, length) };
  });
}

function byTime(points: Envelope): EnvelopePoint[] {
  return points.toSorted((a, b) => a.t - b.t);
}
