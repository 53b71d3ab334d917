import type { FrameRange } from '../../core/frame-range';
import type { GraphChange } from '../mix/graph-changes';
import type { PlayPath } from '../mix/play-path';
import type { SourceChunk } from '../mix/sources';

export const mixerName = 'quavelle-mixer';

/** What the engine tells the mixer. `run` numbers the commands that move the playhead. */
export type MixerCommand =
  | { type: 'init'; module: WebAssembly.Module | null }
  | { type: 'graph'; change: GraphChange }
  | ({ type: 'chunk' } & SourceChunk)
  /** Without an index: all of the source. */
  | { type: 'drop'; key: string; index?: number }
  | ({ type: 'play'; run?: number; from: number } & PlayPath)
  | { type: 'stop'; run?: number }
  /** With `plays`, playback that has come to its end on the way goes on. */
  | { type: 'seek'; run?: number; frame: number; plays?: boolean }
  | { type: 'loop'; loop: FrameRange | null }
  | { type: 'skip'; skip: FrameRange | null }
  | { type: 'end'; to: number | null }
  | { type: 'tap'; on: boolean };

/**
 * What the mixer reports. `run` is that of the last command it had followed, so that the engine knows a late
 * report; `time` is the audio clock in seconds when the mixer stood at `frame`.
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
  /** What is heard is so many frames behind the mixer, since effects delay it. */
  | { type: 'latency'; frames: number }
  /** Arrays of chunks that have served, to be filled again. */
  | { type: 'used'; channels: Float32Array<ArrayBuffer>[] }
  | { type: 'readouts'; frame: number; list: [key: string, values: Float32Array][] }
  /** The last samples played, oldest first. */
  | { type: 'tap'; frame: number; rate: number; L: Float32Array; R: Float32Array }
  /** Audio has not arrived. `frame` is in the source, `at` on the timeline. */
  | { type: 'underrun'; key: string; frame: number; at: number }
  | { type: 'error'; message: string };
