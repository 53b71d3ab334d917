/*
 * Checks tone and noise synthesis against values that follow from formulas: single samples, peaks,
 * means, zero crossings and spectral slopes. The cases spread a shared one-second spec at 48 kHz
 * and override a few settings, so the expected numbers build on that base. A peak of 0.501187 is
 * -6 dB and 0.251189 is -12 dB. The spectrum test also needs the built DSP module.
 */
import { describe, expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import { noiseSpectrum, synthesizeNoise } from './noise';
import { synthesizeTone, type ToneSpec } from './tone';

const rate = 48000;
const tone: ToneSpec = {
  rate,
  frames: rate,
  base: 440,
  modulateBy: 0,
  modFreq: 1,
  components: [1],
  multipliers: [1],
  waveform: 'sine',
  symmetry: 0.5,
  volumeDb: -6,
};
const mean = (samples: Float32Array) => samples.reduce((sum, sample) => sum + sample, 0) / samples.length;
const peak = (samples: Float32Array) => samples.reduce((max, sample) => Math.max(max, Math.abs(sample)), 0);

describe('tones', () => {
  test('have the exact phase and level', () => {
    const samples = synthesizeTone(tone);
    // Frame 27 has the phase 27 * 440 / 48000 = 0.2475, just before the crest: sin(2π * 0.2475) =
    // 0.999877, times 0.501187 is 0.501125.
    expect(samples[27]).toBeCloseTo(0.501125, 6);
    expect(peak(samples)).toBeCloseTo(0.501187, 5);
    // A start at -270 degrees equals one at 90 degrees, so the first sample is the crest.
    const quadrature = synthesizeTone({ ...tone, base: 1000, volumeDb: -12, startPhase: -270 });
    expect(quadrature[0]).toBeCloseTo(0.251189, 6);
    // The wave is high for 0.1 of the period and low for 0.9, so the mean is (0.1 - 0.9) *
    // 0.251189 = -0.20095.
    const pulses = synthesizeTone({ ...tone, base: 100, waveform: 'square', symmetry: 0.1, volumeDb: -12 });
    expect(mean(pulses)).toBeCloseTo(-0.20095, 4);
  });

  test('omit components above half the sample rate, and sweep logarithmically or linearly', () => {
    // 440 Hz * 64 = 28160 Hz is above 24000 Hz, so the second component drops out. The first keeps
    // its half of the level and isn't scaled up.
    const high = { ...tone, components: [0.5, 0.5], multipliers: [1, 64] };
    expect(peak(synthesizeTone(high))).toBeCloseTo(0.501187 / 2, 4);
    expect(peak(synthesizeTone({ ...tone, components: [0, 0] }))).toBe(0);
    const end = { base: 20000, modulateBy: 0, modFreq: 1 };
    const crossings = (curve: 'log' | 'linear') => {
      const samples = synthesizeTone({ ...tone, base: 20, sweep: { ...end, curve } });
      const middle = samples.subarray(rate / 2 - 480, rate / 2 + 480);
      return middle.filter((sample, i) => i > 0 && sample >= 0 && middle[i - 1] < 0).length;
    };
    // Around the middle, where the tone is at 632 Hz or at 10010 Hz, in 20 ms.
    expect(crossings('log')).toBeCloseTo(632 * 0.02, -0.5);
    expect(crossings('linear')).toBeCloseTo(10010 * 0.02, -1);
  });
});

describe('noise', () => {
  const spec = { frames: rate, channels: 2, volumeDb: -6 } as const;

  test('is reproducible, has the given volume, and relates its channels by the style', () => {
    const [left, right] = synthesizeNoise({ ...spec, seed: 5 });
    expect(synthesizeNoise({ ...spec, seed: 5 })[1]).toEqual(right);
    expect(right).not.toEqual(left);
    expect(Math.max(peak(left), peak(right))).toBeCloseTo(0.501187, 5);
    // The noise cancels in the sum of the two channels, which leaves twice the offset: 2 * 0.5 *
    // 0.501187.
    const [one, inverse] = synthesizeNoise({ ...spec, style: 'inverse', dcOffset: 0.5 });
    expect(one[100] + inverse[100]).toBeCloseTo(0.501187, 5);
    // 500 microseconds at 48 kHz are exactly 24 frames, so nothing is interpolated and the samples
    // are equal.
    const [first, later] = synthesizeNoise({ ...spec, style: 'spatial', delayUs: 500 });
    expect(later.subarray(24)).toEqual(first.subarray(0, rate - 24));
  });

  test('has the spectrum of its colour', () => {
    const dsp = makeDsp();
    const slope = (color: 'white' | 'pink' | 'brown') => {
      const { freqs, db } = noiseSpectrum(dsp, { color, intensity: 1, rate });
      const level = (frequency: number) => {
        const near = db.filter((_, i) => Math.abs(Math.log2(freqs[i] / frequency)) < 0.5);
        return near.reduce((sum, value) => sum + value, 0) / near.length;
      };
      // 500 to 8000 Hz spans four octaves, so the result is in dB per octave.
      return (level(8000) - level(500)) / 4;
    };
    expect(slope('white')).toBeCloseTo(0, 0);
    expect(slope('pink')).toBeCloseTo(-3, 0);
    expect(slope('brown')).toBeCloseTo(-6, 0);
  });
});
