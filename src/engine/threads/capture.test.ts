import { expect, test } from 'vitest';
import { Capture } from './capture';
import type { CaptureReport } from './capture-messages';

function makeCapture() {
  const blocks: number[][][] = [];
  const peaks: number[][] = [];
  const begins: number[] = [];
  const arrivals: number[] = [];
  let ends = 0;
  let time = 1;
  const capture = new Capture(48000, (report: CaptureReport) => {
    if (report.type === 'data') blocks.push(report.channels.map((samples) => [...samples]));
    else if (report.type === 'meter') peaks.push(report.peak);
    else if (report.type === 'begin') begins.push(Math.round(report.time * 48_000));
    else if (report.type === 'end') ends++;
    else arrivals.push(Math.round(time * 48_000));
  });
  const take = (...levels: number[]) => {
    const channels = levels.map((level) => new Float32Array(128).fill(level));
    capture.process(channels, 128, time);
    time += 128 / 48_000;
  };
  return { capture, take, blocks, peaks, begins, arrivals, ends: () => ends };
}

test('sends whole blocks while recording, and what is left at the end', () => {
  const { capture, take, blocks, ends } = makeCapture();
  take(0.5);
  capture.record(true);
  for (let i = 0; i < 17; i++) take(0.5, 0.25);
  capture.record(false);
  capture.record(false);
  expect(blocks.map(([left, right]) => [left.length, right.length])).toEqual([[2048, 2048], [128, 128]]); // biome-ignore format: pairs
  expect(blocks[1].map((samples) => samples[0])).toEqual([0.5, 0.25]);
  expect(ends()).toBe(1);
});

test('loses no frame when the input falls silent or changes its channels', () => {
  const { capture, take, blocks } = makeCapture();
  capture.record(true);
  take(0.5);
  take();
  take(0.5, 0.25);
  take();
  capture.record(false);
  expect(
    blocks.map((channels) => channels.map((samples) => [samples[0], samples[128], samples.length])),
  ).toEqual([
    [[0.5, 0, 256]],
    [
      [0.5, 0, 256],
      [0.25, 0, 256],
    ],
  ]);
});

test('records what the device hears from one command to the other, when its input is late', () => {
  const { capture, take, blocks, begins, ends } = makeCapture();
  // The first one goes by before the device has started.
  for (const levels of [[], [0], [], []]) take(...levels);
  capture.record(true);
  for (const level of [0.1, 0.2, 0.3, 0.4]) take(level);
  capture.record(false);
  take(0.5);
  expect(ends()).toBe(0);
  for (const level of [0.6, 0.7]) take(level);
  const levels = blocks[0][0].filter((_, i) => i % 128 === 0).map((level) => level.toFixed(1));
  expect([levels, blocks.length, ends()]).toEqual([['0.3', '0.4', '0.5', '0.6'], 1, 1]);
  expect(begins).toEqual([48_000 + 4 * 128]);
});

test('delivers all at once when its input is closed', () => {
  const { capture, take, blocks, ends } = makeCapture();
  take(0);
  take();
  capture.record(true);
  take(0.1);
  take(0.2);
  capture.record(false);
  capture.close();
  expect([blocks[0][0].length, ends()]).toEqual([128, 1]);
});

test('tells once when the device begins to deliver', () => {
  const { take, arrivals } = makeCapture();
  for (const levels of [[], [], [0], [], [0.5]]) take(...levels);
  expect(arrivals).toEqual([48_000 + 2 * 128]);
});

test('meters the input, recording or not, a mono one on both sides', () => {
  const { take, peaks } = makeCapture();
  take(-0.75);
  for (let i = 0; i < 12; i++) take(0.5);
  expect(peaks).toEqual([[0.75, 0.75]]);
});
