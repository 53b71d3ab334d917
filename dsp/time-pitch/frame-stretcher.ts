import { RealFft } from '../kit/fft';
import { clearFloats, copyFloats, multiplyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { hannWindow, writeWindow } from '../kit/window';
import { Stretcher } from './stretcher';
import { Tape } from './tape';

/** Bins that loops may touch past the last one, four at a time. */
export const spareBins = 8;

/** Makes sound of the spectra of overlapping frames. */
export abstract class FrameStretcher extends Stretcher {
  protected bins: i32;
  /** Samples under the window, five eighths of a frame. */
  protected span: i32;
  protected hop: i32;
  /** When the next frame's middle is heard. */
  protected time: i64;
  /** Floats from one row of bins to the next. */
  protected row: i32;

  private fft: RealFft;
  private window: usize;
  private signal: usize;
  private spectrum: usize;
  /** The sum of frames so far; what is complete lies first. */
  private sums: usize;

  constructor(
    input: Tape,
    firstChannel: i32,
    channels: i32,
    size: i32,
    /** Frames over each sample, 4, 5 or 8. */
    private overlap: i32,
  ) {
    super(input, firstChannel, channels);
    this.fft = new RealFft(size);
    this.bins = size / 2 + 1;
    this.row = size / 2 + 1 + spareBins;
    this.span = (size / 8) * 5;
    this.hop = this.span / overlap;
    this.window = allocateFloats(this.span);
    writeWindow(this.window, this.span, hannWindow);
    this.signal = allocateFloats(size);
    this.spectrum = allocateFloats(2 * this.row);
    this.sums = allocateFloats(channels * this.span);
    // The first frame that reaches beyond the start of the line.
    this.time = this.hop - this.span / 2;
  }

  /** When the middle of the last frame is heard that the next hop is made of. */
  protected get latest(): f64 {
    return <f64>max<i64>(this.time, this.span / 2);
  }

  /** Gets the spectra of the next frame ready. */
  protected abstract compose(): void;

  /** Writes the spectrum of one channel of that frame. */
  protected abstract write(channel: i32, re: usize, im: usize): void;

  advance(): void {
    do {
      this.compose();
      for (let channel = 0; channel < this.channels; channel++) this.add(channel);
      this.time += this.hop;
    } while (this.time <= this.span / 2);
    const end = this.line.end;
    this.line.extend(this.hop);
    for (let channel = 0; channel < this.channels; channel++) {
      copyFloats(this.line.at(channel, end), this.sum(channel), this.hop);
    }
  }

  /** Room for the spectra of all channels. */
  protected allocateSpectra(): usize {
    return allocateFloats(2 * this.channels * this.row);
  }

  protected re(spectra: usize, channel: i32): usize {
    return pointerTo(spectra, 2 * channel * this.row);
  }

  protected im(spectra: usize, channel: i32): usize {
    return pointerTo(spectra, (2 * channel + 1) * this.row);
  }

  /** Writes the spectra of the input around a place. */
  protected transform(place: i64, spectra: usize): void {
    const half = this.span / 2;
    // A frame's middle comes first, so that a tone there has the phase of its bin.
    const before = pointerTo(this.signal, this.fft.size - half);
    clearFloats(this.signal, this.fft.size);
    for (let channel = 0; channel < this.channels; channel++) {
      const source = this.firstChannel + channel;
      this.input.copy(this.signal, source, place, half);
      this.input.copy(before, source, place - half, half);
      multiplyFloats(this.signal, pointerTo(this.window, half), half);
      multiplyFloats(before, this.window, half);
      this.fft.forward(this.signal, this.re(spectra, channel), this.im(spectra, channel));
    }
  }

  /** Adds a channel's part of the frame to the sums. */
  private add(channel: i32): void {
    const im = pointerTo(this.spectrum, this.row);
    this.write(channel, this.spectrum, im);
    this.fft.inverse(this.spectrum, im, this.signal);
    const sum = this.sum(channel);
    const kept = this.span - this.hop;
    copyFloats(sum, pointerTo(sum, this.hop), kept);
    clearFloats(pointerTo(sum, kept), this.hop);
    // The window is applied twice, and its square averages 3/8.
    const scale = f32x4.splat(1 / (0.375 * <f32>this.overlap));
    const half = pointerTo(0, this.span / 2);
    const first = pointerTo(this.signal, this.fft.size) - half;
    for (let i: usize = 0; i < 2 * half; i += 16) {
      const sample = v128.load(i < half ? first + i : this.signal + i - half);
      const part = f32x4.mul(f32x4.mul(sample, v128.load(this.window + i)), scale);
      v128.store(sum + i, f32x4.add(v128.load(sum + i), part));
    }
  }

  private sum(channel: i32): usize {
    return pointerTo(this.sums, channel * this.span);
  }
}
