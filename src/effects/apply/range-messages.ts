import type { ChainHost } from '../../engine/mix/graph';
import type { EffectTasks } from '../definition';
import type { EffectValues } from '../params';
import type { EffectMarker } from '../range-job';

/** What a thread does with a range of audio. */
export type RangeWork =
  | {
      readonly type: 'effect';
      readonly id: string;
      /** One of the effect's tasks, in place of the effect itself. */
      readonly task?: keyof EffectTasks;
      readonly values: EffectValues;
      readonly extra: unknown;
    }
  | {
      readonly type: 'chain';
      readonly chain: ChainHost;
      /** Frames at the beginning of the range that are a pre-roll. Effects with a tail skip it. Default: 0. */
      readonly preRoll?: number;
      /** Frames to add to the range. */
      readonly tail: number;
    };

/** How a thread works through a range: it asks for old audio and tells the new. */
export interface RangeProtocol {
  request: {
    work: RangeWork;
    length: number;
    rate: number;
    /** A flag a channel. */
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
  /** Of a task. */
  result: unknown;
}
