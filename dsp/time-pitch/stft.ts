import { RealFft } from '../kit/fft';
import {
  addFloats,
  clearFloats,
  copyFloats,
  floatAt,
  multiplyFloats,
  pointerTo,
  setFloat,
} from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { hannWindow, writeWindow } from '../kit/window';
import { StreamBuffer } from './stream-buffer';

/** The padding of a row of bins, for loops that handle four at a time. */
export const paddingBins = 8;

/** The lower limit for the window sum that the output is divided by. */
const minWeight: f32 = 0.1;

/** The length of the window in a frame of `size` samples. The rest is zero-padding. */
export function windowLengthFor(size: i32): i32 {
  return (size / 8) * 5;
}

/**
 * A short-time Fourier transform of a stream at any positions, and its inverse by overlap-add. The output is normalized
 * by the sum of the squared windows, which may be truncated.
 */
export class Stft {
  readonly bins: i32;
  readonly windowLength: i32;
  readonly window: usize;
  /** Floats from one row of bins to the next. */
  private row: i32;
  private fft: RealFft;
  private signal: usize;
  private squaredWindow: usize;
  /** The overlap-add of the frames and of their squared windows. Complete samples come first. */
  private sums: usize;
  private weights: usize;

  constructor(
    private input: StreamBuffer,
    private firstChannel: i32,
    private channels: i32,
    readonly size: i32,
    /** The length of the sums. New frames are added in their middle. */
    private sumLength: i32,
  ) {
    const windowLength = windowLengthFor(size);
    this.bins = size / 2 + 1;
    this.windowLength = windowLength;
    this.row = size / 2 + 1 + paddingBins;
    this.fft = new RealFft(size);
    this.window = allocateFloats(windowLength);
    writeWindow(this.window, windowLength, hannWindow);
    this.signal = allocateFloats(size);
    this.squaredWindow = allocateFloats(windowLength);
    this.sums = allocateFloats(channels * sumLength);
    this.weights = allocateFloats(sumLength);
  }

  /** Allocates the spectra of all channels. */
  allocateSpectra(): usize {
    return allocateFloats(2 * this.channels * this.row);
  }

  re(spectra: usize, channel: i32): usize {
    return pointerTo(spectra, 2 * channel * this.row);
  }

  im(spectra: usize, channel: i32): usize {
    return pointerTo(spectra, (2 * channel + 1) * this.row);
  }

  /** Writes the spectra of the input around a position. */
  transform(position: i64, spectra: usize, window: usize = this.window): void {
    const half = this.windowLength / 2;
    // The centre of the frame comes first, so that phases refer to it.
    const before = pointerTo(this.signal, this.size - half);
    clearFloats(this.signal, this.size);
    for (let channel = 0; channel < this.channels; channel++) {
      const source = this.firstChannel + channel;
      this.input.copy(this.signal, source, position, half);
      this.input.copy(before, source, position - half, half);
      multiplyFloats(this.signal, pointerTo(window, half), half);
      multiplyFloats(before, window, half);
      this.fft.forward(this.signal, this.re(spectra, channel), this.im(spectra, channel));
    }
  }

  /** Advances the output by `hop` samples and adds the frame of these spectra. */
  overlapAdd(spectra: usize, hop: i32, window: usize = this.window): void {
    const offset = (this.sumLength - this.windowLength) / 2;
    const half = this.windowLength / 2;
    const before = pointerTo(this.signal, this.size - half);
    for (let channel = 0; channel < this.channels; channel++) {
      const sum = this.shiftRow(pointerTo(this.sums, channel * this.sumLength), hop);
      this.fft.inverse(this.re(spectra, channel), this.im(spectra, channel), this.signal);
      multiplyFloats(this.signal, pointerTo(window, half), half);
      multiplyFloats(before, window, half);
      addFloats(pointerTo(sum, offset), before, half);
      addFloats(pointerTo(sum, offset + half), this.signal, half);
    }
    copyFloats(this.squaredWindow, window, this.windowLength);
    multiplyFloats(this.squaredWindow, window, this.windowLength);
    addFloats(pointerTo(this.shiftRow(this.weights, hop), offset), this.squaredWindow, this.windowLength);
  }

  /** Adds output to a row, beginning `from` samples after the first complete one. */
  read(channel: i32, from: i32, target: usize, count: i32): void {
    const sum = pointerTo(this.sums, channel * this.sumLength + from);
    const weights = pointerTo(this.weights, from);
    for (let i = 0; i < count; i++) {
      setFloat(target, i, floatAt(target, i) + floatAt(sum, i) / max(minWeight, floatAt(weights, i)));
    }
  }

  private shiftRow(row: usize, hop: i32): usize {
    const kept = this.sumLength - hop;
    copyFloats(row, pointerTo(row, hop), kept);
    clearFloats(pointerTo(row, kept), hop);
    return row;
  }
}
