import type { DspModule } from '../../engine/dsp';

/** How a detector of clicks is set. `k` and `disc` are ratios, `maxRun` counts samples, `oversample` is a share. */
export interface ClickDetectorSettings {
  readonly k: number;
  readonly disc: number;
  readonly maxRun: number;
  readonly oversample: number;
}

/** Most clicks that are found in one block. */
const maxClicks = 65536;

/** Samples on each side of a block that tell its clicks from its sound. */
export const detectContext = 4096;

/** Triples: the first sample, the length, and how far the click stands out. */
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
