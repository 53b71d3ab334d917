import { doubleAt } from '../kit/doubles';
import { floatAt, pointerTo, sumLanes } from '../kit/floats';

/** The range of distances at which repetitions are searched, in samples. */
const maxDistance = 3000;
const minDistance = 32;
/** Samples on each side of a run that are matched. */
const matchedSamples = 64;
/** A repetition may be this many samples early or late. */
const maxDrift = 5;
/** The largest difference to a repetition, as a share of the power: in the run itself, and beside it. */
const maxChange: f32 = 0.75;
const maxChangeBeside: f32 = 0.35;

/**
 * Whether a run is repeated, perhaps inverted, where the sound on both sides of it matches best. The edges of a
 * distorted string and the slow pulses of a bass are, clicks are not, even if all are alike. This compares prediction
 * errors: `coefficients` are those of the error filter, `taps` is its order.
 */
export function isRepeated(
  samples: usize,
  length: i32,
  start: i32,
  end: i32,
  coefficients: usize,
  taps: i32,
): bool {
  for (let sign: f32 = 1; sign >= -1; sign -= 2) {
    const distance = findBestMatch(samples, length, start, end, sign);
    if (distance == 0 || min(start, start + distance) < taps + maxDrift) continue;
    for (let off = -maxDrift; off <= maxDrift; off++) {
      let power: f32 = 0;
      let change: f32 = 0;
      for (let i = start; i < end; i++) {
        const error = errorAt(samples, i, coefficients, taps);
        const difference = error - sign * errorAt(samples, i + distance + off, coefficients, taps);
        power += error * error;
        change += difference * difference;
      }
      if (change < maxChange * power) return true;
    }
  }
  return false;
}

/** The distance from a run to the best match for the sound beside it, times `sign`. 0: none. */
function findBestMatch(samples: usize, length: i32, start: i32, end: i32, sign: f32): i32 {
  const first = max(matchedSamples, start - maxDistance);
  const last = min(length - matchedSamples - maxDrift - (end - start), start + maxDistance);
  if (start < first || start > last) return 0;
  const closest = max(minDistance, end - start);
  let minChange = maxChangeBeside * powerBeside(samples, start, end);
  let distance = 0;
  for (let position = first; position < last; position++) {
    if (abs(position - start) < closest) continue;
    const change = differenceBeside(samples, start, end, position - start, sign);
    if (change >= minChange) continue;
    minChange = change;
    distance = position - start;
  }
  return distance;
}

function powerBeside(samples: usize, start: i32, end: i32): f32 {
  let sum: f32 = 0;
  for (let i = 0; i < matchedSamples; i++) {
    const before = floatAt(samples, start - matchedSamples + i);
    const after = floatAt(samples, end + i);
    sum += before * before + after * after;
  }
  return sum;
}

/** The energy of the difference between the sound beside a run and that at a distance. */
function differenceBeside(samples: usize, start: i32, end: i32, distance: i32, sign: f32): f32 {
  const before = pointerTo(samples, start - matchedSamples);
  const after = pointerTo(samples, end);
  const offset = pointerTo(0, distance);
  const signs = f32x4.splat(sign);
  let sums = f32x4.splat(0);
  for (let at: usize = 0; at < 4 * matchedSamples; at += 16) {
    const first = f32x4.sub(v128.load(before + at), f32x4.mul(signs, v128.load(before + offset + at)));
    const second = f32x4.sub(v128.load(after + at), f32x4.mul(signs, v128.load(after + offset + at)));
    sums = f32x4.add(sums, f32x4.add(f32x4.mul(first, first), f32x4.mul(second, second)));
  }
  return sumLanes(sums);
}

/** The forward prediction error of a sample. */
function errorAt(samples: usize, position: i32, coefficients: usize, taps: i32): f32 {
  let error: f64 = 0;
  for (let tap = 0; tap <= taps; tap++) {
    error += doubleAt(coefficients, tap) * floatAt(samples, position - tap);
  }
  return <f32>error;
}
