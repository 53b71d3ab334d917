import { RealFft } from './fft';
import { clearFloats, copyFloats, floatAt, pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';
import { hannWindow, writeWindow } from './window';

/** Changes the spectra of overlapping frames. */
export interface SpectralChange {
  /**
   * Changes the spectra of one frame in place, at `frames.re(channel)` and `frames.im(channel)`. The work comes in
   * the parts that the frames were made with, so that no block of sound has to wait for all of it.
   */
  changeSpectra(frames: OverlapAdd, part: i32): void;
  /**
   * Shows the spectra of the first full frame before all others, for kernels that have to analyse the sound from the
   * first sample on. Changes to them are not heard.
   */
  expectSpectra(frames: OverlapAdd, part: i32): void;
}

/** The limit for samples. The powers of louder ones would overflow, and running averages of them never recover. */
const loudest = f32x4.splat(1e6);

/** The padding of a frame's rows, for loops that handle four bins at a time. */
const spareBins = 4;

/**
 * A short-time Fourier transform with overlap-add: a kernel changes the spectra of overlapping frames. Unchanged sound
 * is reconstructed exactly, `lag` samples later.
 *
 * The window is 1/16 shorter than the lag. In that time, the transforms are computed one by one, which spreads the
 * load over several blocks. The result doesn't depend on the length of blocks.
 *
 * The first frames begin before the sound and are partly empty. They wait until the first full one has been shown to
 * the kernel.
 */
export class OverlapAdd {
  /** The length of a frame, in samples. */
  size: i32 = 0;
  /** The number of bins, from 0 Hz to half the sample rate. */
  bins: i32 = 0;
  /** The distance between frames, in samples. */
  hop: i32 = 0;
  /** The latency, in samples. */
  lag: i32 = 0;
  /** The length of the synthesis window, in samples. */
  span: i32 = 0;
  /** The centre of the synthesis window in a frame. */
  middle: i32 = 0;
  /** The index of channel 0 in the state of kernels that process several sets of frames. */
  firstLane: i32 = 0;

  /** The transform of a frame, for kernels that need more of them. */
  fft: RealFft;

  /** The analysis and the synthesis window. */
  private window: usize;
  private heardWindow: usize;
  /** The length of the analysis window, in samples. */
  private reach: i32 = 0;
  /** The input under the analysis window, followed by new samples. */
  private inputs: usize;
  private inputStride: usize;
  /** The sum of all frames so far. Its first `hop` samples are complete. */
  private outputs: usize;
  private signals: usize;
  private reals: usize;
  private imaginaries: usize;
  private stride: usize;
  private scale: f32 = 0;

  /** Samples since the last hop, and the time of the next stage. */
  private elapsed: i32 = 0;
  private due: i32 = 0;
  private stage: i32 = 0;
  private sent: i32 = 0;
  /** Samples until the first sound comes out. */
  private silence: i32 = 0;
  /** Hops until the window is full, and frames in progress. */
  private lacking: i32 = 0;
  private frames: i32 = 0;
  /** Hops of the current frame that lie before the sound. */
  private empty: i32 = 0;

  /** `transforms` has one for each size, in any order; frames may share them. */
  constructor(
    private transforms: StaticArray<RealFft>,
    readonly channels: i32,
    /** The number of parts in which the kernel changes a frame. */
    private parts: i32 = 1,
  ) {
    let largest = 0;
    for (let i = 0; i < transforms.length; i++) largest = max(largest, transforms[i].size);
    this.fft = transforms[0];
    this.window = allocateFloats(largest);
    this.heardWindow = allocateFloats(largest);
    this.stride = pointerTo(0, largest);
    // Frames are at most a third of the window apart.
    this.inputStride = pointerTo(0, largest + largest / 2);
    this.inputs = allocateFloats(channels * (largest + largest / 2));
    this.outputs = allocateFloats(channels * largest);
    this.signals = allocateFloats(channels * largest);
    const row = largest / 2 + spareBins;
    this.reals = allocateFloats(channels * row);
    this.imaginaries = allocateFloats(channels * row);
  }

  /**
   * Restarts from silence, with `overlap` frames over each sample: 3, 4, 5, 6 or 8. With a `lag` below `size`, the
   * analysis window is longer than the synthesis window, which resolves low tones at a low latency.
   */
  restart(size: i32, overlap: i32 = 4, lag: i32 = size): void {
    for (let i = 0; i < this.transforms.length; i++) {
      if (this.transforms[i].size == size) this.fft = this.transforms[i];
    }
    const span = (lag / 16) * 15;
    const reach = size - lag + span;
    if (span != this.span || reach != this.reach) this.writeWindows(span, reach);
    this.size = size;
    this.lag = lag;
    this.bins = this.fft.bins;
    this.span = span;
    this.reach = reach;
    this.middle = reach - span / 2;
    this.hop = span / overlap;
    // The mean of a squared Hann window is 3/8.
    this.scale = <f32>(1 / (0.375 * <f64>overlap));
    this.elapsed = 0;
    this.due = this.hop;
    this.silence = lag;
    this.lacking = overlap;
    for (let channel = 0; channel < this.channels; channel++) {
      // By the first frame, this lies before the sound.
      clearFloats(pointerTo(this.input(channel), span), reach - span);
      clearFloats(this.output(channel), span);
    }
  }

  /** The product of both windows is always a squared Hann window over the synthesis span. */
  private writeWindows(span: i32, reach: i32): void {
    writeWindow(this.heardWindow, span, hannWindow);
    if (reach == span) return copyFloats(this.window, this.heardWindow, span);
    const rise = reach - span / 2;
    writeWindow(this.window, 2 * rise, hannWindow, rise);
    copyFloats(pointerTo(this.window, rise), pointerTo(this.heardWindow, span / 2), span / 2);
    for (let i = 0; i < span / 2; i++) {
      const heard = floatAt(this.heardWindow, i);
      setFloat(this.heardWindow, i, (heard * heard) / floatAt(this.window, reach - span + i));
    }
  }

  /** Whether the frame begins before the sound. */
  get isPartial(): bool {
    return this.empty > 0;
  }

  re(channel: i32): usize {
    return this.reals + <usize>channel * ((this.stride >> 1) + 4 * spareBins);
  }

  im(channel: i32): usize {
    return this.imaginaries + <usize>channel * ((this.stride >> 1) + 4 * spareBins);
  }

  /** Scales the power of a bin to 1 for a sine at full scale. */
  get powerScale(): f32 {
    return <f32>(16 / (<f64>this.reach * <f64>this.reach));
  }

  /** Processes `count` samples in place. Channel c starts at `samples + c * stride`. */
  process(samples: usize, stride: usize, count: i32, change: SpectralChange): void {
    while (count > 0) {
      while (this.elapsed == this.due) this.advance(change);
      let piece = min(count, this.due - this.elapsed);
      if (this.silence > 0) piece = min(piece, this.silence);
      for (let channel = 0; channel < this.channels; channel++) {
        const sound = samples + <usize>channel * stride;
        copyFloats(pointerTo(this.input(channel), this.reach + this.elapsed), sound, piece);
        if (this.silence > 0) clearFloats(sound, piece);
        else copyFloats(sound, pointerTo(this.output(channel), this.sent), piece);
      }
      if (this.silence > 0) this.silence -= piece;
      this.elapsed += piece;
      this.sent += piece;
      samples = pointerTo(samples, piece);
      count -= piece;
    }
  }

  /** Does the next stage of a frame: window, a transform a channel, the change part by part, the way back, the sum. */
  private advance(change: SpectralChange): void {
    if (this.elapsed == this.hop) this.turnHop();
    if (this.frames == 0) return;
    const channels = this.channels;
    const stages = 2 * channels + this.parts + 2;
    const stage = this.stage % stages;
    // Of several frames, the first is the full one that the kernel is only shown.
    const isShown = this.frames > 1 && this.stage < stages;
    if (stage == 0) {
      this.empty = isShown ? 0 : this.frames - 1 - this.stage / stages;
      this.takeFrame();
    } else if (stage <= channels) {
      const channel = stage - 1;
      this.fft.forward(this.signal(channel), this.re(channel), this.im(channel));
    } else if (stage <= channels + this.parts) {
      const part = stage - channels - 1;
      if (isShown) change.expectSpectra(this, part);
      else change.changeSpectra(this, part);
    } else if (isShown) {
      this.stage = stages - 1;
    } else if (stage < stages - 1) {
      const channel = stage - channels - this.parts - 1;
      this.fft.inverse(this.re(channel), this.im(channel), this.signal(channel));
    } else {
      this.addFrame();
    }
    this.stage++;
    const last = this.frames * stages - 1;
    this.due = this.stage > last ? this.hop : (this.stage * (this.lag - this.span)) / last;
  }

  private turnHop(): void {
    for (let channel = 0; channel < this.channels; channel++) {
      copyFloats(this.input(channel), pointerTo(this.input(channel), this.hop), this.reach);
    }
    this.elapsed = 0;
    this.due = this.hop;
    this.stage = 0;
    this.frames = 1;
    if (this.lacking == 0) return;
    this.lacking--;
    this.frames = this.lacking > 0 ? 0 : this.span / this.hop + 1;
  }

  private takeFrame(): void {
    const empty = this.empty * this.hop;
    const end = pointerTo(0, this.reach);
    for (let channel = 0; channel < this.channels; channel++) {
      const signal = this.signal(channel);
      clearFloats(signal, empty);
      copyFloats(pointerTo(signal, empty), this.input(channel), this.reach - empty);
      for (let i: usize = 0; i < end; i += 16) {
        const sound = f32x4.max(f32x4.min(v128.load(signal + i), loudest), f32x4.neg(loudest));
        v128.store(signal + i, f32x4.mul(sound, v128.load(this.window + i)));
      }
      clearFloats(signal + end, this.size - this.reach);
    }
  }

  private addFrame(): void {
    const kept = this.span - this.hop;
    const scale = f32x4.splat(this.scale);
    for (let channel = 0; channel < this.channels; channel++) {
      const output = this.output(channel);
      const signal = pointerTo(this.signal(channel), this.reach - this.span);
      copyFloats(output, pointerTo(output, this.hop), kept);
      clearFloats(pointerTo(output, kept), this.hop);
      const end = pointerTo(0, this.span);
      for (let i: usize = 0; i < end; i += 16) {
        const part = f32x4.mul(f32x4.mul(v128.load(signal + i), v128.load(this.heardWindow + i)), scale);
        v128.store(output + i, f32x4.add(v128.load(output + i), part));
      }
    }
    this.sent = 0;
  }

  private input(channel: i32): usize {
    return this.inputs + <usize>channel * this.inputStride;
  }

  private output(channel: i32): usize {
    return this.outputs + <usize>channel * this.stride;
  }

  private signal(channel: i32): usize {
    return this.signals + <usize>channel * this.stride;
  }
}

/** One transform for every power of two from `smallest` to `largest`. */
export function makeTransforms(smallest: i32, largest: i32): StaticArray<RealFft> {
  const transforms = new StaticArray<RealFft>(ctz(largest) - ctz(smallest) + 1);
  for (let i = 0; i < transforms.length; i++) transforms[i] = new RealFft(smallest << i);
  return transforms;
}
