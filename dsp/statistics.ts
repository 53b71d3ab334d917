import { floatAt, pointerTo, setFloat } from './kit/floats';

/** The largest sample of 16-bit audio. What reaches it may have been cut off there. */
const fullScale: f32 = 32767.0 / 32768;

/** Fixed-point samples have at most 24 bits here, which make steps of 1 over this. */
const finestSteps: f32 = 8388608;

/** Most audio that takes floating point shows it within so many samples. */
const bitsPiece = 1024;

/**
 * Writes the smallest and the largest sample, the sum, the sum of squares, and how many samples are possibly
 * clipped and how many are not numbers. The latter count as 0.
 */
export function stats_block(samples: usize, length: i32, out: usize): void {
  const groups = length & ~3;
  const end = pointerTo(samples, groups);
  const full = f32x4.splat(fullScale);
  let low = f32x4.splat(length > 0 ? Infinity : 0);
  let high = f32x4.splat(length > 0 ? -Infinity : 0);
  let sums = f64x2.splat(0);
  let powers = f64x2.splat(0);
  let fullCounts = i32x4.splat(0);
  let soundCounts = i32x4.splat(0);
  for (let at = samples; at < end; at += 16) {
    const loaded = v128.load(at);
    const sound = areSound(loaded);
    const values = v128.and(loaded, sound);
    low = f32x4.pmin(low, values);
    high = f32x4.pmax(high, values);
    const first = f64x2.promote_low_f32x4(values);
    const second = f64x2.promote_low_f32x4(v128.shuffle<i64>(values, values, 1, 1));
    sums = f64x2.add(sums, f64x2.add(first, second));
    powers = f64x2.add(powers, f64x2.add(f64x2.mul(first, first), f64x2.mul(second, second)));
    // A true comparison is -1 in whole numbers.
    fullCounts = i32x4.sub(fullCounts, f32x4.ge(f32x4.abs(values), full));
    soundCounts = i32x4.sub(soundCounts, sound);
  }
  let lowest = lowestOf(low);
  let highest = highestOf(high);
  let sum = f64x2.extract_lane(sums, 0) + f64x2.extract_lane(sums, 1);
  let squares = f64x2.extract_lane(powers, 0) + f64x2.extract_lane(powers, 1);
  let clipped = total(fullCounts);
  let unsound = groups - total(soundCounts);
  for (let i = groups; i < length; i++) {
    const sample = soundAt(samples, i);
    lowest = min(lowest, sample);
    highest = max(highest, sample);
    if (abs(sample) >= fullScale) clipped++;
    if (!isFinite(floatAt(samples, i))) unsound++;
    sum += sample;
    squares += <f64>sample * sample;
  }
  setFloat(out, 0, lowest);
  setFloat(out, 1, highest);
  setFloat(out, 2, <f32>sum);
  setFloat(out, 3, <f32>squares);
  setFloat(out, 4, <f32>clipped);
  setFloat(out, 5, <f32>unsound);
}

/** The bits that hold every sample exactly: 0 for silence, up to 24, and 32 where it takes floating point. */
export function stats_bits(samples: usize, length: i32): i32 {
  const steps = f32x4.splat(finestSteps);
  const groups = length & ~3;
  let used = i32x4.splat(0);
  for (let i = 0; i < groups; i += bitsPiece) {
    const end = pointerTo(samples, min(groups, i + bitsPiece));
    let broken = i32x4.splat(0);
    for (let at = pointerTo(samples, i); at < end; at += 16) {
      const loaded = v128.load(at);
      const values = f32x4.mul(v128.and(loaded, areSound(loaded)), steps);
      const whole = i32x4.trunc_sat_f32x4_s(values);
      const outside = v128.or(f32x4.ge(values, steps), f32x4.lt(values, f32x4.neg(steps)));
      broken = v128.or(broken, v128.or(outside, f32x4.ne(values, f32x4.convert_i32x4_s(whole))));
      used = v128.or(used, whole);
    }
    if (v128.any_true(broken)) return 32;
  }
  const pairs = v128.or(used, v128.shuffle<i64>(used, used, 1, 0));
  let bits = i32x4.extract_lane(pairs, 0) | i32x4.extract_lane(pairs, 1);
  for (let i = groups; i < length; i++) {
    const value = soundAt(samples, i) * finestSteps;
    if (value < -finestSteps || value >= finestSteps || value != floor(value)) return 32;
    bits |= <i32>value;
  }
  return bits == 0 ? 0 : 24 - ctz(bits);
}

/** Writes the smallest, the largest and the sum of the RMS levels of whole windows, and their count. */
export function stats_rms(samples: usize, length: i32, window: i32, out: usize): void {
  const count = window > 0 ? length / window : 0;
  let lowest: f64 = count > 0 ? Infinity : 0;
  let highest: f64 = 0;
  let sum: f64 = 0;
  for (let i = 0; i < count; i++) {
    const level = rootMeanSquare(pointerTo(samples, i * window), window);
    if (level < lowest) lowest = level;
    if (level > highest) highest = level;
    sum += level;
  }
  setFloat(out, 0, <f32>lowest);
  setFloat(out, 1, <f32>highest);
  setFloat(out, 2, <f32>sum);
  setFloat(out, 3, <f32>count);
}

/** Writes the largest absolute sample of each window. The last one may be shorter than the others. */
export function special_peaks(samples: usize, length: i32, window: i32, out: usize): void {
  for (let start = 0, i = 0; start < length; start += window, i++) {
    const end = min(length, start + window);
    let peaks = f32x4.splat(0);
    let j = start;
    for (; j + 4 <= end; j += 4) {
      const values = v128.load(pointerTo(samples, j));
      peaks = f32x4.pmax(peaks, f32x4.abs(v128.and(values, areSound(values))));
    }
    let peak = highestOf(peaks);
    for (; j < end; j++) peak = max(peak, abs(soundAt(samples, j)));
    setFloat(out, i, peak);
  }
}

function rootMeanSquare(samples: usize, length: i32): f64 {
  let squares: f64 = 0;
  for (let i = 0; i < length; i++) {
    const sample: f64 = soundAt(samples, i);
    squares += sample * sample;
  }
  return Math.sqrt(squares / length);
}

/** A sample, or 0 where it is not a number. */
function soundAt(samples: usize, index: i32): f32 {
  const sample = floatAt(samples, index);
  return isFinite(sample) ? sample : 0;
}

/** All bits set where a sample is a number. */
function areSound(samples: v128): v128 {
  return f32x4.lt(f32x4.abs(samples), f32x4.splat(Infinity));
}

function lowestOf(values: v128): f32 {
  const pairs = f32x4.pmin(values, v128.shuffle<i64>(values, values, 1, 0));
  return min(f32x4.extract_lane(pairs, 0), f32x4.extract_lane(pairs, 1));
}

function highestOf(values: v128): f32 {
  const pairs = f32x4.pmax(values, v128.shuffle<i64>(values, values, 1, 0));
  return max(f32x4.extract_lane(pairs, 0), f32x4.extract_lane(pairs, 1));
}

function total(counts: v128): i32 {
  const pairs = i32x4.add(counts, v128.shuffle<i64>(counts, counts, 1, 0));
  return i32x4.extract_lane(pairs, 0) + i32x4.extract_lane(pairs, 1);
}
