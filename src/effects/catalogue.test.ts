import { describe, expect, test } from 'vitest';
import { makeDsp } from '../../tests/built-dsp';
import { effectCategories } from '../core/effect-menu';
import { catalogue } from './catalogue';
import { effectParamVector, makeChainEntry } from './chain-entry';
import type { EffectDefinition } from './definition';
import { paramFromPosition } from './param-scale';
import type { EffectValues } from './params';
import { effectLatency, effectTail, getEffect } from './registry';
import { coerceParam, effectDefaults, normalizeValues } from './values';

const dsp = makeDsp();

/** Returns different values for all parameters in every `turn` (a golden ratio sequence). */
function mixedValues({ params }: EffectDefinition, turn: number): EffectValues {
  return Object.fromEntries(
    params.map((param, i) => {
      const position = (turn * (i + 1) * 0.618034) % 1;
      if (param.type === 'number') return [param.id, paramFromPosition(param, position)];
      if (param.type === 'bool') return [param.id, position < 0.5];
      if (param.type !== 'choice') return [param.id, param.default];
      return [param.id, param.options[Math.floor(position * param.options.length)].value];
    }),
  );
}

/** Repair DC Offset is in the menu, but in no category. */
const inMenu = ['dcOffset', ...effectCategories.flatMap(({ effects }) => effects)];

describe.each(catalogue)('$name', (definition) => {
  test('is in the menu, and has valid defaults and presets', () => {
    expect(inMenu).toContain(definition.id);
    for (const { name, values } of [
      { name: 'the defaults', values: effectDefaults(definition) },
      ...definition.presets,
    ]) {
      for (const [id, value] of Object.entries(values)) {
        const param = definition.params.find((each) => each.id === id);
        expect(param && coerceParam(param, value), `${id} of ${name}`).toEqual(value);
      }
    }
  });

  test('has a layout with existing sections', () => {
    const {
      vertical = [],
      knobs = [],
      collapsed = [],
      order = [],
      columns = [],
      tabs = [],
      meters = {},
    } = definition.layout ?? {};
    const named = [
      vertical,
      knobs,
      collapsed,
      order,
      ...columns,
      ...tabs.map(({ sections = [] }) => sections),
    ];
    const sections = new Set([null, 'main', ...definition.params.map(({ section }) => section)]);
    expect([...named.flat(), ...Object.keys(meters)].filter((name) => !sections.has(name))).toEqual([]);
  });

  if (definition.kind === null) return;

  test('has the latency of its kernel', () => {
    const settings = Array.from({ length: 200 }, (_, turn) => mixedValues(definition, turn));
    settings.push(...definition.presets.map(({ values }) => normalizeValues(definition, values)));
    for (const rate of [44100, 48000, 96000]) {
      const kernel = dsp.x.fx_new(definition.kind!, rate, 2);
      for (const values of settings) {
        effectParamVector(definition, values).forEach((value, i) => dsp.x.fx_set(kernel, i, value));
        const difference = effectLatency(definition, values, rate) - dsp.x.fx_latency(kernel);
        if (difference) expect.fail(`${difference} frames at ${rate} Hz with ${JSON.stringify(values)}`);
      }
      dsp.x.fx_free(kernel);
    }
  });

  if (definition.transfer) {
    test('matches its transfer curve at steady levels', () => {
      const { kind, params, data } = makeChainEntry(definition, normalizeValues(definition));
      for (const level of [-50, -20, -6]) {
        const steady = new Float32Array(96000).fill(10 ** (level / 20));
        const [output] = dsp.runEffect(kind, 48000, [steady, steady], params, { data });
        // The abrupt end has an intersample peak, which lookahead limiters react to before.
        const steadyOutput = output.at(-4800)!;
        const difference =
          20 * Math.log10(steadyOutput) - definition.transfer!(normalizeValues(definition), level);
        expect(Math.abs(difference), `${level} dB`).toBeLessThan(0.2);
      }
    });
  }

  if (!definition.tail) return;

  test('is silent after its tail', () => {
    const rate = 48000;
    const values = normalizeValues(definition);
    const { kind, params, data } = makeChainEntry(definition, values, { rate });
    const burst = Float32Array.from({ length: rate / 4 }, (_, i) => Math.sin(i * i * 1e-4));
    const tail = effectTail(definition, values, rate);
    const [output] = dsp.runEffect(kind, rate, [burst, burst], params, { data, tail: tail + 4800 });
    const peak = (samples: Float32Array) => samples.reduce((max, x) => Math.max(max, Math.abs(x)), 0);
    expect(peak(output.subarray(-4800)) / peak(output)).toBeLessThan(0.003);
  });
});

