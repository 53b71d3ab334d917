import { floatAt, pointerTo, setFloat } from './kit/floats';

/** The largest sample of 16-bit audio. What reaches it may have been cut off there. */
const fullScale: f32 = 32767.0 / 32768;

/** Fixed-point samples have at most 24 bits here, which make steps of 1 over this. */
const finestSteps: f32 = 8388608;

/**
 * Writes the smallest and the largest sample, the sum, the sum of squares, and how many samples are possibly
 * clipped and how many are not numbers. The latter count as 0.
 */
export function stats_block(samples: usize, length: i32, out: usize): void {
  let lowest: f32 = length > 0 ? Infinity : 0;
  let highest: f32 = length > 0 ? -Infinity : 0;
  let sum: f64 = 0;
  let squares: f64 = 0;
  let clipped = 0;
  let unsound = 0;
  for (let i = 0; i < length; i++) {
    const sample = soundAt(samples, i);
    if (sample < lowest) lowest = sample;
    if (sample > highest) highest = sample;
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
  let used: i32 = 0;
  for (let i = 0; i < length; i++) {
    const steps = soundAt(samples, i) * finestSteps;
    if (steps < -finestSteps || steps >= finestSteps || steps != floor(steps)) return 32;
    used |= <i32>steps;
  }
  return used == 0 ? 0 : 24 - ctz(used);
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
    let peak: f32 = 0;
    for (let j = start; j < min(length, start + window); j++) peak = max(peak, abs(soundAt(samples, j)));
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
