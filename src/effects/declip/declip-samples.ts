import { gainToDb } from '../../core/decibels';
import type { DspModule } from '../../engine/dsp';
import type { ClippingSettings } from './find-clipping';

export interface DeclipSettings extends ClippingSettings {
  /** 0: cubic interpolation. 1: linear prediction. */
  readonly method: number;
}

/** The samples on each side that a clipped run is restored from. */
export const declipContext = 1024;

/** Restores the peaks that were clipped at `level`. */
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
 * The gain in dB that makes headroom for restored peaks of `highest`: at most `gain`, and low enough to prevent
 * clipping when the file is saved. A `gain` of 0 keeps the level.
 */
export function headroomGainDb(gain: number, highest: number): number {
  return gain === 0 ? 0 : Math.min(gain, -gainToDb(Math.max(1, highest)));
}
