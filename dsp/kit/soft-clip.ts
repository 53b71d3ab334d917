import { pointerTo } from './floats';

/** Samples up to this level are unchanged. */
const threshold = f32x4.splat(2);
const one = f32x4.splat(1);
const signBit = f32x4.splat(-0.0);
/** Smaller samples become 0, or a feedback loop would decay to denormals, which are slow to compute with. */
const smallest = f32x4.splat(1e-20);

/**
 * A soft clipper that keeps any feedback loop stable: it starts at 6 dB, and its output stays below 12 dB. Handles four
 * samples at a time.
 */
export function softClip(samples: usize, count: i32): void {
  for (const end = pointerTo(samples, count); samples < end; samples += 16) {
    const values = v128.load(samples);
    const sizes = f32x4.abs(values);
    const excess = f32x4.max(f32x4.splat(0), f32x4.sub(f32x4.div(sizes, threshold), one));
    const compressed = f32x4.mul(threshold, f32x4.div(excess, f32x4.add(excess, one)));
    const clipped = f32x4.add(f32x4.min(sizes, threshold), compressed);
    const audible = v128.and(clipped, f32x4.ge(sizes, smallest));
    v128.store(samples, v128.or(audible, v128.and(values, signBit)));
  }
}
