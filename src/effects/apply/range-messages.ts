import type { ChainHost } from '../../engine/mix/graph';
import type { EffectTasks } from '../definition';
import type { EffectValues } from '../params';
import type { EffectMarker } from '../range-job';

/** The work of a thread on a range of audio. */
export type RangeWork =
  | {
      readonly type: 'effect';
      readonly id: string;
      /** Runs one of the effect's tasks instead of the effect. */
      readonly task?: keyof EffectTasks;
      readonly values: EffectValues;
      readonly extra: unknown;
    }
  | {
      readonly type: 'chain';
      readonly chain: ChainHost;
      /**
       * The length of the pre-roll at the beginning of the range, in frames. Effects with a tail skip it. Default: 0.
       */
      readonly preRoll?: number;
      /** The frames to append to the range. */
      readonly tail: number;
    };

/** The protocol of a thread that processes a range: it requests original audio, and sends the new one. */
export interface RangeProtocol {
  request: {
    work: RangeWork;
    length: number;
    rate: number;
    /** One flag per channel. */
    selected: readonly boolean[];
    module: WebAssembly.Module;
  };
  part:
    | { type: 'read'; channel: number; from: number; to: number; reusable?: Float32Array<ArrayBuffer> }
    | { type: 'write'; channel: number; samples: Float32Array<ArrayBuffer> }
    | { type: 'keep'; channel: number; from: number; to: number }
    | { type: 'marker'; marker: EffectMarker }
    | { type: 'progress'; fraction: number };
  answer: Float32Array<ArrayBuffer>;
  /** The result of a task. */
  result: unknown;
}
