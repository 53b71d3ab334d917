import type { MixEnvelopePoint } from '../../engine/mix/graph';
import { type Envelope, silentVolume } from '../records';

/** Within a session, the lowest volume is silence. */
export function dbToGain(decibels: number): number {
  return decibels <= silentVolume ? 0 : 10 ** (decibels / 20);
}

/** Steps in dB that still sound even when the mixer draws them as straight lines in gain. */
const evenStep = 3;
const mostSteps = 16;

const gainEnvelopes = new WeakMap<Envelope, MixEnvelopePoint[]>();
const panEnvelopes = new WeakMap<Envelope, MixEnvelopePoint[]>();

/** An envelope in dB as one in gain, with points between where it is steep. Made once for each list of points. */
export function dbEnvelopeToGain(points: Envelope): MixEnvelopePoint[] {
  let envelope = gainEnvelopes.get(points);
  if (envelope) return envelope;
  envelope = [];
  points.forEach(({ t, v }, index) => {
    const before = points[index - 1];
    const rise = before && t > before.t ? v - before.v : 0;
    const steps = Math.min(mostSteps, Math.ceil(Math.abs(rise) / evenStep));
    for (let step = 1; step < steps; step++) {
      const share = step / steps;
      envelope!.push({ t: before.t + (t - before.t) * share, v: dbToGain(before.v + rise * share) });
    }
    envelope!.push({ t, v: dbToGain(v) });
  });
  gainEnvelopes.set(points, envelope);
  return envelope;
}

/** An envelope of -100 to 100 as the mixer has pans. Made once for each list of points. */
export function panEnvelopeToUnit(points: Envelope): MixEnvelopePoint[] {
  let envelope = panEnvelopes.get(points);
  if (!envelope) panEnvelopes.set(points, (envelope = points.map(({ t, v }) => ({ t, v: v / 100 }))));
  return envelope;
}
