import { describe, expect, it } from 'vitest';
import { deesser } from '../../src/effects/catalogue/deesser';
import { dynamics } from '../../src/effects/catalogue/dynamics';
import { dynamicsProcessing } from '../../src/effects/catalogue/dynamics-processing';
import { hardLimiter } from '../../src/effects/catalogue/hard-limiter';
import { loudnessMaximizer } from '../../src/effects/catalogue/loudness-maximizer';
import { multibandCompressor } from '../../src/effects/catalogue/multiband-compressor';
import { singleBandCompressor } from '../../src/effects/catalogue/single-band-compressor';
import { speechVolumeLeveler } from '../../src/effects/catalogue/speech-volume-leveler';
import { tubeCompressor } from '../../src/effects/catalogue/tube-compressor';
import type { EffectDefinition } from '../../src/effects/definition';
import type { EffectValues } from '../../src/effects/params';
import { normalizeValues } from '../../src/effects/values';
import {
  applyEffect,
  clickAt,
  dsp,
  levelAt,
  makeEffect,
  peakOf,
  pinkNoise,
  process,
  responseAt,
  rmsOf,
  sine,
} from './test-effect';

const rate = 48000;
const decibels = (gain: number) => 20 * Math.log10(gain + 1e-12);

const apply = (definition: EffectDefinition, values: EffectValues, left: Float32Array, right = left) =>
  applyEffect(definition, values, [left, right]);

/** The distortion of a tone relative to it, in dB. */
function distortion(samples: Float32Array, frequency: number): number {
  const step = (2 * Math.PI * frequency) / rate;
  const window = samples.map((_, i) => Math.sin((Math.PI * i) / samples.length) ** 4);
  let re = 0;
  let im = 0;
  let weights = 0;
  samples.forEach((sample, i) => {
    re += 2 * window[i] * sample * Math.cos(step * i);
    im += 2 * window[i] * sample * Math.sin(step * i);
    weights += window[i];
  });
  const tone = samples.map((_, i) => (re * Math.cos(step * i) + im * Math.sin(step * i)) / weights);
  const residual = samples.map((sample, i) => window[i] * (sample - tone[i]));
  return decibels(rmsOf(residual) / rmsOf(tone.map((sample, i) => sample * window[i])));
}

describe.each<[EffectDefinition, EffectValues]>([
  [singleBandCompressor, {}],
  [dynamics, { expOn: true, limOn: true }],
  [dynamicsProcessing, {}],
  [tubeCompressor, { drive: 0 }],
  [hardLimiter, { inputBoost: 16 }],
])('$name', (definition, values) => {
  it.each([60, 997, 12_000])('applies its curve to a tone of %i Hz without distortion', (frequency) => {
    const [output] = apply(definition, values, sine(frequency, -10, rate * 2));
    const settled = output.subarray(rate);
    const expected = definition.transfer!(normalizeValues(definition, values), -10);
    expect(Math.abs(levelAt(settled, frequency) - expected)).toBeLessThan(0.1);
    expect(distortion(settled, frequency)).toBeLessThan(-75);
  });
});

describe('a compressor', () => {
  const change = (input: Float32Array, output: Float32Array, ms: number) => {
    const part = (samples: Float32Array) => samples.subarray(ms * 48, ms * 48 + 96);
    return decibels(rmsOf(part(output)) / rmsOf(part(input)));
  };

  it('has its attack and release time as time constants', () => {
    const input = sine(1000, -10, rate);
    const softer = input.map((sample, i) => (i < rate / 2 ? sample : sample / 10));
    const [output] = apply(singleBandCompressor, { attack: 50, release: 200 }, softer);
    expect(change(softer, output, 50)).toBeCloseTo(-7.5 * (1 - 1 / Math.E), 0);
    expect(change(softer, output, 499)).toBeCloseTo(-7.5, 1);
    expect(change(softer, output, 710)).toBeCloseTo(-7.5 / Math.E, 0);
  });

  it('ignores clicks that are much shorter than its attack', () => {
    const input = sine(1000, -30, rate / 2).map((sample, i) => (i >= 12_000 && i < 12_024 ? 1 : sample));
    const [output] = apply(singleBandCompressor, { attack: 20 }, input);
    expect(change(input, output, 255)).toBeGreaterThan(-1.5);
    expect(peakOf(output)).toBeGreaterThan(0.8);
  });

  it('reduces linked channels alike', () => {
    const loud = sine(1000, -10, rate / 2);
    const soft = sine(1000, -40, rate / 2);
    const levelOf = ([, right]: Float32Array[]) => levelAt(right.subarray(rate / 4), 1000);
    expect(levelOf(apply(singleBandCompressor, {}, loud, soft))).toBeCloseTo(-47.5, 1);
    expect(levelOf(apply(singleBandCompressor, { link: false }, loud, soft))).toBeCloseTo(-40, 1);
  });
});

