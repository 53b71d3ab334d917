import { RealFft } from './fft';
import { floatAt, setFloat } from './floats';
import { allocateFloats } from './memory';
import { hannWindow, writeWindow } from './window';

/**
 * One frame of a whole channel in memory: its spectrum at `re` and `im`, and the way back into the channel. Frames that
 * lie `hop` samples apart, a third of their size or less, add up to the sound that they were taken from.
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
    // The window is applied twice, and its square averages 3/8.
    this.scale = <f32>hop / (0.375 * <f32>size);
  }

  /** Takes the frame from `start` on, which may reach beyond the `length` samples. */
  take(samples: usize, length: i32, start: i32): void {
    for (let i = 0; i < this.size; i++) {
      const place = start + i;
      const sample = place >= 0 && place < length ? floatAt(samples, place) : 0;
      setFloat(this.frame, i, isFinite(sample) ? sample * floatAt(this.window, i) : 0);
    }
    this.fft.forward(this.frame, this.re, this.im);
  }

  /** Writes how large each bin is. */
  writeSizes(out: usize): void {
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

  /** Adds the frame to a channel, where it was taken or elsewhere. */
  add(out: usize, length: i32, start: i32): void {
    this.fft.inverse(this.re, this.im, this.frame);
    for (let i = max(0, -start), end = min(this.size, length - start); i < end; i++) {
      const part = floatAt(this.frame, i) * floatAt(this.window, i) * this.scale;
      setFloat(out, start + i, floatAt(out, start + i) + part);
    }
  }
}
