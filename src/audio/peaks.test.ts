import { afterEach, expect, test } from 'vitest';
import { makeDsp } from '../../tests/built-dsp';
import { scanColumns } from './column-scan';
import { createDspScan } from './dsp-scan';
import { columnPeaks, getBlockPeaks, PeakBudget, setColumnScan } from './peaks';
import { SampleChannel } from './samples';

const scans = { 'JavaScript scan': scanColumns, 'DSP scan': createDspScan(makeDsp()) };
afterEach(() => setColumnScan(scanColumns));

function noise(length: number, seed = 1): Float32Array {
  let state = seed;
  return Float32Array.from({ length }, () => {
    state = (state * 48271) % 2147483647;
    return (state / 2147483647) * 2 - 1;
  });
}

/** A channel of many pieces, as after edits. */
function editedChannel(): SampleChannel {
  const whole = SampleChannel.fromSamples(noise(200_000));
  const other = SampleChannel.fromSamples(noise(30_000, 7));
  return whole
    .splice(1000, 70_001, other.slice(11, 20_000))
    .splice(5, 6)
    .concat(SampleChannel.silence(70_000));
}

/** The reference implementation: checks every sample. */
function referencePeaks(channel: SampleChannel, start: number, framesPerColumn: number, columns: number) {
  const samples = channel.toArray();
  const pairs = new Float32Array(columns * 2).fill(Number.NaN);
  for (let column = 0; column < columns; column++) {
    const from = Math.floor(start + column * framesPerColumn);
    const to = Math.max(from + 1, Math.floor(start + (column + 1) * framesPerColumn));
    let [low, high] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
    for (let i = Math.max(0, from); i < Math.min(to, samples.length); i++) {
      if (samples[i] < low) low = samples[i];
      if (samples[i] > high) high = samples[i];
    }
    if (low <= high) pairs.set([low, high], column * 2);
  }
  return pairs;
}

const columnWidths = [0.3, 1, 1.7, 255, 511, 512, 513.4, 4097, 8191, 8192, 8193.5, 70_000, 300_000];

test.each(Object.entries(scans))('the %s finds the peaks of columns of any width', (_, scan) => {
  setColumnScan(scan);
  const channel = editedChannel();
  for (const width of columnWidths) {
    const columns = Math.min(300, Math.ceil(channel.length / width) + 4);
    for (const start of [-1.5 * width, 0, 1234.5, channel.length - 3.2 * width]) {
      expect(columnPeaks(channel, start, width, columns)).toEqual(
        referencePeaks(channel, start, width, columns),
      );
    }
  }
});

test.each(Object.entries(scans))('the %s ignores NaN', (_, scan) => {
  setColumnScan(scan);
  const channel = SampleChannel.fromSamples(noise(20_000).fill(Number.NaN, 5000, 15_000));
  for (const framesPerColumn of [100, 2500, 10_000]) {
    const columns = 20_000 / framesPerColumn;
    expect(columnPeaks(channel, 0, framesPerColumn, columns)).toEqual(
      referencePeaks(channel, 0, framesPerColumn, columns),
    );
  }
});

test('caches the peaks of every 256 and every 4096 samples of a block', () => {
  const [{ block }] = SampleChannel.fromSamples(noise(4200)).pieces;
  const { fine, coarse } = getBlockPeaks(block);
  expect([fine.length, coarse.length]).toEqual([34, 4]);
  expect(getBlockPeaks(block).fine).toBe(fine);
});

test('beyond the time budget, only columns with cached peaks are returned', () => {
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
