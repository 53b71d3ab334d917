import { floatAt, pointerTo, setFloat } from '../kit/floats';

/** The dot product of two rows: their cross-correlation at one lag. */
export function dotProduct(a: usize, b: usize, count: i32): f32 {
  const whole = count & ~3;
  let sum = dotProductOfFours(a, b, pointerTo(b, whole));
  for (let i = whole; i < count; i++) sum += floatAt(a, i) * floatAt(b, i);
  return sum;
}

/** The dot product of two rows whose length is a multiple of four. The second one ends at `end`. */
export function dotProductOfFours(a: usize, b: usize, end: usize): f32 {
  let sums = f32x4.splat(0);
  for (; b < end; a += 16, b += 16) sums = f32x4.add(sums, f32x4.mul(v128.load(a), v128.load(b)));
  const pairs = f32x4.add(sums, v128.shuffle<f32>(sums, sums, 2, 3, 0, 1));
  return f32x4.extract_lane(pairs, 0) + f32x4.extract_lane(pairs, 1);
}

/** The polarity of a channel relative to another one: -1 if it is inverted, else 1. */
export function polarityBetween(a: usize, b: usize, count: i32): f32 {
  return dotProduct(a, b, count) < 0 ? -1 : 1;
}

export function addScaled(target: usize, source: usize, gain: f32, count: i32): void {
  for (let i = 0; i < count; i++) setFloat(target, i, floatAt(target, i) + gain * floatAt(source, i));
}
