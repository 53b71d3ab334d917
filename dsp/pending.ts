/**
 * Exports whose kernels come with their effects. Until then each answers that it found, changed or made
 * nothing, so that what calls it runs to its end.
 */

import { clearFloats } from './kit/floats';

export function rs_sound_learn(
  _samples: usize,
  _length: i32,
  size: i32,
  vectors: i32,
  _iterations: i32,
  out: usize,
): void {
  clearFloats(out, vectors * (size / 2 + 1));
}

export function rs_sound_remove(
  _samples: usize,
  _channels: i32,
  _frames: i32,
  _size: i32,
  _bases: usize,
  _vectors: i32,
  _freeVectors: i32,
  _iterations: i32,
  _strength: f32,
  _reduction: f32,
  _sensitivity: f32,
  _speech: i32,
  _rate: f64,
  _suppression: f32,
): void {}
