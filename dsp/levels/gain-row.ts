import { decibelsToGains } from '../kit/decibels';
import { pointerTo } from '../kit/floats';
import { Ramp } from './ramp';

/** Multiplies samples in place by gains of their own, given in dB: by `share` of each, and by `more` dB. */
export function applyDecibels(samples: usize, gains: usize, count: i32, share: Ramp, more: Ramp): void {
  for (let i = 0; i < count; i += 4) {
    const place = pointerTo(0, i);
    const decibels = f32x4.add(f32x4.mul(v128.load(gains + place), share.at(i)), more.at(i));
    multiply(samples + place, decibelsToGains(decibels), count - i);
  }
}

/** Multiplies samples in place by factors of their own: by `share` of what each takes away. */
export function applyFactors(samples: usize, factors: usize, count: i32, share: Ramp): void {
  const one = f32x4.splat(1);
  for (let i = 0; i < count; i += 4) {
    const place = pointerTo(0, i);
    const taken = f32x4.mul(f32x4.sub(one, v128.load(factors + place)), share.at(i));
    multiply(samples + place, f32x4.sub(one, taken), count - i);
  }
}

/** Turns gains in dB into factors, in place. */
export function toFactors(gains: usize, count: i32): void {
  for (const end = pointerTo(gains, count); gains < end; gains += 16) {
    v128.store(gains, decibelsToGains(v128.load(gains)));
  }
}

/** Multiplies four samples, or as many as there are left. */
function multiply(samples: usize, factors: v128, left: i32): void {
  if (left >= 4) {
    v128.store(samples, f32x4.mul(v128.load(samples), factors));
    return;
  }
  store<f32>(samples, load<f32>(samples) * f32x4.extract_lane(factors, 0));
  if (left > 1) store<f32>(samples, load<f32>(samples, 4) * f32x4.extract_lane(factors, 1), 4);
  if (left > 2) store<f32>(samples, load<f32>(samples, 8) * f32x4.extract_lane(factors, 2), 8);
}
