import { expect, it } from 'vitest';
import { Capture } from './capture';
import type { CaptureReport } from './capture-messages';

function makeCapture() {
  const blocks: number[][][] = [];
  const peaks: number[][] = [];
  let ends = 0;
  const capture = new Capture(48000, (report: CaptureReport) => {
    if (report.type === 'data') blocks.push(report.channels.map((samples) => [...samples]));
    else if (report.type === 'meter') peaks.push(report.peak);
    else ends++;
  });
  const take = (...levels: number[]) =>
    capture.take(
      levels.map((level) => new Float32Array(128).fill(level)),
      128,
    );
  return { capture, take, blocks, peaks, ends: () => ends };
}

it('sends whole blocks while recording, and what is left at the end', () => {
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

it('loses no frame when the input falls silent or changes its channels', () => {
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

it('meters the input, recording or not, a mono one on both sides', () => {
  const { take, peaks } = makeCapture();
  take(-0.75);
  for (let i = 0; i < 12; i++) take(0.5);
  expect(peaks).toEqual([[0.75, 0.75]]);
});
