import { expect, test } from 'vitest';
import { makeDsp } from '../../tests/built-dsp';
import type { AudioEngine } from '../engine/engine';
import { Recording } from './recording';

test('input that arrives after the end of the recording is ignored', () => {
  const engine = { inputRate: 48_000, input: null, outputLatencyFrames: 0 } as AudioEngine;
  const recording = new Recording(engine, makeDsp(), { sampleRate: 44_100, channels: 1 });
  const block = [new Float32Array(2048)];
  recording.receive(block);
  recording.endInput();
  const { length } = recording.take;
  recording.receive(block);
  expect([length, recording.take.length]).toEqual([1882, 1882]);
});
