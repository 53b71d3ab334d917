import { pointerTo } from './kit/floats';

/** Vectorized loops for mixing 64-bit samples. Lengths are multiples of 4. */

/** Converts 64-bit samples to 32 bits. */
export function sig_round(signal: usize, samples: usize, frames: i32): void {
  for (const end = pointerTo(samples, frames); samples < end; samples += 16, signal += 32) {
    const first = f32x4.demote_f64x2_zero(v128.load(signal));
    const second = f32x4.demote_f64x2_zero(v128.load(signal, 16));
    v128.store(samples, v128.shuffle<f32>(first, second, 0, 1, 4, 5));
  }
}

/** Converts 32-bit samples to 64 bits. */
export function sig_widen(signal: usize, samples: usize, frames: i32): void {
  for (const end = pointerTo(samples, frames); samples < end; samples += 16, signal += 32) {
    v128.store(signal, f64x2.promote_low_f32x4(v128.load64_zero(samples)));
    v128.store(signal, f64x2.promote_low_f32x4(v128.load64_zero(samples, 8)), 16);
  }
}

/** Returns the highest absolute sample after a gain ramp: the sample at `i` is multiplied by `gain + step * i`. */
export function sig_peak(signal: usize, frames: i32, gain: f64, step: f64): f64 {
  const gains = f64x2.splat(gain);
  const steps = f64x2.splat(step);
  const two = f64x2.splat(2);
  let indices = f64x2(0, 1);
  let even = f64x2.splat(0);
  let odd = even;
  for (const end = signal + 8 * <usize>frames; signal < end; signal += 32) {
    const first = f64x2.mul(v128.load(signal), f64x2.add(gains, f64x2.mul(steps, indices)));
    indices = f64x2.add(indices, two);
    const second = f64x2.mul(v128.load(signal, 16), f64x2.add(gains, f64x2.mul(steps, indices)));
    indices = f64x2.add(indices, two);
    even = f64x2.pmax(even, f64x2.abs(first));
    odd = f64x2.pmax(odd, f64x2.abs(second));
  }
  const both = f64x2.pmax(even, odd);
  return max(f64x2.extract_lane(both, 0), f64x2.extract_lane(both, 1));
}

/** Adds a channel to another one with a gain ramp: the sample at `i` is multiplied by `gain + step * i`. */
export function sig_add(to: usize, from: usize, frames: i32, gain: f64, step: f64): void {
  const gains = f64x2.splat(gain);
  const steps = f64x2.splat(step);
  const two = f64x2.splat(2);
  let indices = f64x2(0, 1);
  for (const end = to + 8 * <usize>frames; to < end; to += 32, from += 32) {
    const first = f64x2.mul(v128.load(from), f64x2.add(gains, f64x2.mul(steps, indices)));
    indices = f64x2.add(indices, two);
    const second = f64x2.mul(v128.load(from, 16), f64x2.add(gains, f64x2.mul(steps, indices)));
    indices = f64x2.add(indices, two);
    v128.store(to, f64x2.add(v128.load(to), first));
    v128.store(to, f64x2.add(v128.load(to, 16), second), 16);
  }
}
