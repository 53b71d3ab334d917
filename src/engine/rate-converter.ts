import type { DspModule } from './dsp';
import type { ResamplerSettings } from './resampler-settings';
import { StreamResampler } from './stream-resampler';

/** A streaming resampler for all channels of some audio. */
export class RateConverter {
  readonly #resamplers: StreamResampler[];
  readonly #converted: Float32Array[];

  constructor(
    dsp: DspModule | null,
    channels: number,
    fromRate: number,
    toRate: number,
    settings: ResamplerSettings,
  ) {
    if (!dsp) throw new Error('Sample rate conversion needs the DSP module.');
    this.#resamplers = Array.from(
      { length: channels },
      () => new StreamResampler(dsp, fromRate, toRate, settings),
    );
    this.#converted = this.#resamplers.map(() => new Float32Array());
  }

  /** Resamples a block of at most 65536 frames. The result is valid until the next call. */
  process(channels: readonly Float32Array[]): Float32Array[] {
    return this.#collect((resampler, channel, onOutput) => resampler.process(channels[channel], onOutput));
  }

  /** Changes the rate of the input by at most some thousandths. */
  tune(fromRate: number): void {
    for (const resampler of this.#resamplers) resampler.tune(fromRate);
  }

  /** Returns the rest of the output after the end of the input. */
  flush(): Float32Array[] {
    return this.#collect((resampler, _, onOutput) => resampler.flush(onOutput));
  }

  free(): void {
    for (const resampler of this.#resamplers) resampler.free();
  }

  #collect(
    convert: (resampler: StreamResampler, channel: number, take: (samples: Float32Array) => void) => void,
  ): Float32Array[] {
    return this.#resamplers.map((resampler, channel) => {
      let count = 0;
      convert(resampler, channel, (samples) => {
        count = samples.length;
        if (count > this.#converted[channel].length) this.#converted[channel] = new Float32Array(count);
        this.#converted[channel].set(samples);
      });
      return this.#converted[channel].subarray(0, count);
    });
  }
}
