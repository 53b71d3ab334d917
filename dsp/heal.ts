import { clearFloats, copyFloats, floatAt, peakOf, pointerTo, setFloat } from './kit/floats';
import { GaussianNoise } from './kit/gaussian-noise';
import { allocateFloats, closeInstance, freeInstance, openInstance } from './kit/memory';
import { SpectralFrame } from './kit/spectral-frame';
import { healGap } from './restoration/gap-healer';

/** Bins on each side of the region over which its level is measured. */
const neighbours = 24;

/**
 * Heals the region of a time-frequency mask: writes the signal that makes it match its surroundings when added to the
 * channel. The arguments are those of `spec_mask_blend`.
 */
export function spec_heal(
  samples: usize,
  length: i32,
  out: usize,
  mask: usize,
  columns: i32,
  size: i32,
  hop: i32,
  first: i32,
): void {
  clearFloats(out, length);
  openInstance();
  const frame = new SpectralFrame(size, hop);
  const rebuiltFrame = new SpectralFrame(size, hop);
  const bins = frame.bins;
  const weights = allocateFloats(columns);
  for (let column = 0; column < columns; column++) {
    setFloat(weights, column, peakOf(pointerTo(mask, column * bins), bins));
  }
  const maxWeight = peakOf(weights, columns);

  const rebuilt = allocateFloats(length);
  copyFloats(rebuilt, samples, length);
  const instance = closeInstance(frame);
  const isHealed = rebuild(rebuilt, length, weights, 0.9 * maxWeight, columns, hop, first);
  for (let column = 0; column < columns; column++, mask = pointerTo(mask, bins)) {
    if (floatAt(weights, column) == 0) continue;
    const start = first + column * hop - size / 2;
    frame.transform(samples, length, start);
    rebuiltFrame.transform(rebuilt, length, start);
    let level = relativeLevelBeside(mask, frame, rebuiltFrame);
    if (level == 0) {
      if (!isHealed) continue;
      level = 1;
    }
    for (let bin = 0; bin < bins; bin++) {
      // Soft edges would leave too much of a click, whose energy is in all frames around it.
      const weight = min(maxWeight, 2 * floatAt(mask, bin));
      setFloat(frame.re, bin, weight * (level * floatAt(rebuiltFrame.re, bin) - floatAt(frame.re, bin)));
      setFloat(frame.im, bin, weight * (level * floatAt(rebuiltFrame.im, bin) - floatAt(frame.im, bin)));
    }
    frame.overlapAdd(out, length, start);
  }
  freeInstance(instance);
}

/**
 * Rebuilds the sound under columns with a weight of at least `minWeight`. Lower ones are the soft edge of the mask. If
 * there is no sound before or after them to interpolate from, writes noise, whose level is matched later, and returns
 * false.
 */
function rebuild(
  samples: usize,
  length: i32,
  weights: usize,
  minWeight: f32,
  columns: i32,
  hop: i32,
  first: i32,
): bool {
  const noise = new GaussianNoise();
  let isHealed = true;
  for (let column = 0; column < columns; column++) {
    if (floatAt(weights, column) < minWeight || minWeight == 0) continue;
    const start = max(0, first + column * hop - hop / 2);
    while (column + 1 < columns && floatAt(weights, column + 1) >= minWeight) column++;
    const end = min(length, first + column * hop + hop / 2);
    if (end <= start || healGap(samples, length, start, end - start)) continue;
    for (let i = start; i < end; i++) setFloat(samples, i, <f32>noise.next());
    isHealed = false;
  }
  return isHealed;
}

/**
 * The level of the sound above and below the region relative to the rebuilt sound there, at most 1. 0: there is none.
 */
function relativeLevelBeside(weights: usize, frame: SpectralFrame, rebuilt: SpectralFrame): f32 {
  const bins = frame.bins;
  let originalPower: f32 = 0;
  let rebuiltPower: f32 = 0;
  let last = -neighbours - 1;
  let next = 0;
  for (let bin = 0; bin < bins; bin++) {
    if (floatAt(weights, bin) > 0) {
      last = bin;
      continue;
    }
    while (next < bins && (next < bin || floatAt(weights, next) == 0)) next++;
    if (bin - last > neighbours && (next == bins || next - bin > neighbours)) continue;
    originalPower += frame.power(bin);
    rebuiltPower += rebuilt.power(bin);
  }
  return originalPower > 0 && rebuiltPower > 0 ? min<f32>(1, sqrt(originalPower / rebuiltPower)) : 0;
}
