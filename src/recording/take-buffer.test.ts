import { expect, test } from 'vitest';
import { blockFrames, type SampleChannel } from '../audio/samples';
import { TakeBuffer } from './take-buffer';

/** A ramp in steps of 1, so that lost and repeated frames show. */
const ramp = (from: number, frames: number) => Float32Array.from({ length: frames }, (_, i) => from + i);
const isRamp = (channel: SampleChannel, from: number) =>
  channel.toArray().every((sample, i) => sample === from + i);

test('keeps every frame once, and does not change channels that it has returned', () => {
  const take = new TakeBuffer(1);
  const frames = 3 * blockFrames + 100;
  for (let at = 0; at < frames; at += 2048) take.append([ramp(at, Math.min(2048, frames - at))]);
  const [early] = take.toChannels();
  take.append([ramp(frames, 5000)]);
  const [late] = take.toChannels();
  expect([early.length, late.length, take.length]).toEqual([frames, frames + 5000, frames + 5000]);
  expect([isRamp(early, 0), isRamp(late, 0)]).toEqual([true, true]);
  expect(late.pieces[2].block).toBe(early.pieces[2].block);
});

test('drops the latency and frames beyond the limit, across blocks', () => {
  const take = new TakeBuffer(1, { skip: 4800, limit: 1000 });
  const kept = [0, 2048, 4096, 6144].map((at) => take.append([ramp(at, 2048)]));
  expect(kept).toEqual([0, 0, 1000, 0]);
  expect(take.full).toBe(true);
  expect(isRamp(take.toChannels()[0], 4800)).toBe(true);
});

test.each([
  ['mono for stereo', [[0.5]], [[0.5], [0.5]]],
  ['stereo for mono', [[0.5], [-0.25]], [[0.125]]],
  ['stereo for three', [[0.5], [-0.25]], [[0.5], [-0.25], [-0.25]]],
])('fits the input to its channels: %s', (_, input, expected) => {
  const take = new TakeBuffer(expected.length);
  take.append(input.map((samples) => Float32Array.from(samples)));
  take.append([]);
  expect(take.toChannels().map((channel) => [...channel.toArray()])).toEqual(expected);
  expect(take.peak).toBe(Math.max(...expected.flat()));
});
