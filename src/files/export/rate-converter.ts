import type { DspModule } from '../../engine/dsp';
import type { ResamplerSettings } from '../../engine/resampler-settings';
import { StreamResampler } from '../../engine/stream-resampler';

/** Converts all channels of a file to another sample rate, without a seam between blocks. */
export class RateConverter {
  readonly #resamplers: StreamResampler[];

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
  }

  /** Takes a block of at most 65536 frames. */
  process(channels: readonly Float32Array[]): Float32Array[] {
    return this.#resamplers.map((resampler, channel) =>
      collect((take) => resampler.process(channels[channel], take)),
    );
  }

  /** What the filters still hold once the audio has ended. */
  flush(): Float32Array[] {
    return this.#resamplers.map((resampler) => collect((take) => resampler.flush(take)));
  }

  free(): void {
    for (const resampler of this.#resamplers) resampler.free();
  }
}

/** A copy of what comes out, which lies in memory that the next call uses again. */
function collect(convert: (take: (converted: Float32Array) => void) => void): Float32Array {
  let collected = new Float32Array();
  convert((converted) => {
    collected = converted.slice();
  });
  return collected;
}
