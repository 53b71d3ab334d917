import { closeInstance, freeInstance, openInstance } from '../kit/memory';
import { sig_round, sig_widen } from '../signal';
import { Effect } from './effect';
import { createEffect } from './kinds';

/** Creates an instance. Returns 0 for an unknown kind, invalid settings or exhausted memory. */
export function fx_new(kind: i32, rate: f32, channels: i32): usize {
  if (!(rate >= 1 && rate <= 1e6) || channels < 1 || channels > 64 || !openInstance()) return 0;
  return closeInstance(createEffect(kind, rate, channels));
}

export function fx_data(effect: Effect, slot: i32, values: usize, count: i32): void {
  effect.setTable(slot, values, count);
}

export function fx_set(effect: Effect, index: i32, value: f32): void {
  effect.set(index, value);
}

export function fx_reset(effect: Effect): void {
  effect.reset();
}

export function fx_latency(effect: Effect): i32 {
  return effect.latency();
}

export function fx_process(effect: Effect, samples: usize, frames: i32): void {
  effect.process(samples, frames);
}

/** Sets the next effect of a chain. 0: none. */
export function fx_link(effect: Effect, next: Effect | null): void {
  effect.next = next;
}

/**
 * Processes a 64-bit signal by linked effects, in place. Its length is a multiple of 4. `samples` is a buffer for the
 * 32-bit samples that effects process.
 */
export function fx_pass(first: Effect, signal: usize, samples: usize, frames: i32): void {
  const count = frames * first.channels;
  sig_round(signal, samples, count);
  for (let effect: Effect | null = first; effect; effect = effect.next) effect.process(samples, frames);
  sig_widen(signal, samples, count);
}

export function fx_readout(effect: Effect, out: usize, _max: i32): i32 {
  return effect.readout(out);
}

export function fx_free(effect: usize): void {
  freeInstance(effect);
}
