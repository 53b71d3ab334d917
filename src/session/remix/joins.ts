import { correlationOf } from '../../audio/correlation';
import type { SampleChannel } from '../../audio/samples';
import { monoMix } from '../spectra/mono-mix';
import type { RemixSegments } from './plan';

/** How far a passage may be moved, in seconds: beats are found a little more exactly than that. */
const reachSeconds = 0.0106;
/** On each side of the join. */
const comparedSeconds = 0.025;
/** Passages that are less alike than this stay where the beats put them. */
const leastLikeness = 0.7;
const coarseStep = 4;

/**
 * Moves the beginnings of passages by a few milliseconds to where the waveform goes on as it would have. Where music
 * repeats itself exactly, its joins cannot be heard then.
 */
export function alignJoins(
  channels: readonly SampleChannel[],
  segments: RemixSegments,
  rate: number,
): RemixSegments {
  const reach = coarseStep * Math.round((reachSeconds * rate) / coarseStep);
  const size = 2 * Math.round(comparedSeconds * rate);
  const readAround = (frame: number, margin: number) =>
    monoMix(channels.map((channel) => channel.toArray(frame - size / 2 - margin, frame + size / 2 + margin)));
  return segments.map(([from, to], k) => {
    if (k === 0) return [from, to];
    const leaving = readAround(segments[k - 1][1], 0);
    const entering = readAround(from, reach);
    const coarse = findLikest(leaving, entering, 0, 2 * reach, coarseStep);
    const fine = findLikest(
      leaving,
      entering,
      Math.max(0, coarse.place - coarseStep),
      Math.min(2 * reach, coarse.place + coarseStep),
      1,
    );
    const moved = from + fine.place - reach;
    return fine.likeness < leastLikeness || moved < 0 || moved >= to ? [from, to] : [moved, to];
  });
}

/** The place in `samples` from which on they are most like the template, and how much so, up to 1. */
function findLikest(
  template: Float32Array,
  samples: Float32Array,
  first: number,
  last: number,
  step: number,
): { place: number; likeness: number } {
  let best = { place: first, likeness: Number.NEGATIVE_INFINITY };
  for (let place = first; place <= last; place += step) {
    const likeness = correlationOf(template, samples.subarray(place), step);
    if (likeness > best.likeness) best = { place, likeness };
  }
  return best;
}
