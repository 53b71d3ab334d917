import { RealFft } from './fft';
import { floatAt, setFloat } from './floats';
import { allocateFloats } from './memory';
import { hannWindow, writeWindow } from './window';

/**
 * The spectrum of one frame of a channel in memory, for offline overlap-add. Unchanged frames add up to the original
 * if `hop` is at most a third of their size.
 */
export class SpectralFrame {
  readonly bins: i32;
  readonly re: usize;
  readonly im: usize;
  private fft: RealFft;
  private window: usize;
  private frame: usize;
  private scale: f32;

  constructor(
    readonly size: i32,
    hop: i32,
  ) {
    this.fft = new RealFft(size);
    this.bins = this.fft.bins;
    this.re = allocateFloats(this.bins + 3);
    this.im = allocateFloats(this.bins + 3);
    this.window = allocateFloats(size);
    this.frame = allocateFloats(size);
    writeWindow(this.window, size, hannWindow);
    // The Hann window is applied twice, and the mean of its square is 3/8.
    this.scale = <f32>hop / (0.375 * <f32>size);
  }

  /** Transforms the frame from `start` on, which may lie partly outside the `length` samples. */
  transform(samples: usize, length: i32, start: i32): void {
    for (let i = 0; i < this.size; i++) {
      const position = start + i;
      const sample = position >= 0 && position < length ? floatAt(samples, position) : 0;
      setFloat(this.frame, i, isFinite(sample) ? sample * floatAt(this.window, i) : 0);
    }
    this.fft.forward(this.frame, this.re, this.im);
  }

  /** Writes the magnitude of each bin. */
  writeMagnitudes(out: usize): void {
    for (let bin = 0; bin < this.bins; bin++) setFloat(out, bin, sqrt(this.power(bin)));
  }

  power(bin: i32): f32 {
    const re = floatAt(this.re, bin);
    const im = floatAt(this.im, bin);
    return re * re + im * im;
  }

  scaleBin(bin: i32, gain: f32): void {
    setFloat(this.re, bin, gain * floatAt(this.re, bin));
    setFloat(this.im, bin, gain * floatAt(this.im, bin));
  }

  /** Transforms the frame back and adds it to a channel. */
  overlapAdd(out: usize, length: i32, start: i32): void {
    this.fft.inverse(this.re, this.im, this.frame);
    for (let i = max(0, -start), end = min(this.size, length - start); i < end; i++) {
      const part = floatAt(this.frame, i) * floatAt(this.window, i) * this.scale;
      setFloat(out, start + i, floatAt(out, start + i) + part);
    }
  }
}
