import { expect, test } from 'vitest';
import { analyzeMusic } from './analysis';
import { beatPeriod, findBeats } from './beats';
import { renderBand } from './test-music';

/** Beats over 30 seconds, at a tempo that can depend on the time. */
function beatsAt(tempo: (seconds: number) => number): number[] {
  const beats = [0.4];
  while (beats.at(-1)! < 30) beats.push(beats.at(-1)! + 60 / tempo(beats.at(-1)!));
  return beats;
}

test.each([
  ['a steady tempo', 48000, () => 93.5, 93.5, 0.05],
  ['a tempo that drifts by 8 % both ways', 44100, (t: number) => 100 * (1 + 0.08 * Math.sin(t / 5)), 100, 5],
  ['a tempo that rises by a fifth, at a high rate', 96000, (t: number) => 100 + (20 * t) / 30, 110, 5],
])('finds beats at %s', async (_, rate, tempo, bpm, tolerance) => {
  const beats = beatsAt(tempo);
  const song = renderBand(beats, rate);
  const read = (from: number, to: number) => [song.subarray(from, to), song.subarray(from, to)];
  const analysis = await analyzeMusic({ rate, length: song.length, read });
  const found = [...analysis.beats].map((frame) => frame / rate);
  const hits = beats.filter((beat) => found.some((other) => Math.abs(other - beat) < 0.07));
  expect(hits.length / beats.length).toBeGreaterThan(0.95);
  expect(found.length / beats.length).toBeCloseTo(1, 1);
  expect(Math.abs(analysis.bpm - bpm)).toBeLessThan(tolerance);
  expect(analysis.period).toBeCloseTo((60 * rate) / analysis.bpm);
});

test.each([40, 50, 62.5])('finds syncopated beats of 50 frames from an estimate of %d', (period) => {
  const strokes = 'x..xx..xx..xx..x';
  const bar = [...strokes].flatMap((stroke, i) => (stroke === 'x' ? [{ at: 12.5 * i, i }] : []));
  const envelope = new Float32Array(8000);
  for (let start = 0; start < envelope.length; start += 200) {
    for (const { at, i } of bar) envelope[start + Math.round(at)] = i % 4 === 0 ? 4 : 3;
  }
  const beats = findBeats(envelope, period);
  expect(beats.filter((frame) => Math.min(frame % 50, 50 - (frame % 50)) < 4).length).toBeGreaterThan(150);
});

test('stays on the beat while off-beats are louder', () => {
  const period = 43.3;
  const envelope = new Float32Array(10_000);
  for (let half = 0; half * period < 2 * envelope.length; half++) {
    const offBeatsAreLouder = half > 150 && half < 270;
    envelope[Math.round((half * period) / 2)] = (half % 2 === 1) === offBeatsAreLouder ? 5 : 3;
  }
  const beats = findBeats(envelope, period);
  expect(beats.length).toBeGreaterThanOrEqual(230);
  for (const frame of beats) expect(Math.abs(frame / period - Math.round(frame / period))).toBeLessThan(0.05);
});

test('finds at most one beat in a sound shorter than a beat', () => {
  for (const length of [1, 5, 20]) expect(findBeats(new Float32Array(length), 43.3).length).toBeLessThan(2);
});

test('computes a fractional beat period, even if the first and the last beat are off', () => {
  const beats = Array.from({ length: 60 }, (_, i) => Math.round(36.6 * i));
  beats[0] -= 4;
  beats[59] += 4;
  expect(beatPeriod(beats.toSpliced(20, 1))).toBeCloseTo(36.6, 1);
});

test.each([0, 100, 48000])('analyzes %i silent frames', async (length) => {
  const read = (from: number, to: number) => [new Float32Array(to - from)];
  const { beats, timbre, chroma } = await analyzeMusic({ rate: 48000, length, read });
  expect([...timbre, ...chroma].every(Number.isFinite)).toBe(true);
  expect(beats.every((beat) => beat >= 0)).toBe(true);
});
