import { RealFft } from './fft';
import { clearFloats, copyFloats, floatAt, pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';

const fadeSeconds: f32 = 0.02;
const channelStages = 3;
const designStages = 3;

/** The frequency response for a filter. */
export interface ResponseSource {
  /** Writes a complex factor for each bin. 1: only the delay of the filter. */
  writeResponse(re: usize, im: usize, bins: i32, hertzPerBin: f32): void;
  /** Whether a channel is filtered, not only delayed. */
  filters(channel: i32): bool;
}

/**
 * An FIR filter with any frequency response, and a latency of exactly `size` samples. Its impulse response is centred
 * and as long as `size`: the longer, the finer the frequency resolution.
 *
 * It is computed by FFT convolution (overlap-save): blocks of a quarter of the size, with transforms of twice the
 * size. The load for each block is spread over the duration of the next one, and so is that for a new response, which
 * then fades in.
 */
export class SpectralFilter {
  size: i32 = 0;

  private fft: RealFft;
  /** The latest input of each channel, as long as a transform, followed by the next block. */
  private inputs: usize;
  private inputStride: usize;
  /** For each channel, the current output block, followed by the next one. */
  private outputs: usize;
  private outputStride: usize;
  private re: usize;
  private im: usize;
  private productRe: usize;
  private productIm: usize;
  private signal: usize;

  private current: Response;
  private previous: Response;
  private next: Response;
  /** The progress of the crossfade from the previous response to the current one. */
  private fadePosition: f32 = 1;
  private isStale: bool = true;
  private designStage: i32 = 0;

  private elapsed: i32 = 0;
  private due: i32 = 0;
  private stage: i32 = 0;

  constructor(
    /** An FFT for each size that the filter can have, twice as long as that. */
    private transforms: StaticArray<RealFft>,
    private rate: f32,
    private channels: i32,
    /** The share of the impulse response that is not tapered. */
    private flatShare: f32,
  ) {
    let maxSize = 0;
    for (let i = 0; i < transforms.length; i++) maxSize = max(maxSize, transforms[i].size);
    this.fft = transforms[0];
    this.inputStride = pointerTo(0, (maxSize / 8) * 9);
    this.inputs = allocateFloats(channels * (maxSize / 8) * 9);
    this.outputStride = pointerTo(0, maxSize / 4);
    this.outputs = allocateFloats(channels * (maxSize / 4));
    const row = maxSize / 2 + 4;
    this.re = allocateFloats(row);
    this.im = allocateFloats(row);
    this.productRe = allocateFloats(row);
    this.productIm = allocateFloats(row);
    this.signal = allocateFloats(maxSize);
    this.current = new Response(row, channels);
    this.previous = new Response(row, channels);
    this.next = new Response(row, channels);
  }

  /** To be called when the response of the source has changed. */
  invalidate(): void {
    this.isStale = true;
  }

  /** Restarts from silence with the current response of the source. */
  restart(size: i32, source: ResponseSource): void {
    if (size != this.size || this.isStale || this.designStage > 0) {
      for (let i = 0; i < this.transforms.length; i++) {
        if (this.transforms[i].size == 2 * size) this.fft = this.transforms[i];
      }
      this.size = size;
      this.isStale = false;
      for (let stage = 0; stage < designStages; stage++) this.designResponse(this.current, stage, source);
    }
    this.fadePosition = 1;
    this.designStage = 0;
    this.elapsed = 0;
    this.stage = 0;
    this.due = this.block;
    for (let channel = 0; channel < this.channels; channel++) {
      clearFloats(this.input(channel), 2 * size);
      clearFloats(this.output(channel), 2 * this.block);
    }
  }

  /** Processes `count` samples in place. Channel c starts at `samples + c * stride`. */
  process(samples: usize, stride: usize, count: i32, source: ResponseSource): void {
    while (count > 0) {
      while (this.elapsed == this.due) this.advance(source);
      const part = min(count, this.due - this.elapsed);
      for (let channel = 0; channel < this.channels; channel++) {
        const sound = samples + <usize>channel * stride;
        copyFloats(pointerTo(this.input(channel), 2 * this.size + this.elapsed), sound, part);
        copyFloats(sound, pointerTo(this.output(channel), this.elapsed), part);
      }
      this.elapsed += part;
      samples = pointerTo(samples, part);
      count -= part;
    }
  }

  private get block(): i32 {
    return this.size / 4;
  }

  private advance(source: ResponseSource): void {
    const stages = this.channels * channelStages + designStages;
    if (this.elapsed == this.block) {
      this.startBlock();
      this.elapsed = 0;
      this.stage = 0;
    }
    if (this.stage < this.channels * channelStages) {
      this.filter(this.stage / channelStages, this.stage % channelStages);
    } else {
      this.updateResponse(this.stage - this.channels * channelStages, source);
    }
    this.stage++;
    this.due = (this.stage * this.block) / stages;
  }

  /** Starts to play the next block, and to compute the one that has arrived. */
  private startBlock(): void {
    const block = this.block;
    for (let channel = 0; channel < this.channels; channel++) {
      const input = this.input(channel);
      copyFloats(input, pointerTo(input, block), 2 * this.size);
      const output = this.output(channel);
      copyFloats(output, pointerTo(output, block), block);
    }
    this.fadePosition = min<f32>(1, this.fadePosition + <f32>block / (this.rate * fadeSeconds));
    if (this.designStage < designStages || this.fadePosition < 1) return;
    const fading = this.previous;
    this.previous = this.current;
    this.current = this.next;
    this.next = fading;
    this.fadePosition = 0;
    this.designStage = 0;
  }

  private filter(channel: i32, stage: i32): void {
    const output = pointerTo(this.output(channel), this.block);
    if (stage == 0) {
      if (!this.current.filtersChannel[channel] && !this.previous.filtersChannel[channel]) return;
      this.fft.forward(this.input(channel), this.re, this.im);
    } else if (stage == 1) {
      copyFloats(output, this.applyResponse(this.current, channel), this.block);
    } else if (this.fadePosition < 1) {
      const before = this.applyResponse(this.previous, channel);
      const slope: f32 = 1 / (this.rate * fadeSeconds);
      for (let i = 0; i < this.block; i++) {
        const gain = min<f32>(1, this.fadePosition + <f32>i * slope);
        setFloat(output, i, floatAt(before, i) + gain * (floatAt(output, i) - floatAt(before, i)));
      }
    }
  }

  /** Filters the latest block of a channel with a response. */
  private applyResponse(response: Response, channel: i32): usize {
    // Half of the impulse response lies before its centre.
    const first = 2 * this.size - this.size / 2 - this.block;
    if (!response.filtersChannel[channel]) return pointerTo(this.input(channel), first);
    for (let at: usize = 0, end = pointerTo(0, this.fft.bins); at < end; at += 16) {
      const re = v128.load(this.re + at);
      const im = v128.load(this.im + at);
      const factorRe = v128.load(response.re + at);
      const factorIm = v128.load(response.im + at);
      v128.store(this.productRe + at, f32x4.sub(f32x4.mul(re, factorRe), f32x4.mul(im, factorIm)));
      v128.store(this.productIm + at, f32x4.add(f32x4.mul(re, factorIm), f32x4.mul(im, factorRe)));
    }
    this.fft.inverse(this.productRe, this.productIm, this.signal);
    return pointerTo(this.signal, first);
  }

  private updateResponse(stage: i32, source: ResponseSource): void {
    if (stage == 0 && this.isStale && this.designStage == 0) this.isStale = false;
    else if (stage == 0 || this.designStage != stage) return;
    this.designResponse(this.next, stage, source);
    this.designStage++;
  }

  /** Reads a response and limits the length of its impulse response, in three stages. */
  private designResponse(response: Response, stage: i32, source: ResponseSource): void {
    const bins = this.fft.bins;
    if (stage == 0) {
      source.writeResponse(response.re, response.im, bins, this.rate / <f32>this.fft.size);
      for (let channel = 0; channel < this.channels; channel++)
        response.filtersChannel[channel] = source.filters(channel);
    } else if (stage == 1) {
      this.fft.inverse(response.re, response.im, this.signal);
    } else {
      this.taper();
      this.fft.forward(this.signal, response.re, response.im);
    }
  }

  /** Tapers the impulse response to half the size on each side of its centre, which is the first sample. */
  private taper(): void {
    const half = this.size / 2;
    const flat = <i32>(this.flatShare * <f32>half);
    const stepRe = Math.cos(Math.PI / (half - flat));
    const stepIm = Math.sin(Math.PI / (half - flat));
    let re: f64 = 1;
    let im: f64 = 0;
    for (let i = flat; i < half; i++) {
      const factor = <f32>(0.5 + 0.5 * re);
      const before = this.fft.size - i;
      setFloat(this.signal, i, floatAt(this.signal, i) * factor);
      if (i > 0) setFloat(this.signal, before, floatAt(this.signal, before) * factor);
      const next = re * stepRe - im * stepIm;
      im = re * stepIm + im * stepRe;
      re = next;
    }
    clearFloats(pointerTo(this.signal, half), this.fft.size - 2 * half + 1);
  }

  private input(channel: i32): usize {
    return this.inputs + <usize>channel * this.inputStride;
  }

  private output(channel: i32): usize {
    return this.outputs + <usize>channel * this.outputStride;
  }
}

/** A complex gain for each bin, and the channels to which it applies. */
class Response {
  readonly re: usize;
  readonly im: usize;
  readonly filtersChannel: StaticArray<bool>;

  constructor(row: i32, channels: i32) {
    this.re = allocateFloats(row);
    this.im = allocateFloats(row);
    this.filtersChannel = new StaticArray<bool>(channels);
  }
}
