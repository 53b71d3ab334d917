import { RealFft } from './kit/fft';
import { clearFloats, copyFloats, floatAt, pointerTo, setFloat } from './kit/floats';
import { allocateFloats, closeInstance, freeInstance, openInstance, usualNeed } from './kit/memory';
import { hannWindow, writeWindow } from './kit/window';
import { Bridge } from './restoration/bridge';

/** Bins on each side of the region that tell how loud the sound is at a time. */
const neighbours = 24;

/**
 * Writes what has to be added to a channel for the region of a time-frequency mask to sound like its surroundings.
 * The arguments are those of `spec_mask_blend`.
 */
export function spec_heal(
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
  if (!openInstance(usualNeed + 40 * length)) return;
  const healer = new Healer(samples, length, mask, columns, size, hop, first);
  healer.rebuild();
  healer.write(out);
  freeInstance(closeInstance(healer));
}

class Healer {
  private fft: RealFft;
  private window: usize;
  private frame: usize;
  private re: usize;
  private im: usize;
  private rebuiltRe: usize;
  private rebuiltIm: usize;
  /** The sound with all that the region spans in time built anew. */
  private rebuilt: usize;
  /** The highest weight of the mask. */
  private highest: f32 = 0;

  constructor(
    private samples: usize,
    private length: i32,
    private mask: usize,
    private columns: i32,
    private size: i32,
    private hop: i32,
    private first: i32,
  ) {
    this.fft = new RealFft(size);
    this.window = allocateFloats(size);
    this.frame = allocateFloats(size);
    const row = this.fft.bins + 4;
    this.re = allocateFloats(row);
    this.im = allocateFloats(row);
    this.rebuiltRe = allocateFloats(row);
    this.rebuiltIm = allocateFloats(row);
    this.rebuilt = allocateFloats(length);
    writeWindow(this.window, size, hannWindow);
    for (let column = 0; column < columns; column++) this.highest = max(this.highest, this.weight(column));
  }

  /** The highest weight of a column. */
  private weight(column: i32): f32 {
    const bins = this.fft.bins;
    const weights = pointerTo(this.mask, column * bins);
    let highest: f32 = 0;
    for (let bin = 0; bin < bins; bin++) highest = max(highest, floatAt(weights, bin));
    return highest;
  }

  rebuild(): void {
    copyFloats(this.rebuilt, this.samples, this.length);
    if (this.highest == 0) return;
    const bridge = new Bridge(this.length);
    // The mask's soft edges lie outside of what was chosen.
    const chosen = 0.9 * this.highest;
    for (let column = 0; column < this.columns; column++) {
      if (this.weight(column) < chosen) continue;
      const from = column;
      while (column + 1 < this.columns && this.weight(column + 1) >= chosen) column++;
      const start = max(0, this.first + from * this.hop - this.hop / 2);
      const end = min(this.length, this.first + column * this.hop + this.hop / 2);
      bridge.build(this.rebuilt, this.length, start, end - start);
    }
  }

  write(out: usize): void {
    const bins = this.fft.bins;
    // The window is applied twice, and its square averages 3/8.
    const scale = <f32>this.hop / (0.375 * <f32>this.size);
    for (let column = 0; column < this.columns; column++) {
      if (this.weight(column) == 0) continue;
      const weights = pointerTo(this.mask, column * bins);
      const start = this.first + column * this.hop - this.size / 2;
      this.transform(this.samples, start, this.re, this.im);
      this.transform(this.rebuilt, start, this.rebuiltRe, this.rebuiltIm);
      const level = this.levelBeside(weights);
      for (let bin = 0; bin < bins; bin++) {
        const weight = min(this.highest, 2 * floatAt(weights, bin));
        setFloat(this.re, bin, weight * (level * floatAt(this.rebuiltRe, bin) - floatAt(this.re, bin)));
        setFloat(this.im, bin, weight * (level * floatAt(this.rebuiltIm, bin) - floatAt(this.im, bin)));
      }
      this.fft.inverse(this.re, this.im, this.frame);
      for (let i = max(0, -start), end = min(this.size, this.length - start); i < end; i++) {
        const part = floatAt(this.frame, i) * floatAt(this.window, i) * scale;
        setFloat(out, start + i, floatAt(out, start + i) + part);
      }
    }
  }

  private transform(samples: usize, start: i32, re: usize, im: usize): void {
    for (let i = 0; i < this.size; i++) {
      const at = start + i;
      const value = at >= 0 && at < this.length ? floatAt(samples, at) : 0;
      setFloat(this.frame, i, isFinite(value) ? value * floatAt(this.window, i) : 0);
    }
    this.fft.forward(this.frame, re, im);
  }

  /** How much louder the sound above and below the region is than where it was built anew. */
  private levelBeside(weights: usize): f32 {
    const bins = this.fft.bins;
    let real: f32 = 0;
    let rebuilt: f32 = 0;
    let lastMasked = -neighbours - 1;
    let nextMasked = 0;
    for (let bin = 0; bin < bins; bin++) {
      if (floatAt(weights, bin) > 0) {
        lastMasked = bin;
        continue;
      }
      while (nextMasked < bins && (nextMasked < bin || floatAt(weights, nextMasked) == 0)) nextMasked++;
      if (bin - lastMasked > neighbours && (nextMasked == bins || nextMasked - bin > neighbours)) continue;
      real += power(this.re, this.im, bin);
      rebuilt += power(this.rebuiltRe, this.rebuiltIm, bin);
    }
    return real > 0 && rebuilt > 0 ? min<f32>(2, sqrt(real / rebuilt)) : 1;
  }
}

function power(re: usize, im: usize, bin: i32): f32 {
  return floatAt(re, bin) * floatAt(re, bin) + floatAt(im, bin) * floatAt(im, bin);
}
