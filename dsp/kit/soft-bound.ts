import { pointerTo } from './floats';

/** Up to here samples stay as they are. */
const free = f32x4.splat(2);
const one = f32x4.splat(1);
const signBit = f32x4.splat(-0.0);
/** What circles in a loop ends here, before numbers get so small that computing with them is slow. */
const smallest = f32x4.splat(1e-20);

/**
 * Keeps what circles in a loop bounded, however much the loop amplifies: above 6 dB samples rise more and more slowly
 * and never reach 12 dB. Works on whole fours of samples.
 */
export function boundSamples(samples: usize, count: i32): void {
  for (const end = pointerTo(samples, count); samples < end; samples += 16) {
    const values = v128.load(samples);
    const sizes = f32x4.abs(values);
    const beyond = f32x4.max(f32x4.splat(0), f32x4.sub(f32x4.div(sizes, free), one));
    const risen = f32x4.mul(free, f32x4.div(beyond, f32x4.add(beyond, one)));
    const bounded = f32x4.add(f32x4.min(sizes, free), risen);
    const heard = v128.and(bounded, f32x4.ge(sizes, smallest));
    v128.store(samples, v128.or(heard, v128.and(values, signBit)));
  }
}
