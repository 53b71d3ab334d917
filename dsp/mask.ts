import { RealFft } from './kit/fft';
import { clearFloats, floatAt, pointerTo, setFloat } from './kit/floats';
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

  clearFloats(out, length);
  const bins = fft.bins;
  for (let column = 0; column < columns; column++, mask = pointerTo(mask, bins)) {
    if (isClosed(mask, bins)) continue;
    const start = first + column * hop - size / 2;
    for (let i = 0; i < size; i++) {
      const at = start + i;
      const value = at >= 0 && at < length ? floatAt(samples, at) : 0;
      setFloat(frame, i, isFinite(value) ? value * floatAt(window, i) : 0);
    }
    fft.forward(frame, re, im);
    for (let bin = 0; bin < bins; bin++) {
      const weight = floatAt(mask, bin);
      setFloat(re, bin, floatAt(re, bin) * weight);
      setFloat(im, bin, floatAt(im, bin) * weight);
    }
    fft.inverse(re, im, frame);
    for (let i = max(0, -start), end = min(size, length - start); i < end; i++) {
      const part = floatAt(frame, i) * floatAt(window, i) * scale;
      setFloat(out, start + i, floatAt(out, start + i) + part);
    }
  }
  freeInstance(closeInstance(fft));
}

function isClosed(weights: usize, bins: i32): bool {
  for (let bin = 0; bin < bins; bin++) {
    if (floatAt(weights, bin) != 0) return false;
  }
  return true;
}
