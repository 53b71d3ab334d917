import { blockFrames } from '../audio/samples';
import type { DspModule } from '../engine/dsp';
import type { InputTimes } from '../engine/engine';
import { RateConverter } from '../engine/rate-converter';
import { getResamplerSettings } from '../engine/resampler-settings';
import { DriftCompensation, median } from './drift-compensation';
import { fitInput, type TakeBuffer } from './take-buffer';

/** The number of blocks over which the jitter of their times is filtered: some seconds. */
const maxMeasurements = 200;
/** The interquartile range of a latency that is reported correctly, in seconds. */
const maxSpread = 0.02;

export interface TakeInputOptions {
  readonly channels: number;
  readonly inputRate: number;
  /** Equal to `inputRate` without the DSP module. */
  readonly sampleRate: number;
  /** Whether to compensate the drift between the clocks of input and output. Requires input with times. */
  readonly compensatesDrift?: boolean;
}

/** Converts the input to the channels, the sample rate and the clock of a take. */
export class TakeInput {
  readonly #take: TakeBuffer;
  readonly #dsp: DspModule | null;
  readonly #options: TakeInputOptions;
  readonly #drift: DriftCompensation | null;
  /** Null: the input needs no resampling. */
  #converter: RateConverter | null = null;
  /** The time at which the input started and its latency, in seconds, as measured at each of the first blocks. */
  readonly #starts: number[] = [];
  readonly #latencies: number[] = [];
  /** Blocks that may follow a gap. */
  #pendingBlocks: (readonly Float32Array[])[] = [];

  constructor(take: TakeBuffer, dsp: DspModule | null, options: TakeInputOptions) {
    this.#take = take;
    this.#dsp = dsp;
    this.#options = options;
    this.#drift = options.compensatesDrift ? new DriftCompensation(options.inputRate) : null;
    if (options.sampleRate !== options.inputRate) this.#converter = this.#createConverter();
  }

  /** The second of the audio clock that was audible when the first frame was captured. Undefined: not measured. */
  get audibleAtStart(): number | undefined {
    return this.#starts.length > 0 ? median(this.#starts) - medianLatency(this.#latencies) : undefined;
  }

  add(input: readonly Float32Array[], times?: InputTimes): void {
    this.#pendingBlocks.push(fitInput(input, this.#options.channels));
    if (!this.#drift || !times) {
      this.#appendPending();
      return;
    }
    const { rate, length } = this.#drift;
    if (this.#starts.length < maxMeasurements) {
      this.#starts.push(times.audible - length);
      this.#latencies.push(times.latency);
    }
    const gap = this.#drift.add(input[0].length, times.audible);
    if (gap === null) return;
    this.#fillGap(gap);
    const [last] = this.#pendingBlocks.slice(-1);
    this.#appendPending();
    if (this.#drift.rate !== rate) this.#resampleFrom(this.#drift.rate, last);
  }

  /** Adds the pending blocks and the rest of the converter's output. */
  end(): void {
    this.#appendPending();
    this.#take.append(this.#converter?.flush() ?? []);
  }

  free(): void {
    this.#converter?.free();
  }

  #append(input: readonly Float32Array[]): void {
    this.#take.append(this.#converter?.process(input) ?? input);
  }

  #appendPending(): void {
    for (const input of this.#pendingBlocks.splice(0)) this.#append(input);
  }

  /** Fills a gap in the input with silence. If it is negative, drops as much of the next input. */
  #fillGap(seconds: number): void {
    const { channels, inputRate, sampleRate } = this.#options;
    if (seconds < 0) this.#take.skip(Math.round(-seconds * sampleRate));
    for (let frames = Math.round(seconds * inputRate); frames > 0; frames -= blockFrames) {
      const silence = new Float32Array(Math.min(frames, blockFrames));
      this.#append(Array.from({ length: channels }, () => silence));
    }
  }

  /**
   * Changes the rate from which the input is resampled. If it wasn't resampled until now, the new converter is primed
   * with the last block, whose output is dropped, and keeps the nominal rate until the next change: so the transition
   * is seamless.
   */
  #resampleFrom(rate: number, last: readonly Float32Array[]): void {
    if (this.#converter) {
      this.#converter.tune(rate);
    } else if (this.#dsp) {
      this.#converter = this.#createConverter();
      this.#take.skip(last[0].length);
      this.#append(last);
    }
  }

  #createConverter(): RateConverter {
    const { channels, inputRate, sampleRate } = this.#options;
    return new RateConverter(this.#dsp, channels, inputRate, sampleRate, getResamplerSettings());
  }
}

/** The median of the reported latencies. 0 if they fluctuate: on an overloaded system, they are wrong. */
function medianLatency(latencies: readonly number[]): number {
  const sorted = latencies.toSorted((a, b) => a - b);
  const [low, middle, high] = [0.25, 0.5, 0.75].map((part) => sorted[Math.floor(part * sorted.length)]);
  return high - low < maxSpread ? Math.max(0, middle) : 0;
}
