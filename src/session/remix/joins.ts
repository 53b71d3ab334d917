import { correlationOf } from '../../audio/correlation';
import type { SampleChannel } from '../../audio/samples';
import { monoMix } from '../spectra/mono-mix';
import type { RemixSegments } from './plan';

/** The largest shift of a segment, in seconds. Heuristic. Larger than the error of detected beats. */
const maxShiftSeconds = 0.0106;
/** Compared audio on each side of a join. */
const templateSeconds = 0.025;
/** Segments with a lower correlation stay on their beats. */
const minCorrelation = 0.7;
const coarseStep = 4;

/**
 * Shifts the start of segments by a few milliseconds to where the waveform matches the end of the previous segment
 * best. This makes joins inaudible where music repeats exactly.
 */
export function alignJoins(
  channels: readonly SampleChannel[],
  segments: RemixSegments,
  rate: number,
): RemixSegments {
  const maxShift = coarseStep * Math.round((maxShiftSeconds * rate) / coarseStep);
  const size = 2 * Math.round(templateSeconds * rate);
  const readAround = (frame: number, margin: number) =>
    monoMix(channels.map((channel) => channel.toArray(frame - size / 2 - margin, frame + size / 2 + margin)));
  return segments.map(([from, to], k) => {
    if (k === 0) return [from, to];
    const leaving = readAround(segments[k - 1][1], 0);
    const entering = readAround(from, maxShift);
    const coarse = findBestMatch(leaving, entering, 0, 2 * maxShift, coarseStep);
    const fine = findBestMatch(
      leaving,
      entering,
      Math.max(0, coarse.offset - coarseStep),
      Math.min(2 * maxShift, coarse.offset + coarseStep),
      1,
    );
    const moved = from + fine.offset - maxShift;
    return fine.correlation < minCorrelation || moved < 0 || moved >= to ? [from, to] : [moved, to];
  });
}

/** The offset at which `samples` have the highest normalized correlation with the template. */
function findBestMatch(
  template: Float32Array,
  samples: Float32Array,
  first: number,
  last: number,
  step: number,
): { offset: number; correlation: number } {
  let best = { offset: first, correlation: Number.NEGATIVE_INFINITY };
  for (let offset = first; offset <= last; offset += step) {
    const correlation = correlationOf(template, samples.subarray(offset), step);
    if (correlation > best.correlation) best = { offset, correlation };
  }
  return best;
}
