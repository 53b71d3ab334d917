import { RealFft } from './fft';
import { clearFloats, copyFloats, floatAt, peakOf, pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';
import { hannWindow, writeWindow } from './window';

/** Processes the spectra of overlapping frames. */
export interface SpectralProcessor {
  /**
   * Changes the spectra of one frame in place, at `frames.re(channel)` and `frames.im(channel)`. Called for one part
   * after the other, which spreads the load over several blocks.
   */
  processSpectra(frames: OverlapAdd, part: i32): void;
  /**
   * Gets the spectra of the first full frame before all others, for kernels that have to analyse the sound from the
   * first sample on. Changes to them have no effect.
   */
  previewSpectra(frames: OverlapAdd, part: i32): void;
}

/** The limit for samples. The powers of louder ones would overflow, and running averages of them never recover. */
const maxSample = f32x4.splat(1e6);

/** The length of digital silence that is no part of a sound, in samples. Shorter: quiet 16-bit recordings have it, too. */
const minSilence = 64;

/** The padding of a frame's rows, for loops that handle four bins at a time. */
const paddingBins = 4;

/**
 * A short-time Fourier transform with overlap-add: a kernel changes the spectra of overlapping frames. Unchanged sound
 * is reconstructed exactly, with a delay of `latency` samples.
 *
 * The synthesis window is 1/16 shorter than the latency. In that time, the transforms are computed one by one, which
 * spreads the load over several blocks. The result doesn't depend on the length of blocks.
 *
 * The first frames begin before the sound and are partly empty. They are processed after the preview of the first full
 * one.
 */
export class OverlapAdd {
  /** The length of a frame, in samples. */
  size: i32 = 0;
  /** The number of bins, from 0 Hz to half the sample rate. */
  bins: i32 = 0;
  /** The distance between frames, in samples. */
  hop: i32 = 0;
  /** The latency, in samples. */
  latency: i32 = 0;
  /** The length of the synthesis window, in samples. */
  synthesisLength: i32 = 0;
  /** The centre of the synthesis window in a frame. */
  center: i32 = 0;
  /** The index of channel 0 in the state of kernels that process several sets of frames. */
  firstState: i32 = 0;

  /** The transform of a frame, for kernels that need more of them. */
  fft: RealFft;

  /** The analysis and the synthesis window. */
  private analysisWindow: usize;
  private synthesisWindow: usize;
  /** The length of the analysis window, in samples. */
  private analysisLength: i32 = 0;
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
  /** Samples until the first output. */
  private silentSamples: i32 = 0;
  /** Hops until the window is full, and frames in progress. */
  private missingHops: i32 = 0;
  private pendingFrames: i32 = 0;
  /** Hops of the current frame that lie before the sound. */
  private emptyHops: i32 = 0;

  /** `transforms` contains one for each size, in any order. Several instances can share them. */
  constructor(
    private transforms: StaticArray<RealFft>,
    readonly channels: i32,
    /** The number of parts in which the kernel changes a frame. */
    private parts: i32 = 1,
  ) {
    let maxSize = 0;
    for (let i = 0; i < transforms.length; i++) maxSize = max(maxSize, transforms[i].size);
    this.fft = transforms[0];
    this.analysisWindow = allocateFloats(maxSize);
    this.synthesisWindow = allocateFloats(maxSize);
    this.stride = pointerTo(0, maxSize);
    // Frames are at most a third of the window apart.
    this.inputStride = pointerTo(0, maxSize + maxSize / 2);
    this.inputs = allocateFloats(channels * (maxSize + maxSize / 2));
    this.outputs = allocateFloats(channels * maxSize);
    this.signals = allocateFloats(channels * maxSize);
    const row = maxSize / 2 + paddingBins;
    this.reals = allocateFloats(channels * row);
    this.imaginaries = allocateFloats(channels * row);
  }

  /**
   * Restarts from silence. `overlap` is the number of frames that overlap at each sample: 3, 4, 5, 6 or 8. With a
   * `latency` below `size`, the analysis window is longer than the synthesis window, which resolves low tones at a low
   * latency.
   */
  restart(size: i32, overlap: i32 = 4, latency: i32 = size): void {
    for (let i = 0; i < this.transforms.length; i++) {
      if (this.transforms[i].size == size) this.fft = this.transforms[i];
    }
    const synthesisLength = (latency / 16) * 15;
    const analysisLength = size - latency + synthesisLength;
    if (synthesisLength != this.synthesisLength || analysisLength != this.analysisLength)
      this.writeWindows(synthesisLength, analysisLength);
    this.size = size;
    this.latency = latency;
    this.bins = this.fft.bins;
    this.synthesisLength = synthesisLength;
    this.analysisLength = analysisLength;
    this.center = analysisLength - synthesisLength / 2;
    this.hop = synthesisLength / overlap;
    // The mean of a squared Hann window is 3/8.
    this.scale = <f32>(1 / (0.375 * <f64>overlap));
    this.elapsed = 0;
    this.due = this.hop;
    this.silentSamples = latency;
    this.missingHops = overlap;
    for (let channel = 0; channel < this.channels; channel++) {
      // When the first frame is complete, these are the samples before the sound.
      clearFloats(pointerTo(this.input(channel), synthesisLength), analysisLength - synthesisLength);
      clearFloats(this.output(channel), synthesisLength);
    }
  }

  /** The product of both windows is always a squared Hann window as long as the synthesis window. */
  private writeWindows(synthesisLength: i32, analysisLength: i32): void {
    writeWindow(this.synthesisWindow, synthesisLength, hannWindow);
    if (analysisLength == synthesisLength)
      return copyFloats(this.analysisWindow, this.synthesisWindow, synthesisLength);
    const rise = analysisLength - synthesisLength / 2;
    writeWindow(this.analysisWindow, 2 * rise, hannWindow, rise);
    copyFloats(
      pointerTo(this.analysisWindow, rise),
      pointerTo(this.synthesisWindow, synthesisLength / 2),
      synthesisLength / 2,
    );
    for (let i = 0; i < synthesisLength / 2; i++) {
      const synthesis = floatAt(this.synthesisWindow, i);
      setFloat(
        this.synthesisWindow,
        i,
        (synthesis * synthesis) / floatAt(this.analysisWindow, analysisLength - synthesisLength + i),
      );
    }
  }

  /** Whether the sound of a channel starts or ends within the frame: next to digital silence, as at a cut. */
  isPartial(channel: i32): bool {
    const input = this.input(channel);
    const end = pointerTo(input, this.analysisLength - minSilence);
    return this.emptyHops > 0 || peakOf(input, minSilence) == 0 || peakOf(end, minSilence) == 0;
  }

  re(channel: i32): usize {
    return this.reals + <usize>channel * ((this.stride >> 1) + 4 * paddingBins);
  }

  im(channel: i32): usize {
    return this.imaginaries + <usize>channel * ((this.stride >> 1) + 4 * paddingBins);
  }

  /** Scales the power of a bin to 1 for a sine at full scale. */
  get powerScale(): f32 {
    return <f32>(16 / (<f64>this.analysisLength * <f64>this.analysisLength));
  }

  /** Processes `count` samples in place. Channel c starts at `samples + c * stride`. */
  process(samples: usize, stride: usize, count: i32, processor: SpectralProcessor): void {
    while (count > 0) {
      while (this.elapsed == this.due) this.advance(processor);
      let part = min(count, this.due - this.elapsed);
      if (this.silentSamples > 0) part = min(part, this.silentSamples);
      for (let channel = 0; channel < this.channels; channel++) {
        const sound = samples + <usize>channel * stride;
        copyFloats(pointerTo(this.input(channel), this.analysisLength + this.elapsed), sound, part);
        if (this.silentSamples > 0) clearFloats(sound, part);
        else copyFloats(sound, pointerTo(this.output(channel), this.sent), part);
      }
      if (this.silentSamples > 0) this.silentSamples -= part;
      this.elapsed += part;
      this.sent += part;
      samples = pointerTo(samples, part);
      count -= part;
    }
  }

  /**
   * Performs the next stage of a frame: windowing, an FFT per channel, the parts of the kernel's change, an inverse FFT
   * per channel, and overlap-add.
   */
  private advance(change: SpectralProcessor): void {
    if (this.elapsed == this.hop) this.startHop();
    if (this.pendingFrames == 0) return;
    const channels = this.channels;
    const stages = 2 * channels + this.parts + 2;
    const stage = this.stage % stages;
    // Of several frames, the first is the full one for the preview.
    const isPreview = this.pendingFrames > 1 && this.stage < stages;
    if (stage == 0) {
      this.emptyHops = isPreview ? 0 : this.pendingFrames - 1 - this.stage / stages;
      this.windowFrame();
    } else if (stage <= channels) {
      const channel = stage - 1;
      this.fft.forward(this.signal(channel), this.re(channel), this.im(channel));
    } else if (stage <= channels + this.parts) {
      const part = stage - channels - 1;
      if (isPreview) change.previewSpectra(this, part);
      else change.processSpectra(this, part);
    } else if (isPreview) {
      this.stage = stages - 1;
    } else if (stage < stages - 1) {
      const channel = stage - channels - this.parts - 1;
      this.fft.inverse(this.re(channel), this.im(channel), this.signal(channel));
    } else {
      this.addFrame();
    }
    this.stage++;
    const last = this.pendingFrames * stages - 1;
    this.due = this.stage > last ? this.hop : (this.stage * (this.latency - this.synthesisLength)) / last;
  }

  private startHop(): void {
    for (let channel = 0; channel < this.channels; channel++) {
      copyFloats(this.input(channel), pointerTo(this.input(channel), this.hop), this.analysisLength);
    }
    this.elapsed = 0;
    this.due = this.hop;
    this.stage = 0;
    this.pendingFrames = 1;
    if (this.missingHops == 0) return;
    this.missingHops--;
    this.pendingFrames = this.missingHops > 0 ? 0 : this.synthesisLength / this.hop + 1;
  }

  private windowFrame(): void {
    const empty = this.emptyHops * this.hop;
    const end = pointerTo(0, this.analysisLength);
    for (let channel = 0; channel < this.channels; channel++) {
      const signal = this.signal(channel);
      clearFloats(signal, empty);
      copyFloats(pointerTo(signal, empty), this.input(channel), this.analysisLength - empty);
      for (let i: usize = 0; i < end; i += 16) {
        const sound = f32x4.max(f32x4.min(v128.load(signal + i), maxSample), f32x4.neg(maxSample));
        v128.store(signal + i, f32x4.mul(sound, v128.load(this.analysisWindow + i)));
      }
      clearFloats(signal + end, this.size - this.analysisLength);
    }
  }

  private addFrame(): void {
    const kept = this.synthesisLength - this.hop;
    const scale = f32x4.splat(this.scale);
    for (let channel = 0; channel < this.channels; channel++) {
      const output = this.output(channel);
      const signal = pointerTo(this.signal(channel), this.analysisLength - this.synthesisLength);
      copyFloats(output, pointerTo(output, this.hop), kept);
      clearFloats(pointerTo(output, kept), this.hop);
      const end = pointerTo(0, this.synthesisLength);
      for (let i: usize = 0; i < end; i += 16) {
        const windowed = f32x4.mul(
          f32x4.mul(v128.load(signal + i), v128.load(this.synthesisWindow + i)),
          scale,
        );
        v128.store(output + i, f32x4.add(v128.load(output + i), windowed));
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

/** One transform for every power of two from `minSize` to `maxSize`. */
export function makeTransforms(minSize: i32, maxSize: i32): StaticArray<RealFft> {
  const transforms = new StaticArray<RealFft>(ctz(maxSize) - ctz(minSize) + 1);
  for (let i = 0; i < transforms.length; i++) transforms[i] = new RealFft(minSize << i);
  return transforms;
}
