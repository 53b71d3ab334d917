import { expect, it } from 'vitest';
import { catalogue } from '../../src/effects/catalogue';
import { dehummer } from '../../src/effects/catalogue/dehummer';
import { notchFilter } from '../../src/effects/catalogue/notch-filter';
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
  sine,
} from './test-effect';

const rate = 48000;

/** Extreme settings that no preset has. */
const extremes: Record<string, Record<string, unknown>[]> = {
  parametricEq: [
    { hpOn: true, hpSlope: 8, lpOn: true, lpSlope: 3, lpFreq: 9000, qMode: 1, band1Gain: 9, band2Gain: -20 },
    { gain: -6, lsOn: true, lsGain: -24, lsQ: 2, hsOn: true, hsGain: 24, band5Freq: 19000, band5Gain: 18 },
  ],
  graphicEq10: [{ band6: 12 }, { band6: 12, accuracy: 0 }],
  graphicEq30: [{ band1: -24, band15: 24, band16: 24, band17: -24, band30: 12 }],
  notchFilter: [{ fixGains: true, width: 3, band2On: true, band2Freq: 9000, band2Gain: -90 }],
  scientificFilter: [
    { type: 0, mode: 0, order: 1, cutoff: 20000 },
    { type: 1, mode: 1, order: 7, cutoff: 200, ripple: 3 },
    { type: 1, mode: 3, order: 6, cutoff: 4000, highCutoff: 1000 },
    { type: 2, mode: 2, order: 5, cutoff: 100, highCutoff: 400 },
  ],
  dehummer: [{ frequency: 1000, harmonics: 20, q: 5, gain: -80, slope: 100 }],
};

it.each(catalogue.filter(({ kind }) => kind && ((kind >= 10 && kind <= 15) || kind === 130)))(
  '$name has the frequency response of its graph',
  (definition) => {
    const click = clickAt(0, 1 << 17);
    const frequencies = Array.from({ length: 20 }, (_, i) => 20 * 1000 ** (i / 19));
    const presets = definition.presets.map(({ values }) => values);
    for (const values of [{}, ...presets, ...(extremes[definition.id] ?? [])]) {
      const [impulseResponse] = applyEffect(definition, values, [click, click]);
      const drawn = definition.response!(normalizeValues(definition, values), frequencies, rate);
      frequencies.forEach((frequency, i) => {
        if (drawn[i] < -80) return;
        const where = `${JSON.stringify(values)} at ${frequency} Hz`;
        expect(responseAt(impulseResponse, frequency), where).toBeCloseTo(drawn[i], 1);
      });
    }
  },
);

it('DeHummer separates the input into hum and the rest', () => {
  const noise = pinkNoise(rate * 2);
  const input = sine(60, -20, noise.length).map((sample, i) => sample + noise[i]);
  const [clean, hum] = [false, true].map((humOnly) => applyEffect(dehummer, { humOnly }, [input, input])[0]);
  expect(levelAt(hum.subarray(rate), 60)).toBeCloseTo(levelAt(input.subarray(rate), 60), 0);
  expect(levelAt(clean.subarray(rate), 60)).toBeLessThan(-45);
  expect(peakOf(input.map((sample, i) => clean[i] + hum[i] - sample))).toBeLessThan(1e-6);
});

it('Ultra-Quiet only attenuates pauses', () => {
  const [loud, quiet] = [-60, -90].map((level) => {
    const tone = sine(997, level, rate);
    const [output] = applyEffect(notchFilter, { band1On: false, ultraQuiet: true }, [tone, tone]);
    return levelAt(output.subarray(rate / 2), 997);
  });
  expect(loud).toBeCloseTo(-60, 3);
  expect(quiet).toBeLessThan(-105);
});

it('Parametric Equalizer ramps across the spectrum without a peak', () => {
  const noise = pinkNoise(6000);
  const settings = (frequency: number, gain: number, q: number) => {
    return [0, 0, 0, 60, 2, 1, frequency, gain, 0.7, 1, frequency, gain, q];
  };
  const from = settings(16000, -18, 0.5);
  const to = settings(30, 18, 10);
  const loudest = [from, to].map((params) => {
    const effect = makeEffect(10, params);
    const [output] = process(effect, [noise, noise]);
    dsp.x.fx_free(effect);
    return peakOf(output);
  });
  const effect = makeEffect(10, from);
  for (let turn = 0; turn < 10; turn++) {
    (turn % 2 ? from : to).forEach((value, index) => dsp.x.fx_set(effect, index, value));
    expect(peakOf(process(effect, [noise, noise])[0])).toBeLessThan(1.2 * Math.max(...loudest));
  }
  dsp.x.fx_free(effect);
});
