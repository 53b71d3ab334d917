import { blockFrames } from '../audio/samples';
import type { DspModule } from '../engine/dsp';
import type { InputTimes } from '../engine/engine';
import { RateConverter } from '../engine/rate-converter';
import { getResamplerSettings } from '../engine/resampler-settings';
import { DriftCompensation, median } from './drift-compensation';
import { fitInput, type TakeBuffer } from './take-buffer';

/** The number of blocks over which the jitter of their times is filtered: some seconds. */
const maxTimes = 200;
/** The interquartile range of a latency that is reported correctly, in seconds. */
const maxSpread = 0.02;

export interface TakeInputOptions {
  readonly channels: number;
  readonly inputRate: number;
  /** Equal to `inputRate` without the DSP module. */
  readonly sampleRate: number;
  /** Whether the take follows the clock of the output, if the input has times. */
  readonly followsOutput?: boolean;
}

/** Converts the input to the channels, the sample rate and the clock of a take. */
export class TakeInput {
  readonly #take: TakeBuffer;
  readonly #dsp: DspModule | null;
  readonly #options: TakeInputOptions;
  readonly #drift: DriftCompensation | null;
  /** Null: the input goes into the take as it is. */
  #converter: RateConverter | null = null;
  /** The start of the input and its latency, as each of the first blocks gives them, in seconds. */
  readonly #starts: number[] = [];
  readonly #latencies: number[] = [];
  /** Blocks that may follow a gap. */
  #undecided: (readonly Float32Array[])[] = [];

  constructor(take: TakeBuffer, dsp: DspModule | null, options: TakeInputOptions) {
    this.#take = take;
    this.#dsp = dsp;
    this.#options = options;
    this.#drift = options.followsOutput ? new DriftCompensation(options.inputRate) : null;
    if (options.sampleRate !== options.inputRate) this.#converter = this.#createConverter();
  }

  /** The second of the audio clock that was audible when the input began. Undefined: not measured. */
  get heardFrom(): number | undefined {
    return this.#starts.length > 0 ? median(this.#starts) - steadyLatency(this.#latencies) : undefined;
  }

  add(input: readonly Float32Array[], times?: InputTimes): void {
    this.#undecided.push(fitInput(input, this.#options.channels));
    if (!this.#drift || !times) {
      this.#appendUndecided();
      return;
    }
    const { rate, length } = this.#drift;
    if (this.#starts.length < maxTimes) {
      this.#starts.push(times.audible - length);
      this.#latencies.push(times.latency);
    }
    const gap = this.#drift.add(input[0].length, times.audible);
    if (gap === null) return;
    this.#bridge(gap);
    const [last] = this.#undecided.slice(-1);
    this.#appendUndecided();
    if (this.#drift.rate !== rate) this.#resampleFrom(this.#drift.rate, last);
  }

  /** Adds what is still on its way through the conversion. */
  end(): void {
    this.#appendUndecided();
    this.#take.append(this.#converter?.flush() ?? []);
  }

  free(): void {
    this.#converter?.free();
  }

  #append(input: readonly Float32Array[]): void {
    this.#take.append(this.#converter?.process(input) ?? input);
  }

  #appendUndecided(): void {
    for (const input of this.#undecided.splice(0)) this.#append(input);
  }

  /** Fills a gap in the input with silence. After a negative one, drops as much. */
  #bridge(seconds: number): void {
    const { channels, inputRate, sampleRate } = this.#options;
    if (seconds < 0) this.#take.skip(Math.round(-seconds * sampleRate));
    for (let frames = Math.round(seconds * inputRate); frames > 0; frames -= blockFrames) {
      const silence = new Float32Array(Math.min(frames, blockFrames));
      this.#append(Array.from({ length: channels }, () => silence));
    }
  }

  /**
   * Changes the rate of the input. If that was not converted until now, the converter first gets the last block again,
   * whose output is dropped, and keeps the old rate until the next change: so there is no seam.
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

/** The median of reported latencies. 0 if they fluctuate: then the system is overloaded, and reports anything. */
function steadyLatency(latencies: readonly number[]): number {
  const sorted = latencies.toSorted((a, b) => a - b);
  const [low, middle, high] = [0.25, 0.5, 0.75].map((part) => sorted[Math.floor(part * sorted.length)]);
  return high - low < maxSpread ? Math.max(0, middle) : 0;
}
