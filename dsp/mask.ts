import { RealFft } from './kit/fft';
import { allocateFloats, closeInstance, freeInstance, openInstance } from './kit/memory';
import { hannWindow, writeWindow } from './kit/window';

/**
 * Writes what a time-frequency mask lets through of a channel. Column i of the mask holds the weights of all
 * bins around sample `first + i * hop`; where it is 0 all over, so is the output.
 */
export function spec_mask_blend(
  samples: usize,
  length: i32,
  out: usize,
  mask: usize,
  columns: i32,
  size: i32,
  hop: i32,
  first: i32,
): void {
  openInstance();
  const fft = new RealFft(size);
  const window = allocateFloats(size);
  const frame = allocateFloats(size);
  const re = allocateFloats(size);
  const im = allocateFloats(size);
  writeWindow(window, size, hannWindow);
  // The window is applied twice, and its square averages 3/8.
  const scale = <f32>hop / (0.375 * <f32>size);

  memory.fill(out, 0, (<usize>length) << 2);
  const bins = fft.bins;
  for (let column = 0; column < columns; column++, mask += (<usize>bins) << 2) {
    if (isClosed(mask, bins)) continue;
    const start = first + column * hop - (size >> 1);
    for (let i = 0; i < size; i++) {
      const at = start + i;
      const value = at >= 0 && at < length ? load<f32>(samples + ((<usize>at) << 2)) : 0;
      const offset = (<usize>i) << 2;
      store<f32>(frame + offset, isFinite(value) ? value * load<f32>(window + offset) : 0);
    }
    fft.forward(frame, re, im);
    for (let bin = 0; bin < bins; bin++) {
      const offset = (<usize>bin) << 2;
      const weight = load<f32>(mask + offset);
      store<f32>(re + offset, load<f32>(re + offset) * weight);
      store<f32>(im + offset, load<f32>(im + offset) * weight);
    }
    fft.inverse(re, im, frame);
    for (let i = max(0, -start), end = min(size, length - start); i < end; i++) {
      const offset = (<usize>i) << 2;
      const target = out + ((<usize>(start + i)) << 2);
      store<f32>(target, load<f32>(target) + load<f32>(frame + offset) * load<f32>(window + offset) * scale);
    }
  }
  freeInstance(closeInstance(fft));
}

function isClosed(weights: usize, bins: i32): bool {
  for (let bin = 0; bin < bins; bin++) {
    if (load<f32>(weights + ((<usize>bin) << 2)) != 0) return false;
  }
  return true;
}
