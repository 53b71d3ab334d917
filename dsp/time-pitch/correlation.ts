import { floatAt, pointerTo, setFloat } from '../kit/floats';

/** The dot product of two rows: their cross-correlation at one lag. */
export function dotProduct(a: usize, b: usize, count: i32): f32 {
  let sums = f32x4.splat(0);
  const end = pointerTo(a, count & ~3);
  for (; a < end; a += 16, b += 16) sums = f32x4.add(sums, f32x4.mul(v128.load(a), v128.load(b)));
  const pairs = f32x4.add(sums, v128.shuffle<f32>(sums, sums, 2, 3, 0, 1));
  let sum = f32x4.extract_lane(pairs, 0) + f32x4.extract_lane(pairs, 1);
  for (let remaining = count & 3; remaining > 0; remaining--, a += 4, b += 4)
    sum += load<f32>(a) * load<f32>(b);
  return sum;
}

/** The polarity of a channel relative to another one: -1 if it is inverted, else 1. */
export function polarityBetween(a: usize, b: usize, count: i32): f32 {
  return dotProduct(a, b, count) < 0 ? -1 : 1;
}

export function addScaled(target: usize, source: usize, gain: f32, count: i32): void {
  for (let i = 0; i < count; i++) setFloat(target, i, floatAt(target, i) + gain * floatAt(source, i));
}
