import { gainToDb } from '../../core/decibels';
import type { DspModule } from '../../engine/dsp';
import type { ClippingSettings } from './find-clipping';

export interface DeclipSettings extends ClippingSettings {
  /** 0 for cubic curves, 1 for linear prediction. */
  readonly method: number;
}

/** Samples on each side of a run that it is restored from. */
export const declipContext = 1024;

/** The samples with what was cut off at `level` restored. */
export function declipSamples(
  dsp: DspModule,
  samples: Float32Array,
  { level, minRun, method }: DeclipSettings,
): Float32Array<ArrayBuffer> {
  const buffer = dsp.copyIn(samples);
  try {
    dsp.x.rs_declip(buffer.ptr, buffer.n, level, minRun, method);
    return buffer.view().slice();
  } finally {
    buffer.free();
  }
}

/**
 * By how many decibels sound is lowered whose restored tops reach up to `highest`: at least by `gain`, and so far that
 * no file cuts them off again. Who asks for 0 dB keeps the level as it is.
 */
export function headroomGainDb(gain: number, highest: number): number {
  return gain === 0 ? 0 : Math.min(gain, -gainToDb(Math.max(1, highest)));
}
