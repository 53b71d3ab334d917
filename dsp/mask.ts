import { clearFloats, floatAt, pointerTo } from './kit/floats';
import { closeInstance, freeInstance, openInstance } from './kit/memory';
import { SpectralFrame } from './kit/spectral-frame';

/**
 * Filters a channel by a time-frequency mask. Column i contains the weights of all bins around sample `first + i *
 * hop`. Under columns of zeros, the output is exactly 0.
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
    if (isEmpty(mask, bins)) continue;
    const start = first + column * hop - size / 2;
    frame.transform(samples, length, start);
    for (let bin = 0; bin < bins; bin++) frame.scaleBin(bin, floatAt(mask, bin));
    frame.overlapAdd(out, length, start);
  }
  freeInstance(closeInstance(frame));
}

function isEmpty(weights: usize, bins: i32): bool {
  for (let bin = 0; bin < bins; bin++) {
    if (floatAt(weights, bin) != 0) return false;
  }
  return true;
}
