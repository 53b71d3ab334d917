import type { FrameRange } from '../../core/frame-range';
import type { GraphChange } from '../mix/graph-changes';
import type { PlayPath } from '../mix/play-path';
import type { SourceChunk } from '../mix/sources';

export const mixerName = 'quavelle-mixer';

/** Commands from the engine to the mixer. `run` counts those that move the playhead. */
export type MixerCommand =
  | { type: 'init'; module: WebAssembly.Module | null }
  | { type: 'graph'; change: GraphChange }
  | ({ type: 'chunk' } & SourceChunk)
  /** Without an index: all of the source. */
  | { type: 'drop'; key: string; index?: number }
  | ({ type: 'play'; run?: number; from: number; withPreRoll?: boolean } & PlayPath)
  | { type: 'stop'; run?: number }
  /** With `plays`, playback continues even if it has reached its end in the meantime. */
  | { type: 'seek'; run?: number; frame: number; plays?: boolean; withPreRoll?: boolean }
  | { type: 'loop'; loop: FrameRange | null }
  | { type: 'skip'; skip: FrameRange | null }
  | { type: 'end'; to: number | null }
  | { type: 'tap'; on: boolean };

/**
 * Reports from the mixer to the engine. `run` is that of the latest command, by which the engine ignores outdated
 * reports. `time` is the audio clock in seconds when the mixer was at `frame`.
 */
export type MixerReport =
  /** After play, stop and seek, and after a jump of the path. */
  | { type: 'pos'; run?: number; frame: number; time: number; jumped: boolean }
  | {
      type: 'meters';
      run?: number;
      frame: number;
      time: number;
      master: [left: number, right: number];
      tracks: [id: string, left: number, right: number][];
    }
  | { type: 'ended'; run?: number; frame: number }
  /** The latency of the mix, which its effects cause. */
  | { type: 'latency'; frames: number }
  /** The arrays of a dropped chunk, for reuse. */
  | { type: 'used'; channels: Float32Array<ArrayBuffer>[] }
  | { type: 'readouts'; frame: number; list: [key: string, values: Float32Array][] }
  /** The last samples played, oldest first. */
  | { type: 'tap'; frame: number; rate: number; L: Float32Array; R: Float32Array }
  /** Source audio is missing. `frame` is in the source, `at` on the timeline. */
  | { type: 'underrun'; key: string; frame: number; at: number }
  | { type: 'error'; message: string };
