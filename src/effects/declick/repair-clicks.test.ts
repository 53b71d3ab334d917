import { describe, expect, test } from 'vitest';
import { peakOf, pinkNoise } from '../../../dsp/effects/test-effect';
import { makeDsp } from '../../../tests/built-dsp';
import { repairClicks } from './repair-clicks';

const dsp = makeDsp();
const positions = Array.from({ length: 90 }, (_, i) => 1000 + 500 * i);
const clicks = positions.map((start) => ({ start, end: start + 12, level: 10, channels: [0] }));

function repair(samples: Float32Array, found = clicks): Float32Array {
  const buffer = dsp.copyIn(samples);
  repairClicks(dsp, buffer, { channelCount: 1, clicks: found, oversample: 0.5 });
  return buffer.view().slice();
}

test('does not repair detections that are no sharper than the surrounding audio', () => {
  const hiss = pinkNoise(48_000);
  expect(repair(hiss)).toEqual(hiss);
  const clicked = hiss.slice();
  for (const position of positions) clicked[position + 6] = 0.9;
  const repaired = repair(clicked);
  expect(positions.filter((position) => repaired[position + 6] === clicked[position + 6])).toEqual([]);
});

test('the whistle of a television does not hide clicks', () => {
  const sound = pinkNoise(48_000).map(
    (sample, i) => 0.03 * sample + 0.02 * Math.sin((2 * Math.PI * 15_625 * i) / 48_000),
  );
  const clicked = sound.slice();
  for (const position of positions) {
    for (let i = 3; i < 9; i++) clicked[position + i] += 0.1 * Math.sin((Math.PI * (i - 2)) / 7) ** 2;
  }
  const repaired = repair(clicked);
  const error = (samples: Float32Array, position: number) =>
    Math.abs(samples[position + 5] - sound[position + 5]);
  expect(positions.filter((position) => error(repaired, position) > 0.5 * error(clicked, position))).toEqual(
    [],
  );
});

test.each([0.9, -0.9])(
  'a click found in one channel is also removed from the other, with a level of %f',
  (share) => {
    const sides = [pinkNoise(48_000), pinkNoise(96_000).slice(48_000)].map((hiss) =>
      hiss.map((x) => 0.02 * x),
    );
    for (const position of positions) {
      sides[0][position + 6] = 0.3;
      sides[1][position + 6] = 0.3 * share;
    }
    const buffer = dsp.copyIn(new Float32Array([...sides[0], ...sides[1]]));
    repairClicks(dsp, buffer, { channelCount: 2, clicks, oversample: 0.5 });
    const right = buffer.view().subarray(48_000);
    expect(positions.filter((position) => Math.abs(right[position + 6]) > 0.1)).toEqual([]);
  },
);

describe('clicks', () => {
  const sparse = positions.filter((_, i) => i % 2 === 0);
  const peakFrom = (samples: Float32Array, sound: Float32Array, position: number, run: number) =>
    peakOf(samples.subarray(position, position + run).map((sample, i) => sample - sound[position + i]));
  const click = (i: number, length = 15) =>
    i < length ? Math.exp((-2 * i) / length) * Math.cos(0.9 * i) : 0;

  /** The error that remains of each click after its repair, relative to the click. */
  function remainingErrors(sound: Float32Array, shape: (i: number) => number, length = 15): number[] {
    const margin = Math.floor(length / 2) + 1;
    const run = length + 2 * margin;
    const clicked = sound.slice();
    for (const position of sparse) for (let i = 0; i < 200; i++) clicked[position + margin + i] += shape(i);
    const found = sparse.map((start) => ({ start, end: start + run, level: 10, channels: [0] }));
    const repaired = repair(clicked, found);
    return sparse.map(
      (position) => peakFrom(repaired, sound, position, run) / peakFrom(clicked, sound, position, run),
    );
  }

  test.each([
    [15, 0.2, 0.5],
    [60, 0.2, 0.5],
    [15, 1, 0.8],
  ])('are removed even if they decay beyond their margins: %i samples, %d', (length, share, maxError) => {
    const hiss = pinkNoise(48_000, 3).map((sample) => 0.05 * sample);
    const ringing = (i: number) =>
      0.6 * (click(i, length) + (i < length ? 0 : share * Math.exp((length - i) / 25)));
    expect(remainingErrors(hiss, ringing, length).filter((left) => left > maxError)).toEqual([]);
  });

  test('in a voice never grow by their repair', () => {
    const voice = pinkNoise(48_000, 4).map((noise, i) => {
      const time = (i + i ** 2 / 3e6) % 317;
      return 0.002 * noise + Math.exp(-time / 35) * (0.3 * Math.sin(time / 6) + 0.15 * Math.sin(time / 2.3));
    });
    expect(remainingErrors(voice, (i) => 0.05 * click(i)).filter((left) => left > 1.2)).toEqual([]);
  });
});
