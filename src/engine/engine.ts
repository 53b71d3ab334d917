import { Emitter } from '../core/emitter';
import type { MixGraph } from './mix/graph';
import type { SourceMap } from './mix/sources';

export type EngineState = 'stopped' | 'playing';

export interface LoopRange {
  start: number;
  end: number;
}

export interface PlayRange {
  from?: number;
  to?: number | null;
  loop?: LoopRange | null;
}

/** Peaks, linear, as [left, right]. */
export interface MeterLevels {
  master: [number, number];
  tracks: Map<string, [number, number]>;
}

/** The last samples that were played, oldest first. */
export interface OutputTap {
  frame: number;
  rate: number;
  L: Float32Array;
  R: Float32Array;
}

export interface AudioInput {
  readonly stream: MediaStream;
  readonly src: AudioNode;
  readonly node: AudioWorkletNode;
  readonly channels: number;
}

export interface EngineEvents {
  state: [state: EngineState];
  meters: [levels: MeterLevels];
  ended: [frame: number];
  tap: [tap: OutputTap];
  'fx-readout': [values: Map<string, Float32Array>, frame: number];
  /** `frame` is in the source, `at` on the timeline. */
  underrun: [dropout: { key: string; frame: number; at: number }];
  'engine-error': [message: string];
  /** One array a recorded channel. */
  'record-data': [channels: Float32Array[]];
  'input-meter': [peaks: [number, number]];
  /** The input was closed from outside: its device went away, or the stream had to be replaced. */
  'input-ended': [];
}

/** The one playback and record engine. */
export class AudioEngine extends Emitter<EngineEvents> {
  rate = 48000;
  state: EngineState = 'stopped';
  meters: MeterLevels = { master: [0, 0], tracks: new Map() };
  input: AudioInput | null = null;

  get playing(): boolean {
    return this.state === 'playing';
  }

  get position(): number {
    return 0;
  }

  /** Frames between a sample leaving the mixer and being heard. */
  get outputLatencyFrames(): number {
    return 0;
  }

  setGraph(_graph: MixGraph, _sources: SourceMap): void {}

  async play(_range: PlayRange = {}): Promise<void> {}

  /** Returns the frame where playback stopped. */
  stop(): number {
    return 0;
  }

  seek(_frame: number): void {}

  setLoop(_loop: LoopRange | null): void {}

  /** Counts users of the output tap; it runs while there is one. */
  tap(_on: boolean): void {}

  async openInput(_options: { deviceId?: string } = {}): Promise<AudioInput> {
    throw new Error('Recording is not built yet');
  }

  setRecording(_on: boolean): void {}

  closeInput(): void {}

  async setSink(_deviceId = ''): Promise<void> {}

  setLatencyHint(_hint: string): void {}

  setOutputMap(_map: unknown): void {}

  setInputMap(_map: unknown): void {}
}
