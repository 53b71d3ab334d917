import { describe, expect, it } from 'vitest';
import { distortion, distortionCurveTable } from '../../src/effects/catalogue/distortion';
import { guitarSuite } from '../../src/effects/catalogue/guitar-suite';
import { mastering } from '../../src/effects/catalogue/mastering';
import { effectParamVector } from '../../src/effects/chain-entry';
import type { EffectDefinition } from '../../src/effects/definition';
import { normalizeValues } from '../../src/effects/values';
import {
  applyEffect,
  dsp,
  levelAt,
  makeEffect,
  peakOf,
  pinkNoise,
  process,
  sine,
  type TestKind,
} from './test-effect';

const rate = 48000;

function run(kind: number, params: readonly number[], sound: Float32Array, data?: TestKind['data']) {
  const effect = makeEffect(kind, params, { data });
  const [left] = process(effect, [sound, sound], [8192]);
  dsp.x.fx_free(effect);
  return left;
}

function power(samples: Float32Array): number {
  return samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
}

describe('Distortion', () => {
  const curves = (positive: number, negative: number, symmetric = 0) => [12, positive, negative, symmetric];
  const end = [0, 0, 0, 0, 8000, 0.7, 100, 0];

  // The input is a sine with a peak of 1.5 after a drive of 12 dB.
  it.each([
    { name: 'Clean', shape: 0, peak: 1.5 },
    { name: 'Soft Saturate', shape: 1, peak: 0.9286 },
    { name: 'Hard Clip', shape: 2, peak: 1 },
    { name: 'Tube Warmth', shape: 3, peak: 0.7612 },
    { name: 'Diode Knee', shape: 4, peak: 0.9556 },
    { name: 'Cut Off', shape: 6, peak: 0 },
  ])('shapes each half-wave by its own curve: $name', ({ shape, peak }) => {
    const tone = sine(200, 20 * Math.log10(1.5) - 12, rate);
    const upper = run(90, [...curves(shape, 2), ...end], tone).subarray(rate / 2);
    expect(Math.max(...upper) - Math.min(...upper)).toBeCloseTo(peak + 1, 1);
    const offset = upper.reduce((sum, sample) => sum + sample, 0) / upper.length;
    expect(Math.abs(offset)).toBeLessThan(1e-4);
    const both = run(90, [...curves(shape, 2, 1), ...end], tone).subarray(rate / 2);
    expect(Math.min(...both)).toBeCloseTo(-peak, 3);
  });

  it('applies a drawn curve', () => {
    const curve = distortionCurveTable([
      { x: -60, y: -60 },
      { x: -12, y: -9 },
      { x: 0, y: -3 },
    ]);
    const data = [0, 1].map((slot) => ({ slot, values: [...curve] }));
    for (const [input, output] of [
      [-40, -38.75],
      [-12, -9],
      [-6, -6],
      [0, -3],
    ]) {
      const drawn = run(90, [0, 7, 7, 1, ...end], sine(50, input, rate), data).subarray(rate / 2);
      expect(20 * Math.log10(Math.max(...drawn))).toBeCloseTo(output, 1);
    }
  });

  it('adds no DC offset to an asymmetric waveform', () => {
    const voice = Float32Array.from({ length: rate }, (_, i) =>
      [1, 2, 3, 4, 5].reduce(
        (sum, partial) => sum + 0.1 * Math.cos((2 * Math.PI * 120 * partial * i) / rate),
        0,
      ),
    );
    const distorted = run(90, [24, 2, 2, 1, ...end], voice).subarray(rate / 2);
    expect(peakOf(distorted)).toBeGreaterThan(0.9);
    expect(Math.abs(distorted.reduce((sum, sample) => sum + sample, 0) / distorted.length)).toBeLessThan(
      1e-4,
    );
  });

  it('becomes silent at once after an asymmetric waveform', () => {
    const voice = Float32Array.from({ length: rate / 2 }, (_, i) =>
      i < rate / 4 ? 0.2 * Math.max(-0.2, Math.cos((2 * Math.PI * 120 * i) / rate)) : 0,
    );
    const distorted = run(90, [36, 2, 2, 1, ...end], voice);
    expect(peakOf(distorted.subarray(rate / 4 - 480, rate / 4))).toBeGreaterThan(0.9);
    expect(peakOf(distorted.subarray(rate / 4 + 960))).toBeLessThan(0.01);
  });

  it('adds overtones without aliasing, also at a high drive', () => {
    const distorted = run(90, [36, 2, 2, 1, ...end], sine(4999, -6, rate));
    expect(levelAt(distorted, 3 * 4999)).toBeGreaterThan(-10);
    const analyzer = dsp.analyzer(16384, 3);
    const levels = analyzer.frame(distorted.subarray(rate / 2));
    analyzer.free();
    const wrong = levels.filter((_, bin) => {
      const frequency = (bin * rate) / 16384;
      const distance = Math.abs(frequency - 4999 * Math.round(frequency / 4999));
      return distance > 100 && frequency < 20000;
    });
    expect(Math.max(...wrong)).toBeLessThan(-65);
  });

  it('preserves the waveform with smoothing over time', () => {
    const overtone = (smoothing: number) => {
      const params = [10, 1, 1, 1, 0, smoothing, ...end.slice(2)];
      return levelAt(run(90, params, sine(200, -6, rate)).subarray(rate / 2), 600);
    };
    expect(overtone(0)).toBeGreaterThan(-20);
    expect(overtone(60)).toBeLessThan(-45);
  });

  it('keeps its level while the smoothing over time changes', () => {
    const tone = sine(200, -6, rate / 2);
    for (const [from, to] of [
      [0, 60],
      [60, 0],
    ]) {
      const effect = makeEffect(90, [18, 1, 1, 1, 0, from, ...end.slice(2)]);
      process(effect, [tone, tone]);
      dsp.x.fx_set(effect, 5, to);
      const [turned] = process(effect, [tone, tone]);
      dsp.x.fx_free(effect);
      const peaks = Array.from({ length: 50 }, (_, i) => peakOf(turned.subarray(i * 240, (i + 1) * 240)));
      expect(Math.min(...peaks) / Math.max(...peaks)).toBeGreaterThan(0.98);
    }
  });
});

