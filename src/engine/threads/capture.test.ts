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
  const processBlock = (...levels: number[]) => {
    const channels = levels.map((level) => new Float32Array(128).fill(level));
    capture.process(channels, 128, time);
    time += 128 / 48_000;
  };
  return { capture, processBlock, blocks, peaks, begins, arrivals, ends: () => ends };
}

test('sends whole blocks while recording, and the rest at the end', () => {
  const { capture, processBlock, blocks, ends } = makeCapture();
  processBlock(0.5);
  capture.record(true);
  for (let i = 0; i < 17; i++) processBlock(0.5, 0.25);
  capture.record(false);
  capture.record(false);
  expect(blocks.map(([left, right]) => [left.length, right.length])).toEqual([[2048, 2048], [128, 128]]); // biome-ignore format: pairs
  expect(blocks[1].map((samples) => samples[0])).toEqual([0.5, 0.25]);
  expect(ends()).toBe(1);
});

test('records without gaps if the input is disconnected or changes its channels', () => {
  const { capture, processBlock, blocks } = makeCapture();
  capture.record(true);
  processBlock(0.5);
  processBlock();
  processBlock(0.5, 0.25);
  processBlock();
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

test('compensates the delay of the input at both ends of a recording', () => {
  const { capture, processBlock, blocks, begins, ends } = makeCapture();
  // The delay only counts after the first input.
  for (const levels of [[], [0], [], []]) processBlock(...levels);
  capture.record(true);
  for (const level of [0.1, 0.2, 0.3, 0.4]) processBlock(level);
  capture.record(false);
  processBlock(0.5);
  expect(ends()).toBe(0);
  for (const level of [0.6, 0.7]) processBlock(level);
  const levels = blocks[0][0].filter((_, i) => i % 128 === 0).map((level) => level.toFixed(1));
  expect([levels, blocks.length, ends()]).toEqual([['0.3', '0.4', '0.5', '0.6'], 1, 1]);
  expect(begins).toEqual([48_000 + 4 * 128]);
});

test('ends a recording at once when the input is closed', () => {
  const { capture, processBlock, blocks, ends } = makeCapture();
  processBlock(0);
  processBlock();
  capture.record(true);
  processBlock(0.1);
  processBlock(0.2);
  capture.record(false);
  capture.close();
  expect([blocks[0][0].length, ends()]).toEqual([128, 1]);
});

test('reports the first input once', () => {
  const { processBlock, arrivals } = makeCapture();
  for (const levels of [[], [], [0], [], [0.5]]) processBlock(...levels);
  expect(arrivals).toEqual([48_000 + 2 * 128]);
});

test('meters the input without a recording, too, and mono on both sides', () => {
  const { processBlock, peaks } = makeCapture();
  processBlock(-0.75);
  for (let i = 0; i < 12; i++) processBlock(0.5);
  expect(peaks).toEqual([[0.75, 0.75]]);
});
