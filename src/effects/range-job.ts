import type { MarkerType } from '../core/documents/markers';
import type { DspModule } from '../engine/dsp';
import type { EffectValues } from './params';

/**
 * One channel of a range that an effect works on. Audio comes and goes in pieces, so that an hour takes no more memory
 * than a minute.
 */
export interface RangeChannel {
  /** Whether its new audio is wanted. A process may leave the others alone. */
  readonly selected: boolean;
  /**
   * A copy of the old audio from one frame up to another, silent outside the range. `used` is an array that may be
   * filled again: fresh memory costs more than the copy.
   */
  read(from: number, to: number, reusable?: Float32Array<ArrayBuffer>): Promise<Float32Array<ArrayBuffer>>;
  /** Adds a copy of samples to the new audio. */
  write(samples: Float32Array): void;
  /** Adds samples without copying them. The array is empty then. */
  transfer(samples: Float32Array<ArrayBuffer>): void;
  /** Adds old audio as it is, which copies nothing. */
  keep(from: number, to: number): void;
}

/** `start` counts frames from the start of the range. */
export interface EffectMarker {
  readonly start?: number;
  readonly duration?: number;
  readonly name?: string;
  readonly type?: MarkerType;
}

/** A range on its way through a thread. What its channels are given takes its place, and may be longer or shorter. */
export interface RangeJob {
  readonly channels: readonly RangeChannel[];
  /** Frames of the range. */
  readonly length: number;
  readonly rate: number;
  readonly dsp: DspModule;
  /** Tells how far the work is, from 0 to 1. */
  onProgress(fraction: number): void;
  addMarker(marker: EffectMarker): void;
}

/** The same with how the effect is set. */
export interface EffectJob<Values = EffectValues, Extra = unknown> extends RangeJob {
  readonly values: Values;
  /** The same values as kernels take them. */
  readonly params: readonly number[];
  /** What the definition's `context` took from the document. */
  readonly extra: Extra;
}