describe('Guitar Suite', () => {
  const guitar = (changes: Record<number, number>) =>
    [20, 1, 40, 1, 100, 0, 1500, 20, 100, 0, 1, 1, 1, 1].map((value, index) => changes[index] ?? value);

  it('only delays when all stages are bypassed', () => {
    const tone = sine(997, -6, rate / 4);
    const output = run(91, guitar({}), tone);
    output.subarray(27).forEach((sample, i) => {
      expect(Math.abs(sample - tone[i])).toBeLessThan(1e-6);
    });
  });

  it('switches a pedal with a high drive without a peak', () => {
    const noise = pinkNoise(rate / 2);
    const [on, off] = [guitar({ 1: 3, 2: 100, 11: 0 }), guitar({ 1: 3, 2: 100 })];
    const loudest = Math.max(...[on, off].map((params) => peakOf(run(91, params, noise))));
    const effect = makeEffect(91, on);
    for (const params of [on, off, on]) {
      params.forEach((value, index) => dsp.x.fx_set(effect, index, value));
      expect(peakOf(process(effect, [noise, noise])[0])).toBeLessThan(1.5 * loudest);
    }
    dsp.x.fx_free(effect);
  });

  it('raises soft notes and attenuates loud ones', () => {
    const level = (decibels: number) =>
      levelAt(run(91, guitar({ 0: 50, 10: 0 }), sine(440, decibels, rate)).subarray(rate / 2), 440) -
      decibels;
    expect(level(-40)).toBeGreaterThan(6);
    expect(level(0)).toBeLessThan(-6);
  });

  it('attenuates frequencies above the range of its cabinet', () => {
    const level = (frequency: number) =>
      levelAt(run(91, guitar({ 12: 0 }), sine(frequency, -20, rate)), frequency);
    expect(level(2500)).toBeGreaterThan(-20);
    expect(level(12000)).toBeLessThan(-45);
  });
});

describe('Mastering', () => {
  const params = (changes: Record<string, number | boolean>) =>
    effectParamVector(mastering, normalizeValues(mastering, changes));

  it('has the frequency response of its graph', () => {
    const changes = { lowShelfGain: 4, peakGain: -9, peakQ: 2, highShelfGain: 6, highShelfQ: 1.2 };
    const frequencies = [40, 100, 700, 1000, 4000, 12000];
    const drawn = mastering.response!(normalizeValues(mastering, changes), frequencies, rate);
    frequencies.forEach((frequency, i) => {
      const output = run(93, params(changes), sine(frequency, -40, rate)).subarray(rate / 2);
      expect(levelAt(output, frequency) + 40).toBeCloseTo(drawn[i], 1);
    });
  });

  it.each<{ name: string; changes: Record<string, number>; overtone: number }>([
    { name: 'exciter', changes: { exciter: 100 }, overtone: 15000 },
    { name: 'exciter with even overtones', changes: { exciter: 100, exciterMode: 2 }, overtone: 10000 },
  ])('adds overtones with its $name', ({ changes, overtone }) => {
    const tone = sine(5000, -20, rate);
    expect(levelAt(run(93, params({}), tone), overtone)).toBeLessThan(-120);
    expect(levelAt(run(93, params(changes), tone), overtone)).toBeGreaterThan(-55);
  });

  it('raises the loudness without exceeding the ceiling', () => {
    const tone = sine(100, -9, rate).map((sample, i) => sample * (i % 24000 < 12000 ? 1 : 0.1));
    const loud = run(93, params({ loudness: 100 }), tone);
    expect(power(loud)).toBeGreaterThan(4 * power(tone));
    expect(Math.max(...loud.map(Math.abs))).toBeLessThan(10 ** (-0.3 / 20) + 1e-6);
  });

  it('limits true peaks', () => {
    // A tone at a quarter of the rate whose samples all lie 3 dB below its peaks.
    const tone = Float32Array.from({ length: rate }, (_, i) => (i % 4 < 2 ? 0.5 : -0.5));
    const loud = run(93, params({ loudness: 100 }), tone).subarray(rate / 2);
    expect(peakOf(loud) * Math.SQRT2).toBeLessThan(1);
  });
});

it.each<EffectDefinition>([distortion, guitarSuite, mastering])(
  '$name is silent after the end of the sound',
  (definition) => {
    const sound = new Float32Array(rate);
    sound.set(pinkNoise(rate / 4));
    for (const { name, values } of definition.presets) {
      if (values.reverb) continue;
      const [left] = applyEffect(definition, values, [sound, sound]);
      expect(peakOf(left.subarray(0.35 * rate)), name).toBeLessThan(1e-4);
    }
  },
);

it('the Vocal Enhancer adds clarity to voices, and attenuates their range in music', () => {
  const change = (mode: number, frequency: number) =>
    levelAt(run(92, [mode, 100], sine(frequency, -20, rate)).subarray(rate / 2), frequency) + 20;
  for (const voice of [0, 1]) {
    expect(change(voice, 30)).toBeLessThan(-8);
    expect(change(voice, 4000)).toBeGreaterThan(2);
  }
  expect(change(2, 2000)).toBeLessThan(-4);
});
