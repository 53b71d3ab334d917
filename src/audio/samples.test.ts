import { expect, test } from 'vitest';
import { blockFrames, SampleChannel } from './samples';

const ramp = (length: number, first = 0) => Float32Array.from({ length }, (_, i) => first + i);

test('slicing the whole range returns the same channel, and no edit copies samples', () => {
  const samples = ramp(10);
  const channel = SampleChannel.fromSamples(samples);
  expect(channel.slice(0)).toBe(channel);
  expect(channel.slice(-5, 99)).toBe(channel);
  expect(channel.slice(7, 3).pieces).toEqual([]);
  const edited = channel.splice(2, 8, channel.slice(4, 6));
  expect([...edited.toArray()]).toEqual([0, 1, 4, 5, 8, 9]);
  expect(new Set(edited.pieces.map((piece) => piece.block.data))).toEqual(new Set([samples]));
});

test('divides samples into blocks without copying them, and shares one block for all silence', () => {
  const samples = new Float32Array(blockFrames + 1);
  const { pieces } = SampleChannel.fromSamples(samples);
  expect(pieces.map((piece) => piece.length)).toEqual([blockFrames, 1]);
  expect(pieces.every((piece) => piece.block.data.buffer === samples.buffer)).toBe(true);
  expect(SampleChannel.fromSamples(new Float32Array(blockFrames)).pieces).toHaveLength(1);
  const silence = [...SampleChannel.silence(3.5 * blockFrames).pieces, ...SampleChannel.silence(5).pieces];
  expect(silence.map((piece) => piece.length)).toEqual([blockFrames, blockFrames, blockFrames, 32768, 5]);
  expect(new Set(silence.map((piece) => piece.block)).size).toBe(1);
});

test('reads zeros outside of the channel, and appends samples that are written beyond the end', () => {
  const channel = SampleChannel.fromSamples(ramp(3, 1)).concat(SampleChannel.fromSamples(ramp(3, 4)));
  const read = (frame: number, count: number) => [...channel.read(frame, new Float32Array(count).fill(9))];
  expect(read(-10, 4)).toEqual([0, 0, 0, 0]);
  expect(read(-1, 9)).toEqual([0, 1, 2, 3, 4, 5, 6, 0, 0]);
  expect(read(4, 5)).toEqual([5, 6, 0, 0, 0]);
  expect(read(100, 2)).toEqual([0, 0]);
  expect([...channel.write(5, ramp(2, 8)).toArray()]).toEqual([1, 2, 3, 4, 5, 8, 9]);
  expect([...channel.write(106, ramp(1, 7)).toArray()]).toEqual([1, 2, 3, 4, 5, 6, 7]);
});

test('finds pieces by frame, and visits ranges across several pieces', () => {
  const channel = SampleChannel.fromSamples(ramp(4)).concat(
    SampleChannel.empty(),
    SampleChannel.fromSamples(ramp(4, 4)),
  );
  expect([...channel.starts]).toEqual([0, 4, 8]);
  expect([-3, 0, 3, 4, 7, 50].map((frame) => channel.pieceIndex(frame))).toEqual([0, 0, 0, 1, 1, 1]);
  const runs: [number, number[]][] = [];
  channel.forEachRun(-2, 6, (samples, frame) => runs.push([frame, [...samples]]));
  expect(runs).toEqual([
    [0, [0, 1, 2, 3]],
    [4, [4, 5]],
  ]);
});
