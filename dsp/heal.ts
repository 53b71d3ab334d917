import { clearFloats, copyFloats, floatAt, peakOf, pointerTo, setFloat } from './kit/floats';
import { Hiss } from './kit/hiss';
import { allocateFloats, closeInstance, freeInstance, openInstance } from './kit/memory';
import { SpectralFrame } from './kit/spectral-frame';
import { healGap } from './restoration/gap-healer';

/** Bins on each side of the region that tell how loud the sound is at a time. */
const neighbours = 24;

/**
 * Writes what has to be added to a channel for the region of a time-frequency mask to sound like its surroundings.
 * The arguments are those of `spec_mask_blend`.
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
  const highest = peakOf(weights, columns);

  const rebuilt = allocateFloats(length);
  copyFloats(rebuilt, samples, length);
  const instance = closeInstance(frame);
  const isHealed = rebuild(rebuilt, length, weights, 0.9 * highest, columns, hop, first);
  for (let column = 0; column < columns; column++, mask = pointerTo(mask, bins)) {
    if (floatAt(weights, column) == 0) continue;
    const start = first + column * hop - size / 2;
    frame.take(samples, length, start);
    rebuiltFrame.take(rebuilt, length, start);
    let level = levelBeside(mask, frame, rebuiltFrame);
    if (level == 0) {
      if (!isHealed) continue;
      level = 1;
    }
    for (let bin = 0; bin < bins; bin++) {
      // Soft edges would let through too much of a click, whose energy lies in all frames around it.
      const weight = min(highest, 2 * floatAt(mask, bin));
      setFloat(frame.re, bin, weight * (level * floatAt(rebuiltFrame.re, bin) - floatAt(frame.re, bin)));
      setFloat(frame.im, bin, weight * (level * floatAt(rebuiltFrame.im, bin) - floatAt(frame.im, bin)));
    }
    frame.add(out, length, start);
  }
  freeInstance(instance);
}

/**
 * Builds anew all that lies under columns with a weight of at least `chosen`: less is the mask's soft edge. Answers false
 * where there is nothing before or behind it to build from, but noise that takes its level from what lies beside it.
 */
function rebuild(
  samples: usize,
  length: i32,
  weights: usize,
  chosen: f32,
  columns: i32,
  hop: i32,
  first: i32,
): bool {
  const hiss = new Hiss();
  let isHealed = true;
  for (let column = 0; column < columns; column++) {
    if (floatAt(weights, column) < chosen || chosen == 0) continue;
    const start = max(0, first + column * hop - hop / 2);
    while (column + 1 < columns && floatAt(weights, column + 1) >= chosen) column++;
    const end = min(length, first + column * hop + hop / 2);
    if (end <= start || healGap(samples, length, start, end - start)) continue;
    for (let i = start; i < end; i++) setFloat(samples, i, <f32>hiss.next());
    isHealed = false;
  }
  return isHealed;
}

/** How much louder the sound above and below the region is than where it was built anew; 0 where there is none. */
function levelBeside(weights: usize, frame: SpectralFrame, rebuilt: SpectralFrame): f32 {
  const bins = frame.bins;
  let real: f32 = 0;
  let built: f32 = 0;
  let last = -neighbours - 1;
  let next = 0;
  for (let bin = 0; bin < bins; bin++) {
    if (floatAt(weights, bin) > 0) {
      last = bin;
      continue;
    }
    while (next < bins && (next < bin || floatAt(weights, next) == 0)) next++;
    if (bin - last > neighbours && (next == bins || next - bin > neighbours)) continue;
    real += frame.power(bin);
    built += rebuilt.power(bin);
  }
  return real > 0 && built > 0 ? min<f32>(1, sqrt(real / built)) : 0;
}
