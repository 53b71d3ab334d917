import { decibelsToGains } from '../kit/decibels';
import { pointerTo } from '../kit/floats';

/** Multiplies samples in place by gains of their own, given in dB: by `share` of each, and by `more` dB. */
export function applyDecibels(samples: usize, gains: usize, count: i32, share: f32 = 1, more: f32 = 0): void {
  const shares = f32x4.splat(share);
  const offset = f32x4.splat(more);
  const end = pointerTo(samples, count);
  for (; samples + 16 <= end; samples += 16, gains += 16) {
    const decibels = f32x4.add(f32x4.mul(v128.load(gains), shares), offset);
    v128.store(samples, f32x4.mul(v128.load(samples), decibelsToGains(decibels)));
  }
  for (; samples < end; samples += 4, gains += 4) {
    const decibels = f32x4.add(f32x4.mul(v128.load32_splat(gains), shares), offset);
    store<f32>(samples, load<f32>(samples) * f32x4.extract_lane(decibelsToGains(decibels), 0));
  }
}
