import { floatAt, maxLane, pointerTo, setFloat } from './kit/floats';

/** The highest 16-bit sample. Samples that reach it count as clipped. */
const fullScale: f32 = 32767.0 / 32768;

/** The scale of 24-bit integers. */
const fixedPointScale: f32 = 8388608;

/** Samples per check for 32-bit float. Most float audio is detected in the first block. */
const blockSize = 1024;

/**
 * Writes the minimum, the maximum, the sum, the sum of squares, and the numbers of clipped and of non-finite samples.
 * The latter count as 0.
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
  let finiteCounts = i32x4.splat(0);
  for (let at = samples; at < end; at += 16) {
    const loaded = v128.load(at);
    const finite = finiteMask(loaded);
    const values = v128.and(loaded, finite);
    low = f32x4.pmin(low, values);
    high = f32x4.pmax(high, values);
    const first = f64x2.promote_low_f32x4(values);
    const second = f64x2.promote_low_f32x4(v128.shuffle<i64>(values, values, 1, 1));
    sums = f64x2.add(sums, f64x2.add(first, second));
    powers = f64x2.add(powers, f64x2.add(f64x2.mul(first, first), f64x2.mul(second, second)));
    // A true comparison is the integer -1.
    fullCounts = i32x4.sub(fullCounts, f32x4.ge(f32x4.abs(values), full));
    finiteCounts = i32x4.sub(finiteCounts, finite);
  }
  let lowest = minLane(low);
  let highest = maxLane(high);
  let sum = f64x2.extract_lane(sums, 0) + f64x2.extract_lane(sums, 1);
  let squares = f64x2.extract_lane(powers, 0) + f64x2.extract_lane(powers, 1);
  let clipped = sumCounts(fullCounts);
  let nonFinite = groups - sumCounts(finiteCounts);
  for (let i = groups; i < length; i++) {
    const sample = finiteAt(samples, i);
    lowest = min(lowest, sample);
    highest = max(highest, sample);
    if (abs(sample) >= fullScale) clipped++;
    if (!isFinite(floatAt(samples, i))) nonFinite++;
    sum += sample;
    squares += <f64>sample * sample;
  }
  setFloat(out, 0, lowest);
  setFloat(out, 1, highest);
  setFloat(out, 2, <f32>sum);
  setFloat(out, 3, <f32>squares);
  setFloat(out, 4, <f32>clipped);
  setFloat(out, 5, <f32>nonFinite);
}

/** Returns the bit depth that represents all samples exactly: 0 for silence, up to 24, and 32 for float. */
export function stats_bits(samples: usize, length: i32): i32 {
  const steps = f32x4.splat(fixedPointScale);
  const groups = length & ~3;
  let used = i32x4.splat(0);
  for (let i = 0; i < groups; i += blockSize) {
    const end = pointerTo(samples, min(groups, i + blockSize));
    let needsFloat = i32x4.splat(0);
    for (let at = pointerTo(samples, i); at < end; at += 16) {
      const loaded = v128.load(at);
      const values = f32x4.mul(v128.and(loaded, finiteMask(loaded)), steps);
      const whole = i32x4.trunc_sat_f32x4_s(values);
      const outside = v128.or(f32x4.ge(values, steps), f32x4.lt(values, f32x4.neg(steps)));
      needsFloat = v128.or(needsFloat, v128.or(outside, f32x4.ne(values, f32x4.convert_i32x4_s(whole))));
      used = v128.or(used, whole);
    }
    if (v128.any_true(needsFloat)) return 32;
  }
  const pairs = v128.or(used, v128.shuffle<i64>(used, used, 1, 0));
  let bits = i32x4.extract_lane(pairs, 0) | i32x4.extract_lane(pairs, 1);
  for (let i = groups; i < length; i++) {
    const value = finiteAt(samples, i) * fixedPointScale;
    if (value < -fixedPointScale || value >= fixedPointScale || value != floor(value)) return 32;
    bits |= <i32>value;
  }
  return bits == 0 ? 0 : 24 - ctz(bits);
}

/** Writes the minimum, the maximum and the sum of the RMS levels of complete windows, and their number. */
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
      peaks = f32x4.pmax(peaks, f32x4.abs(v128.and(values, finiteMask(values))));
    }
    let peak = maxLane(peaks);
    for (; j < end; j++) peak = max(peak, abs(finiteAt(samples, j)));
    setFloat(out, i, peak);
  }
}

function rootMeanSquare(samples: usize, length: i32): f64 {
  let squares: f64 = 0;
  for (let i = 0; i < length; i++) {
    const sample: f64 = finiteAt(samples, i);
    squares += sample * sample;
  }
  return Math.sqrt(squares / length);
}

/** Returns a sample, or 0 if it is not finite. */
function finiteAt(samples: usize, index: i32): f32 {
  const sample = floatAt(samples, index);
  return isFinite(sample) ? sample : 0;
}

/** Sets all bits of finite samples. */
function finiteMask(samples: v128): v128 {
  return f32x4.lt(f32x4.abs(samples), f32x4.splat(Infinity));
}

function minLane(values: v128): f32 {
  const pairs = f32x4.pmin(values, v128.shuffle<i64>(values, values, 1, 0));
  return min(f32x4.extract_lane(pairs, 0), f32x4.extract_lane(pairs, 1));
}

function sumCounts(counts: v128): i32 {
  const pairs = i32x4.add(counts, v128.shuffle<i64>(counts, counts, 1, 0));
  return i32x4.extract_lane(pairs, 0) + i32x4.extract_lane(pairs, 1);
}
