import type { DspModule } from '../dsp';

/** Loudness in LUFS, minus infinity where there is too little sound; the range in LU; peaks linear, one a channel. */
export interface LoudnessResult {
  integrated: number;
  range: number;
  momentary: number;
  shortTerm: number;
  maxMomentary: number;
  maxShortTerm: number;
  truePeak: number[];
  samplePeak: number[];
}

export interface LufsMeter {
  /** One array a channel. The last one feeds every channel that has none. */
  push(arrays: readonly Float32Array[]): void;
  result(): LoudnessResult;
  free(): void;
}

/** What the module reports in place of minus infinity. */
const silence = -999;

/** Measures loudness and peaks of audio that comes in pieces. */
export function createLufsMeter(dsp: DspModule, rate: number, channels: number): LufsMeter {
  const { x } = dsp;
  const meter = x.lufs_new(rate, channels);
  return {
    push(arrays) {
      const frames = arrays[0]?.length ?? 0;
      if (frames === 0) return;
      const buffer = dsp.floats(frames * channels);
      const planar = buffer.view();
      for (let c = 0; c < channels; c++) planar.set(arrays[Math.min(c, arrays.length - 1)], c * frames);
      x.lufs_push(meter, buffer.ptr, frames);
      buffer.free();
    },
    result() {
      const buffer = dsp.floats(6 + 2 * channels);
      x.lufs_result(meter, buffer.ptr);
      const values = Array.from(buffer.view());
      buffer.free();
      const level = (index: number) => (values[index] <= silence ? Number.NEGATIVE_INFINITY : values[index]);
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
    },
    free: () => x.lufs_free(meter),
  };
}