describe('Dynamics', () => {
  it('limits all samples to the threshold, also the first', () => {
    const noise = pinkNoise(rate).map((sample, i) => (i % 5000 < 40 ? 4 : 1) * sample);
    const values = { compOn: false, limOn: true, limThreshold: -15 };
    expect(decibels(peakOf(apply(dynamics, values, noise)[0]))).toBeLessThan(-14.999);
  });

  it('closes its gate after the hold time, and opens it at once', () => {
    const tone = sine(1000, -20, rate).map((sample, i) =>
      i < rate / 4 || i > rate / 2 ? sample : sample / 100,
    );
    const values = { compOn: false, gateOn: true, gateHold: 100, gateRelease: 10, gateAttack: 1 };
    const [output] = apply(dynamics, values, tone);
    const level = (ms: number) => decibels(rmsOf(output.subarray(ms * 48, ms * 48 + 480)));
    expect(level(340)).toBeCloseTo(-63, 0);
    expect(level(480)).toBeLessThan(-110);
    expect(level(505)).toBeCloseTo(-23, 0);
  });
});

describe('the Multiband Compressor', () => {
  const bands = [1, 2, 3, 4];
  const all = (values: Record<string, number | boolean>) =>
    Object.fromEntries(
      bands.flatMap((band) => Object.entries(values).map(([id, value]) => [`band${band}${id}`, value])),
    );

  it.each([
    [120, 2000, 10_000],
    [9000, 300, 300],
  ])('has a flat sum with crossovers at %i, %i and %i Hz', (xover1, xover2, xover3) => {
    const values = { xover1, xover2, xover3, limiter: false, ...all({ Ratio: 1 }) };
    const [answer] = apply(multibandCompressor, values, clickAt(0, rate / 2));
    for (const frequency of [40, 120, 300, 700, 2000, 5000, 9000, 18_000]) {
      expect(responseAt(answer, frequency), `${frequency} Hz`).toBeCloseTo(0, 2);
    }
  });

  it('solos and bypasses bands', () => {
    const tones = [50, 600].map((frequency) => sine(frequency, -12, rate));
    const input = tones[0].map((sample, i) => sample + tones[1][i]);
    const levels = (values: EffectValues) => {
      const [output] = apply(multibandCompressor, values, input);
      return [50, 600].map((frequency) => Math.round(levelAt(output.subarray(rate / 2), frequency)));
    };
    expect(levels({ band1Bypass: true, band2Threshold: -30, band2Ratio: 3 })).toEqual([-12, -24]);
    expect(levels({ band2Solo: true, band2Ratio: 1 })[0]).toBeLessThan(-40);
  });

  it.each([true, false])('raises peaks to the margin, brick wall %s', (brickwall) => {
    const values = { ...all({ Ratio: 1 }), limThreshold: -20, limMargin: -3, limAttack: 0.1, brickwall };
    const tone = sine(997, -15, rate);
    const peak = decibels(peakOf(apply(multibandCompressor, values, tone)[0].subarray(rate / 2)));
    expect(peak).toBeCloseTo(-3, 1);
    const soft = apply(
      multibandCompressor,
      values,
      tone.map((sample) => sample / 10),
    )[0];
    expect(levelAt(soft.subarray(rate / 2), 997)).toBeCloseTo(-35 + 17, 1);
  });
});

