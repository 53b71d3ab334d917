import { expect, test } from 'vitest';
import { builtModule } from '../../../tests/built-dsp';
import { cancellation } from '../../core/command';
import { nextTask } from '../../core/yielder';
import type { MixClip, MixGraph } from '../mix/graph';
import { packGraph } from '../mix/packed-graph';
import { makeClip, makeTrack } from '../mix/test-graph';
import { RenderJob } from './render-job';
import type { RenderProtocol } from './render-messages';

function oneTrack(clips: MixClip[], kind?: number): MixGraph {
  const fx = kind === undefined ? [] : [{ key: 'fx', kind, params: [], enabled: true }];
  return { rate: 48000, tracks: [makeTrack({ clips, fx })] };
}

/** Runs a job whose source is 0.5 throughout, and counts its messages. */
async function run(graph: MixGraph, end: number, cancelAt = Number.POSITIVE_INFINITY) {
  const counts = { need: 0, chunks: 0, data: 0, progress: 0 };
  const cancelling = new AbortController();
  const tell = ({ type }: RenderProtocol['part']) => {
    counts[type]++;
    if (counts.data >= cancelAt) cancelling.abort(cancellation());
  };
  const ask = async (part: RenderProtocol['part']) => {
    tell(part);
    if (part.type !== 'need') return [];
    await nextTask();
    counts.chunks += part.chunks.length;
    return part.chunks.map(() => [new Float32Array(32768).fill(0.5)]);
  };
  const request = { graph: packGraph(graph), start: 0, end, inBlocks: true, module: builtModule };
  const failure = await new RenderJob(request, { signal: cancelling.signal, tell, ask }).run().then(
    () => undefined,
    (error: Error) => error.message,
  );
  return { ...counts, failure };
}

test.each([
  ['a million frames', 1_000_000, { need: 0, data: 16, progress: 41 }],
  ['a hundred frames', 100, { need: 0, data: 1, progress: 1 }],
])('limits the number of messages for %s', async (_, end, expected) => {
  expect(await run(oneTrack([]), end)).toMatchObject(expected);
});

test('requests the source of a repeated clip only once', async () => {
  const length = 96000;
  const loop = Array.from({ length: 300 }, (_, i) => makeClip({ start: i * length, length }));
  expect(await run(oneTrack(loop), 300 * length)).toEqual({
    need: expect.any(Number),
    chunks: 3,
    data: 440,
    progress: 50,
    failure: undefined,
  });
});

test('can be cancelled', async () => {
  const cancelled = await run(oneTrack([makeClip({ length: 1e9 })]), 1e9, 3);
  expect(cancelled).toMatchObject({ failure: 'Cancelled', data: 3 });
});

test('rejects if an effect cannot run', async () => {
  expect(await run(oneTrack([], 9999), 1000)).toMatchObject({ failure: 'Unknown effect kind 9999', data: 0 });
});
