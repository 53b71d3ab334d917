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
import { Tape } from './tape';

/** Bins that loops may touch past the last one, four at a time. */
export const spareBins = 8;

/** Where frames weigh less than this together, next to nothing is known of the sound. */
const leastWeight: f32 = 0.1;

/** Samples under the window of a frame of `size`. */
export function spanOf(size: i32): i32 {
  return (size / 8) * 5;
}

/** Takes overlapping frames of a sound, and makes sound again of what became of their spectra. */
export class Frames {
  readonly bins: i32;
  /** Samples under the window. */
  readonly span: i32;
  readonly window: usize;
  /** Floats from one row of bins to the next. */
  private row: i32;
  private fft: RealFft;
  private signal: usize;
  private squares: usize;
  /** The sums of the frames so far, and of their windows' squares; what is complete lies first. */
  private sums: usize;
  private weights: usize;

  constructor(
    private input: Tape,
    private firstChannel: i32,
    private channels: i32,
    readonly size: i32,
    /** Samples that the sums reach over. The frame that is added lies in their middle. */
    private room: i32,
  ) {
    const span = spanOf(size);
    this.bins = size / 2 + 1;
    this.span = span;
    this.row = size / 2 + 1 + spareBins;
    this.fft = new RealFft(size);
    this.window = allocateFloats(span);
    writeWindow(this.window, span, hannWindow);
    this.signal = allocateFloats(size);
    this.squares = allocateFloats(span);
    this.sums = allocateFloats(channels * room);
    this.weights = allocateFloats(room);
  }

  /** Room for the spectra of all channels. */
  allocateSpectra(): usize {
    return allocateFloats(2 * this.channels * this.row);
  }

  re(spectra: usize, channel: i32): usize {
    return pointerTo(spectra, 2 * channel * this.row);
  }

  im(spectra: usize, channel: i32): usize {
    return pointerTo(spectra, (2 * channel + 1) * this.row);
  }

  /** Writes the spectra of the input around a place. */
  transform(place: i64, spectra: usize, window: usize = this.window): void {
    const half = this.span / 2;
    // A frame's middle comes first, so that a tone there has the phase of its bin.
    const before = pointerTo(this.signal, this.size - half);
    clearFloats(this.signal, this.size);
    for (let channel = 0; channel < this.channels; channel++) {
      const source = this.firstChannel + channel;
      this.input.copy(this.signal, source, place, half);
      this.input.copy(before, source, place - half, half);
      multiplyFloats(this.signal, pointerTo(window, half), half);
      multiplyFloats(before, window, half);
      this.fft.forward(this.signal, this.re(spectra, channel), this.im(spectra, channel));
    }
  }

  /** Moves on by `hop` samples, and adds the frame of these spectra. */
  add(spectra: usize, hop: i32, window: usize = this.window): void {
    const offset = (this.room - this.span) / 2;
    const half = this.span / 2;
    const before = pointerTo(this.signal, this.size - half);
    for (let channel = 0; channel < this.channels; channel++) {
      const sum = this.moved(pointerTo(this.sums, channel * this.room), hop);
      this.fft.inverse(this.re(spectra, channel), this.im(spectra, channel), this.signal);
      multiplyFloats(this.signal, pointerTo(window, half), half);
      multiplyFloats(before, window, half);
      addFloats(pointerTo(sum, offset), before, half);
      addFloats(pointerTo(sum, offset + half), this.signal, half);
    }
    copyFloats(this.squares, window, this.span);
    multiplyFloats(this.squares, window, this.span);
    addFloats(pointerTo(this.moved(this.weights, hop), offset), this.squares, this.span);
  }

  /** Adds the sound that begins `from` samples into what is complete to a row. */
  read(channel: i32, from: i32, target: usize, count: i32): void {
    const sum = pointerTo(this.sums, channel * this.room + from);
    const weights = pointerTo(this.weights, from);
    for (let i = 0; i < count; i++) {
      setFloat(target, i, floatAt(target, i) + floatAt(sum, i) / max(leastWeight, floatAt(weights, i)));
    }
  }

  private moved(row: usize, hop: i32): usize {
    const kept = this.room - hop;
    copyFloats(row, pointerTo(row, hop), kept);
    clearFloats(pointerTo(row, kept), hop);
    return row;
  }
}