describe('the Tube-modeled Compressor', () => {
  const overtones = (values: EffectValues, frequency: number) => {
    const [output] = apply(tubeCompressor, { ratio: 1, ...values }, sine(frequency, -12, rate));
    return (times: number) => levelAt(output.subarray(rate / 2), times * frequency) + 12;
  };

  it('adds odd overtones by the drive, and even ones by the character', () => {
    const even = overtones({ drive: 12, character: 0 }, 500);
    expect(even(3)).toBeGreaterThan(-35);
    expect(even(2)).toBeLessThan(-100);
    expect(overtones({ drive: 12, character: 50 }, 500)(2)).toBeGreaterThan(-30);
    expect(overtones({ drive: 3, character: 50 }, 500)(3)).toBeLessThan(-50);
  });

  it('keeps aliasing low', () => {
    const levelOf = overtones({ drive: 12, character: 50 }, 7000);
    for (const times of [4, 5, 6]) expect(levelOf(48 / 7 - times), `overtone ${times}`).toBeLessThan(-55);
  });
});

describe('the DeEsser', () => {
  const voice = sine(300, -12, rate);
  const ess = sine(6300, -15, rate).map((sample, i) => (i > rate / 2 ? sample : 0));
  const input = voice.map((sample, i) => sample + ess[i]);
  const levels = (values: EffectValues) => {
    const [output] = apply(deesser, values, input);
    return [300, 6300].map((frequency) => Math.round(levelAt(output.subarray(0.6 * rate), frequency)));
  };

  it('attenuates the band or the whole sound, up to the maximum reduction', () => {
    expect(levels({})).toEqual([-12, -27]);
    expect(levels({ mode: 0 })).toEqual([-24, -27]);
    expect(levels({ threshold: -20 })).toEqual([-12, -20]);
    expect(levels({ threshold: 0 })).toEqual([-12, -15]);
  });

  it('separates the input into sibilance and the rest', () => {
    const [output] = apply(deesser, {}, input);
    const [taken] = apply(deesser, { sibilanceOnly: true }, input);
    expect(peakOf(input.map((sample, i) => sample - output[i] - taken[i]))).toBeLessThan(1e-6);
    expect(output.subarray(4800, rate / 2)).toEqual(input.subarray(4800, rate / 2));
  });
});

describe('the Speech Volume Leveler', () => {
  /** Syllables of a quarter of a second with short pauses between them. */
  const speech = (level: number, seconds: number) =>
    sine(400, level, seconds * rate).map((sample, i) => (i % 12_000 < 8000 ? sample : sample / 300));
  const lastSecond = (samples: Float32Array) => decibels(peakOf(samples.subarray(-rate)));

  it('brings speech to the target level within its limits', () => {
    const levelOf = (level: number, values: EffectValues = {}) =>
      lastSecond(apply(speechVolumeLeveler, { amount: 100, ...values }, speech(level, 8))[0]);
    // The target level refers to the mean power.
    expect(Math.abs(levelOf(-25) + 15)).toBeLessThan(1);
    expect(Math.abs(levelOf(-5) + 15)).toBeLessThan(1);
    expect(Math.abs(levelOf(-25, { amount: 50 }) + 20)).toBeLessThan(1);
    expect(Math.abs(levelOf(-25, { maxBoost: 4 }) + 21)).toBeLessThan(0.5);
  });

  it('keeps a loud word after soft ones within full scale', () => {
    const words = speech(-30, 8).map((sample, i) => (i > 6 * rate ? 20 * sample : sample));
    const [output] = apply(speechVolumeLeveler, { amount: 100 }, words);
    expect(peakOf(output.subarray(5 * rate, 6 * rate))).toBeGreaterThan(0.1);
    expect(peakOf(output)).toBeLessThanOrEqual(1);
  });

  it('resumes the former gain after a long pause, also after a breath', () => {
    const breath = pinkNoise(0.4 * rate).map((sample) => 0.01 * sample);
    const difference = (level: number, before: Float32Array) => {
      const input = speech(level, 10).fill(0, 4 * rate, 6 * rate);
      input.set(before, 6 * rate - before.length);
      const [output] = apply(speechVolumeLeveler, { amount: 100 }, input);
      const levelOf = (second: number) =>
        decibels(peakOf(output.subarray(second * rate, (second + 0.25) * rate)));
      return levelOf(6) - levelOf(9.5);
    };
    expect(Math.abs(difference(-30, new Float32Array(0)))).toBeLessThan(1);
    expect(Math.abs(difference(-15, breath))).toBeLessThan(2);
  });

  it('raises the background only if asked', () => {
    const hum = sine(100, -55, 10 * rate).map(
      (sample, i) => sample + (i < 4 * rate ? 0.05 * Math.sin(i / 20) : 0),
    );
    const values = { gate: false, dynamicRange: 30 };
    const levelOf = (more: EffectValues) =>
      lastSecond(apply(speechVolumeLeveler, { ...values, ...more }, hum)[0]);
    expect(Math.abs(levelOf({}) + 55)).toBeLessThan(0.5);
    expect(levelOf({ boostLow: true })).toBeGreaterThan(-45);
    expect(levelOf({ gate: true })).toBeLessThan(-65);
  });
});

