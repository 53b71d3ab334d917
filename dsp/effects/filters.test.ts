import { expect, it } from 'vitest';
import { catalogue } from '../../src/effects/catalogue';
import { normalizeValues } from '../../src/effects/values';
import { dsp, levelAt, makeEffect, pinkNoise, process, sine } from './test-effect';

const rate = 48000;

/** Settings that presets don't reach. */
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
  '$name does what its graph draws',
  (definition) => {
    const impulse = new Float32Array(1 << 17);
    impulse[0] = 1;
    const frequencies = Array.from({ length: 20 }, (_, i) => 20 * 1000 ** (i / 19));
    for (const preset of [
      {},
      ...definition.presets.map((each) => each.values),
      ...(extremes[definition.id] ?? []),
    ]) {
      const values = normalizeValues(definition, preset);
      const effect = makeEffect(
        definition.kind!,
        definition.params.map(({ id }) => Number(values[id])),
      );
      const [answer] = process(effect, [impulse, impulse], [8192]);
      dsp.x.fx_free(effect);
      const drawn = definition.response!(values, frequencies, rate);
      frequencies.forEach((frequency, i) => {
        if (drawn[i] < -80) return;
        const where = `${JSON.stringify(preset)} at ${frequency} Hz`;
        expect(levelOfAnswer(answer, frequency), where).toBeCloseTo(drawn[i], 1);
      });
    }
  },
);

function levelOfAnswer(answer: Float32Array, frequency: number): number {
  const turnRe = Math.cos((2 * Math.PI * frequency) / rate);
  const turnIm = Math.sin((2 * Math.PI * frequency) / rate);
  let re = 0;
  let im = 0;
  // From the last sample to the first, each sum turns once for every sample that follows.
  for (let i = answer.length - 1; i >= 0; i--) {
    const turned = re * turnRe + im * turnIm + answer[i];
    im = im * turnRe - re * turnIm;
    re = turned;
  }
  return 20 * Math.log10(Math.hypot(re, im));
}

it('DeHummer takes out the hum, and what it takes out is the rest of the input', () => {
  const noise = pinkNoise(rate * 2);
  const input = sine(60, -20, noise.length).map((sample, i) => sample + noise[i]);
  const [clean, hum] = [0, 1].map((humOnly) => {
    const effect = makeEffect(130, [60, 30, -40, 6, 75, humOnly]);
    const [output] = process(effect, [input, input]);
    dsp.x.fx_free(effect);
    return output;
  });
  expect(levelAt(hum.subarray(rate), 60)).toBeCloseTo(levelAt(input.subarray(rate), 60), 0);
  expect(levelAt(clean.subarray(rate), 60)).toBeLessThan(-45);
  const change = input.map((sample, i) => Math.abs(clean[i] + hum[i] - sample));
  expect(Math.max(...change)).toBeLessThan(1e-6);
});

it('Ultra-Quiet lets pauses fall silent and leaves the rest as it is', () => {
  const quiet = (level: number) => {
    const params = [0, 1, 0, 0, ...new Array<number>(17).fill(0), 1];
    const effect = makeEffect(14, params);
    const tone = sine(997, level, rate);
    const [output] = process(effect, [tone, tone]);
    dsp.x.fx_free(effect);
    return levelAt(output.subarray(rate / 2), 997);
  };
  expect(quiet(-60)).toBeCloseTo(-60, 3);
  expect(quiet(-90)).toBeLessThan(-105);
});

it('stays calm while an equalizer is turned to its extremes and back', () => {
  const effect = makeEffect(10, [0, 1, 1, 20, 8, 1, 20, 48, 4, 1, 20, 48, 100]);
  const noise = pinkNoise(4800);
  let peak = 0;
  for (let turn = 0; turn < 50; turn++) {
    const frequency = turn % 2 ? 20 : 20000;
    for (const index of [3, 6, 10]) dsp.x.fx_set(effect, index, frequency);
    dsp.x.fx_set(effect, 11, turn % 3 ? -48 : 48);
    const [output] = process(effect, [noise.subarray(turn * 90), noise.subarray(turn * 90)]);
    peak = output.reduce((most, sample) => Math.max(most, Math.abs(sample)), peak);
  }
  dsp.x.fx_free(effect);
  // 48 dB of two bands on peaks of 0.25.
  expect(peak).toBeLessThan(0.25 * 10 ** (96 / 20));
});
