import { clearFloats, floatAt, pointerTo } from './kit/floats';
import { closeInstance, freeInstance, openInstance } from './kit/memory';
import { SpectralFrame } from './kit/spectral-frame';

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
  clearFloats(out, length);
  openInstance();
  const frame = new SpectralFrame(size, hop);
  const bins = frame.bins;
  for (let column = 0; column < columns; column++, mask = pointerTo(mask, bins)) {
    if (isClosed(mask, bins)) continue;
    const start = first + column * hop - size / 2;
    frame.take(samples, length, start);
    for (let bin = 0; bin < bins; bin++) frame.scaleBin(bin, floatAt(mask, bin));
    frame.add(out, length, start);
  }
  freeInstance(closeInstance(frame));
}

function isClosed(weights: usize, bins: i32): bool {
  for (let bin = 0; bin < bins; bin++) {
    if (floatAt(weights, bin) != 0) return false;
  }
  return true;
}