describe('the Loudness Maximizer', () => {
  it('raises quiet passages, but neither loud ones nor noise', () => {
    const lift = (level: number) => {
      const values = { inputBoost: 0, lowBoost: 100 };
      const [output] = apply(loudnessMaximizer, values, sine(997, level, 3 * rate));
      return levelAt(output.subarray(2 * rate), 997) - level;
    };
    expect(lift(-10)).toBeCloseTo(0, 1);
    expect(lift(-45)).toBeCloseTo(12, 1);
    expect(lift(-90)).toBeCloseTo(0, 1);
  });

  it('limits true peaks', () => {
    // Each sample is 3 dB below the peaks of this tone.
    const tone = Float32Array.from({ length: rate }, (_, i) => Math.sin((Math.PI * (i + 0.5)) / 2));
    const [output] = apply(loudnessMaximizer, { inputBoost: 12, ceiling: -1 }, tone);
    expect(decibels(peakOf(output.subarray(rate / 2, rate - 1000)))).toBeLessThan(-4);
  });
});

describe('Dynamics Processing', () => {
  it('limits peaks by a flat curve with a lookahead', () => {
    const limiter = dynamicsProcessing.presets.find(({ name }) => name.startsWith('Limiter'))!;
    const peaks = pinkNoise(rate).map((sample, i) => (i % 3000 < 20 ? 10 : 2) * sample);
    expect(decibels(peakOf(apply(dynamicsProcessing, limiter.values, peaks)[0]))).toBeLessThan(-0.99);
  });

  it('limits the detector to a band', () => {
    const hum = sine(50, -6, rate);
    const values = { bandLimit: true, lowCut: 1000 };
    const [output] = apply(dynamicsProcessing, values, hum);
    expect(levelAt(output.subarray(rate / 2), 50)).toBeCloseTo(-6, 1);
  });
});

it('the Loudness Meter measures from the last reset on', () => {
  const meter = makeEffect(94, []);
  const out = dsp.floats(11);
  const read = () => {
    expect(dsp.x.fx_readout(meter, out.ptr, 64)).toBe(11);
    return [...out.view()];
  };
  // The tone ends at a crest. Since more sound may follow, a step from there to silence is no peak.
  const tone = sine(997, -23, 4 * rate + 12);
  expect(process(meter, [tone, tone])).toEqual([tone, tone]);
  const [momentary, shortTerm, integrated, range, left, , most, , seconds, input] = read();
  for (const loudness of [momentary, shortTerm, integrated, most]) expect(loudness).toBeCloseTo(-23, 1);
  expect([range, seconds]).toEqual([0, 4]);
  for (const peak of [left, input]) expect(decibels(peak)).toBeCloseTo(-23, 1);
  dsp.x.fx_reset(meter);
  process(meter, [new Float32Array(4800), new Float32Array(4800)]);
  expect(read().slice(2, 5)).toEqual([Number.NEGATIVE_INFINITY, 0, 0]);
  out.free();
  dsp.x.fx_free(meter);
});