// biome-ignore format: a response a line
test.each<[what: string, id: string, values: EffectValues, levels: Readonly<Record<number, number>>]>([
  ['a bell of constant Q', 'parametricEq', { band3Gain: 12 }, { 500: 7.45, 1000: 12, 2000: 7.42 }],
  ['a bell of constant width', 'parametricEq', { band3Gain: 12, qMode: 1 }, { 500: 3.96, 1000: 12, 2000: 3.93 }],
  ['a steep high pass', 'parametricEq', { hpOn: true, hpSlope: 8 }, { 30: -48.2, 60: -3 }],
  ['a single slider', 'graphicEq10', { band6: 12 }, { 500: 0.9, 1000: 10.5, 2000: 0.9 }],
  ['a single slider of standard accuracy', 'graphicEq10', { band6: 12, accuracy: 0 }, { 500: 5.7, 1000: 12, 2000: 5.7 }],
  ['gains fixed to the first notch', 'notchFilter', { band3On: true, band3Gain: -60, fixGains: true }, { 180: -30 }],
  ['a band whose edges are swapped', 'scientificFilter', { mode: 2, cutoff: 4000, highCutoff: 1000 }, { 1000: -3, 2000: 0, 4040: -3 }],
  ['hum and its weaker harmonics', 'dehummer', {}, { 60: -40, 90: 0, 120: -30 }],
  ['no hum', 'dehummer', { gain: 0, humOnly: true }, { 60: -120 }],
])('shows %s', (_, id, values, levels) => {
  const definition = getEffect(id)!;
  const frequencies = Object.keys(levels).map(Number);
  const response = definition.response!(normalizeValues(definition, values), frequencies, 48000);
  Object.values(levels).forEach((level, i) => expect(Math.abs(response[i] - level)).toBeLessThan(0.1));
});

test.each(catalogue.filter(({ bands }) => bands))(
  'the handles of the $name are at the frequencies of their bands',
  (definition) => {
    const values = normalizeValues(definition);
    for (const { on = '', freq, gain } of definition.bands!) {
      if (!gain) continue;
      const frequency = typeof freq === 'number' ? freq : Number(values[freq]);
      const levelWith = (level: number) =>
        definition.response!({ ...values, [on]: true, [gain]: level }, [frequency], 48000)[0];
      expect(levelWith(0) - levelWith(-12), `${frequency} Hz`).toBeGreaterThan(5);
    }
  },
);

describe('filters match their graphs with all controls changed', () => {
  const rate = 48000;
  const frequencies = Array.from({ length: 24 }, (_, i) => 25 * 1.33 ** i);

  const amplitudeAt = (samples: Float32Array, frequency: number) => {
    const angle = (2 * Math.PI * frequency) / rate;
    let re = 0;
    let im = 0;
    samples.forEach((sample, i) => {
      re += sample * Math.cos(angle * i);
      im += sample * Math.sin(angle * i);
    });
    return Math.hypot(re, im);
  };

  /**
   * Values that differ between parameters, so that mixing them up would be noticed. Switches are on, and curves are
   * those of the last preset.
   */
  const moved = ({ params, presets }: EffectDefinition) =>
    params.map((param, i) => {
      if (param.type === 'number') return [param.id, paramFromPosition(param, 0.4 + 0.05 * (i % 7))];
      return [param.id, param.type === 'bool' ? true : presets.at(-1)!.values[param.id]];
    });

  for (const definition of catalogue) {
    if (definition.group !== 'Filter and EQ' && definition.id !== 'dehummer') continue;
    test(definition.name, () => {
      const values = normalizeValues(definition, Object.fromEntries(moved(definition)));
      const { kind, params, data } = makeChainEntry(definition, values, { rate });
      const impulse = new Float32Array(3 * rate);
      impulse[rate] = 1;
      const [output] = dsp.runEffect(kind, rate, [impulse, impulse], params, { data });
      definition.response!(values, frequencies, rate).forEach((level, i) => {
        const shown = 10 ** (level / 20);
        const error = Math.abs(amplitudeAt(output, frequencies[i]) - shown) / Math.max(1, shown);
        expect(error, `${frequencies[i]} Hz`).toBeLessThan(0.01);
      });
    });
  }
});
