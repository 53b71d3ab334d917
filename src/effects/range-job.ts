import type { MarkerType } from '../core/documents/markers';
import type { DspModule } from '../engine/dsp';
import type { EffectValues } from './params';

/**
 * One channel of a range that is processed in a thread. Audio is read and written piece by piece, so that memory use
 * does not grow with the length.
 */
export interface RangeChannel {
  /** Whether the channel is to be processed. A process can skip the others. */
  readonly selected: boolean;
  /**
   * Reads the original audio between two frames. Frames outside of the range are silent. `reusable` is an array to
   * fill, which is faster than allocating one.
   */
  read(from: number, to: number, reusable?: Float32Array<ArrayBuffer>): Promise<Float32Array<ArrayBuffer>>;
  /** Appends a copy of samples to the new audio. */
  write(samples: Float32Array): void;
  /** Appends samples by transferring their array, which is empty afterwards. */
  transfer(samples: Float32Array<ArrayBuffer>): void;
  /** Appends a part of the original audio, without copying samples. */
  keep(from: number, to: number): void;
}

/** A marker to add. `start` is relative to the range, in frames. */
export interface EffectMarker {
  readonly start?: number;
  readonly duration?: number;
  readonly name?: string;
  readonly type?: MarkerType;
}

/** A range that is processed in a thread. The new audio replaces it, and can have another length. */
export interface RangeJob {
  readonly channels: readonly RangeChannel[];
  /** The length of the range in frames. */
  readonly length: number;
  readonly rate: number;
  readonly dsp: DspModule;
  /** Reports progress from 0 to 1. */
  onProgress(fraction: number): void;
  addMarker(marker: EffectMarker): void;
}

/** A range to process with an effect, and the effect's settings. */
export interface EffectJob<Values = EffectValues, Extra = unknown> extends RangeJob {
  readonly values: Values;
  /** The values in the format of kernels. */
  readonly params: readonly number[];
  /** The document's data, as returned by the `context` of the definition. */
  readonly extra: Extra;
}
