import { decibelsToGains } from '../kit/decibels';
import { pointerTo } from '../kit/floats';
import { Ramp } from './ramp';

/** Rows with a gain for each sample. All functions but the last round their length up to a multiple of four. */

/** Scales gains in dB by `amount`, and adds `offset` dB. */
export function scaleDecibels(gains: usize, count: i32, amount: Ramp, offset: Ramp): void {
  if (amount.isConstantAt(1) && offset.isConstantAt(0)) return;
  for (let i = 0; i < count; i += 4) {
    const pointer = gains + pointerTo(0, i);
    v128.store(pointer, f32x4.add(f32x4.mul(v128.load(pointer), amount.at(i)), offset.at(i)));
  }
}

/** Whether all gains are 0 dB. */
export function areAllZero(gains: usize, count: i32): bool {
  const zero = f32x4.splat(0);
  for (const end = pointerTo(gains, count); gains < end; gains += 16) {
    if (v128.any_true(f32x4.ne(v128.load(gains), zero))) return false;
  }
  return true;
}

export function toFactors(gains: usize, count: i32): void {
  // Gains are often constant.
  let last = f32x4.splat(0);
  let factors = f32x4.splat(1);
  for (const end = pointerTo(gains, count); gains < end; gains += 16) {
    const four = v128.load(gains);
    if (!i32x4.all_true(f32x4.eq(four, last))) factors = decibelsToGains((last = four));
    v128.store(gains, factors);
  }
}

/** Scales the effect of factors by `amount`: 0 makes them 1. */
export function scaleFactors(factors: usize, count: i32, amount: Ramp): void {
  const one = f32x4.splat(1);
  for (let i = 0; i < count; i += 4) {
    const pointer = factors + pointerTo(0, i);
    const change = f32x4.sub(v128.load(pointer), one);
    v128.store(pointer, f32x4.add(one, f32x4.mul(change, amount.at(i))));
  }
}

/** Multiplies samples by their factors in place. */
export function applyFactors(samples: usize, factors: usize, count: i32): void {
  const end = pointerTo(samples, count);
  for (; samples + 16 <= end; samples += 16, factors += 16) {
    v128.store(samples, f32x4.mul(v128.load(samples), v128.load(factors)));
  }
  for (; samples < end; samples += 4, factors += 4) {
    store<f32>(samples, load<f32>(samples) * load<f32>(factors));
  }
}
