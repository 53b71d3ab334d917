import type { DspModule } from '../dsp';

/** Loudness in LUFS, minus infinity where there is too little sound; the range in LU. */
export interface LoudnessReadings {
  integrated: number;
  range: number;
  momentary: number;
  shortTerm: number;
  maxMomentary: number;
  maxShortTerm: number;
}

/** The peaks of each channel are linear. */
export interface LoudnessResult extends LoudnessReadings {
  truePeak: number[];
  samplePeak: number[];
}

export interface LufsMeter {
  /**
   * Measures the samples of each channel. Missing channels use the last array. Returns the energies of the completed 10
   * ms hops.
   */
  push(arrays: readonly Float32Array[]): Float32Array<ArrayBuffer>;
  /** Primes the filters with the audio before the part that is measured. */
  prime(arrays: readonly Float32Array[]): void;
  /** Adds hops that other meters have measured. */
  join(hops: Float32Array): void;
  /** `next`: the audio after the measured part, which the last true peaks depend on. Default: silence. */
  result(next?: readonly Float32Array[]): LoudnessResult;
  free(): void;
}

/** The module's value for minus infinity. */
const silence = -999;

/** A loudness and peak meter for streamed audio, to ITU-R BS.1770. */
export function createLufsMeter(dsp: DspModule, rate: number, channels: number): LufsMeter {
  const { x } = dsp;
  const meter = x.lufs_new(rate, channels);

  const withSamples = <Result>(
    arrays: readonly Float32Array[],
    use: (samples: number, frames: number) => Result,
  ) =>
    dsp.withBuffers((keep) => {
      const frames = arrays[0].length;
      const buffer = keep(dsp.floats(frames * channels));
      const planar = buffer.view();
      for (let c = 0; c < channels; c++) planar.set(arrays[Math.min(c, arrays.length - 1)], c * frames);
      return use(buffer.ptr, frames);
    });

  return {
    push(arrays) {
      if (!arrays[0]?.length) return new Float32Array(0);
      return withSamples(arrays, (samples, frames) =>
        dsp.withBuffers((keep) => {
          const hops = keep(dsp.floats(Math.ceil((100 * frames) / rate) + 1));
          const count = x.lufs_push(meter, samples, frames, hops.ptr);
          return hops.view().slice(0, count);
        }),
      );
    },
    prime: (arrays) => withSamples(arrays, (samples, frames) => x.lufs_lead(meter, samples, frames)),
    join: (hops) => dsp.withBuffers((keep) => x.lufs_join(meter, keep(dsp.copyIn(hops)).ptr, hops.length)),
    result: (next = [new Float32Array(0)]) =>
      dsp.withBuffers((keep) => {
        const buffer = keep(dsp.floats(6 + 2 * channels));
        withSamples(next, (samples, frames) => x.lufs_result(meter, buffer.ptr, samples, frames));
        const values = Array.from(buffer.view());
        const level = (index: number) =>
          values[index] <= silence ? Number.NEGATIVE_INFINITY : values[index];
        return {
          integrated: level(0),
          range: values[1],
          momentary: level(2),
          shortTerm: level(3),
          maxMomentary: level(4),
          maxShortTerm: level(5),
          truePeak: values.slice(6, 6 + channels),
          samplePeak: values.slice(6 + channels),
        };
      }),
    free: () => x.lufs_free(meter),
  };
}
