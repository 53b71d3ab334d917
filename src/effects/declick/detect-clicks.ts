import type { DspModule } from '../../engine/dsp';

/**
 * The settings of the click detector. `k` and `disc` are thresholds, as multiples of the usual prediction error.
 * `maxRun` is in samples, and `oversample` is the margin relative to the length of the click.
 */
export interface ClickDetectorSettings {
  readonly k: number;
  readonly disc: number;
  readonly maxRun: number;
  readonly oversample: number;
}

/** The maximum number of clicks per block. */
const maxClicks = 65536;

/** The context that the detector needs on each side of a block, in samples. */
export const detectContext = 4096;

/**
 * Returns triples: the first sample of a click, its length, and its prediction error as a multiple of the usual one.
 */
export function detectClicks(
  dsp: DspModule,
  samples: Float32Array,
  { k, disc, maxRun, oversample }: ClickDetectorSettings,
): Float32Array<ArrayBuffer> {
  const { length } = samples;
  const buffer = dsp.floats(length + 3 * maxClicks);
  try {
    buffer.view().set(samples);
    const out = buffer.ptr + 4 * length;
    const count = dsp.x.rs_click_detect(buffer.ptr, length, k, disc, maxRun, oversample, out, maxClicks);
    return buffer.view().slice(length, length + 3 * Math.min(count, maxClicks));
  } finally {
    buffer.free();
  }
}
