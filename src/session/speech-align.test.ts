import { expect, test } from 'vitest';
import { dtw, mapAt } from './speech/time-warp';
import { alignSpeech } from './speech-align';

const rate = 16000;

/** Synthesizes vowels of the given lengths in seconds, at a constant pitch. */
function speak(lengths: readonly number[], pitch: number): Float32Array<ArrayBuffer> {
  const ends = lengths.map((_, i) => lengths.slice(0, i + 1).reduce((sum, length) => sum + length));
  const formants = [[700, 1200], [300, 2300], [350, 900], [500, 1800], [400, 1500], [800, 1000]]; // biome-ignore format: pairs
  return Float32Array.from({ length: Math.round(ends.at(-1)! * rate) }, (_, i) => {
    const vowel = ends.findIndex((end) => i / rate < end);
    const since = i / rate - (ends[vowel - 1] ?? 0);
    const envelope = Math.min(1, since / 0.02, (lengths[vowel] - since) / 0.02);
    let sample = 0;
    for (let partial = 1; partial * pitch < 4000; partial++) {
      const level = formants[vowel % formants.length].reduce(
        (sum, formant) => sum + Math.exp(-(((partial * pitch - formant) / 150) ** 2)),
        0,
      );
      sample += level * Math.sin((2 * Math.PI * partial * pitch * i) / rate);
    }
    return 0.2 * envelope * sample;
  });
}

/** The pitch in Hz, by autocorrelation. */
function pitchOf(samples: Float32Array): number {
  const autocorrelation = (lag: number) => {
    let sum = 0;
    for (let i = lag; i < samples.length; i++) sum += samples[i] * samples[i - lag];
    return sum;
  };
  const lags = Array.from({ length: 120 }, (_, i) => 60 + i);
  return rate / lags.reduce((best, lag) => (autocorrelation(lag) > autocorrelation(best) ? lag : best));
}

const timing = [0.3, 0.2, 0.5, 0.25, 0.4, 0.3];
const otherTiming = [0.2, 0.4, 0.3, 0.5, 0.3, 0.5];

test('gives speech the timing of a reference and keeps its pitch', () => {
  const reference = speak(timing, 120);
  const unaligned = speak(otherTiming, 160);
  const { channels, map, hop } = alignSpeech([reference], [unaligned, unaligned], rate);
  expect(channels.map(({ length }) => length)).toEqual([reference.length, reference.length]);
  let [at, other] = [0, 0];
  for (const [i, length] of timing.entries()) {
    at += length;
    other += otherTiming[i];
    const join = mapAt(map, at / hop) * hop;
    expect(Math.abs(join - other)).toBeLessThan(0.03);
  }
  expect(pitchOf(channels[0].subarray(0.55 * rate, 0.95 * rate))).toBeCloseTo(160, -0.5);
});

test('returns speech unchanged when it is aligned with itself', () => {
  const speech = speak(timing, 120);
  const { channels, path } = alignSpeech([speech], [speech], rate, { precision: 'high' });
  expect(path.every(([a, b]) => a === b)).toBe(true);
  const worst = speech.reduce((max, sample, i) => Math.max(max, Math.abs(sample - channels[0][i])), 0);
  expect(worst).toBeLessThan(1e-5);
});

test('finds a warping path, and throws if the band is too narrow', () => {
  const frames = (...values: number[]) => values.map((value) => [value]);
  expect(dtw(frames(0, 1, 2, 3), frames(0, 1, 1, 1, 2, 3))).toEqual([[0, 0], [1, 1], [1, 2], [1, 3], [2, 4], [3, 5]]); // biome-ignore format: pairs
  expect(dtw([], frames(1))).toEqual([]);
  const moment = new Float32Array(1);
  const align = (seconds: number) => alignSpeech([moment], [speak([seconds], 120)], rate);
  expect(align(1).channels[0].length).toBe(1);
  expect(() => align(2)).toThrow('The alignment band is too narrow for these clips.');
});
