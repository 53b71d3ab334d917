import { expect, test } from 'vitest';
import { SampleChannel } from '../samples';
import { columnPeaks, getBlockPeaks, PeakBudget } from './peaks';

function noise(length: number, seed = 1): Float32Array {
  let state = seed;
  return Float32Array.from({ length }, () => {
    state = (state * 48271) % 2147483647;
    return (state / 2147483647) * 2 - 1;
  });
}

/** Pieces of several blocks, cut and moved as edits leave them. */
function editedChannel(): SampleChannel {
  const whole = SampleChannel.fromSamples(noise(200_000));
  const other = SampleChannel.fromSamples(noise(30_000, 7));
  return whole
    .splice(1000, 70_001, other.slice(11, 20_000))
    .splice(5, 6)
    .concat(SampleChannel.silence(70_000));
}

function scanByHand(channel: SampleChannel, start: number, framesPerColumn: number, columns: number) {
  const samples = channel.toArray();
  return Float32Array.from(
    Array.from({ length: columns }, (_, column) => {
      const from = Math.floor(start + column * framesPerColumn);
      const to = Math.max(from + 1, Math.floor(start + (column + 1) * framesPerColumn));
      const inside = samples
        .subarray(Math.max(0, from), Math.max(0, to))
        .filter((value) => !Number.isNaN(value));
      if (inside.length === 0) return [Number.NaN, Number.NaN];
      return [inside.reduce((a, b) => Math.min(a, b)), inside.reduce((a, b) => Math.max(a, b))];
    }).flat(),
  );
}

test.each([0.3, 1, 1.7, 255, 511, 512, 513.4, 4097, 8191, 8192, 8193.5, 70_000, 300_000])(
  'columns of %d frames show what a scan of all samples finds',
  (framesPerColumn) => {
    const channel = editedChannel();
    const columns = Math.min(500, Math.ceil(channel.length / framesPerColumn) + 4);
    for (const start of [-1.5 * framesPerColumn, 0, 1234.5, channel.length - 3.2 * framesPerColumn]) {
      expect(columnPeaks(channel, start, framesPerColumn, columns)).toEqual(
        scanByHand(channel, start, framesPerColumn, columns),
      );
    }
  },
);

test('samples that are not numbers do not spoil a column, and nothing else makes an empty one', () => {
  const samples = noise(20_000).fill(Number.NaN, 5000, 15_000);
  const channel = SampleChannel.fromSamples(samples);
  for (const framesPerColumn of [100, 2500, 10_000]) {
    const columns = 20_000 / framesPerColumn;
    expect(columnPeaks(channel, 0, framesPerColumn, columns)).toEqual(
      scanByHand(channel, 0, framesPerColumn, columns),
    );
  }
  expect(columnPeaks(SampleChannel.empty(), 0, 600, 3)).toEqual(new Float32Array(6).fill(Number.NaN));
});

test('a block has a pair for every 256 and every 4096 samples, short groups too', () => {
  const [{ block }] = SampleChannel.fromSamples(noise(4200)).pieces;
  const { fine, coarse } = getBlockPeaks(block);
  expect([fine.length, coarse.length]).toEqual([34, 4]);
  expect(getBlockPeaks(block).fine).toBe(fine);
});

test('without time left, columns wait for a later frame, unless their peaks are there', () => {
  const channel = SampleChannel.fromSamples(noise(3 * 65536));
  getBlockPeaks(channel.pieces[1].block);
  const late = new PeakBudget(-1);
  const pairs = columnPeaks(channel, 0, 65536, 3, undefined, late);
  expect(late.exceeded).toBe(true);
  expect([...pairs].map(Number.isNaN)).toEqual([true, true, false, false, true, true]);
  const enough = new PeakBudget(1000);
  expect(columnPeaks(channel, 0, 65536, 3, undefined, enough)).toEqual(columnPeaks(channel, 0, 65536, 3));
  expect(enough.exceeded).toBe(false);
});
