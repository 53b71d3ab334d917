import { expect, test } from 'vitest';
import { graphicEq10, graphicEq30 } from '../../effects/catalogue/graphic-eq';
import { parametricEq } from '../../effects/catalogue/parametric-eq';
import {
  boolParam,
  choiceParam,
  decibelParam,
  type EffectParam,
  frequencyParam,
  qParam,
} from '../../effects/params';
import { effectDefaults } from '../../effects/values';
import { detectEqBands, frequencyInText, parseEqBandId, readEqBands } from './eq-bands';

test.for([
  ['band3Freq', '3', false, 'freq'],
  ['b2_gain', '2', false, 'gain'],
  ['Q4', '4', false, 'q'],
  ['freq-1', '1', false, 'freq'],
  ['hpSlope', 'hp', true, 'order'],
  ['band2Colour', '2', false, undefined],
] as const)('"%s" belongs to band %s', ([id, key, named, role]) => {
  expect(parseEqBandId(id)).toEqual({ key, named, role });
});

test('names that say no band are passed over', () => {
  expect(['mix', 'lowShelfFreq', 'hpfreq', '3'].map(parseEqBandId)).toEqual([null, null, null, null]);
});

test.for([
  ['1 kHz', 1000],
  ['1.25 kHz', 1250],
  ['16k', 16_000],
  ['31.5 Hz', 31.5],
  ['Band 5 knee', null],
  ['25 kHz', null],
  ['Gain', null],
] as const)('the label "%s" names %s Hz', ([text, frequency]) => {
  expect(frequencyInText(text)).toBe(frequency);
});

test('the bands of a parametric equalizer are read with their types', () => {
  const model = detectEqBands(parametricEq)!;
  expect(model.offset).toBe('gain');
  const bands = readEqBands(parametricEq, model, {
    ...effectDefaults(parametricEq),
    band2Gain: -3,
    hpOn: true,
  });
  expect(bands.map(({ type }) => type)).toEqual([
    'highpass',
    'lowshelf',
    ...Array(5).fill('peaking'),
    'highshelf',
    'lowpass',
  ]);
  expect(bands[3]).toMatchObject({ key: '2', gain: -3, enabled: true });
  expect(bands.map(({ enabled }) => enabled).filter(Boolean)).toHaveLength(6);
});

test('a graphic equalizer has a fixed band for every slider, as wide as their distance', () => {
  const model = detectEqBands(graphicEq10)!;
  expect(model).toMatchObject({ graphic: true, offset: 'gain' });
  const bands = readEqBands(graphicEq10, model, effectDefaults(graphicEq10));
  expect(bands.map(({ freq }) => freq)).toEqual([31.5, 63, 125, 250, 500, 1000, 2000, 4000, 8000, 16_000]);
  expect(bands[0].q).toBeCloseTo(Math.SQRT2, 2);
  expect(detectEqBands(graphicEq30)?.bands).toHaveLength(30);
});

test('a type is read from the words of its option, and what is missing takes the usual', () => {
  const params: EffectParam[] = [
    frequencyParam('freq1', 'Frequency', 20, 20_000, 500),
    choiceParam('type1', 'Type', ['Bell', 'High Cut'], 1),
    boolParam('on1', 'On'),
    qParam('q2', 'Q', 0.1, 10, 2),
    decibelParam('output', 'Output', -12, 12, 0),
  ];
  const model = detectEqBands({ params })!;
  expect(model).toMatchObject({ offset: 'output', graphic: false });
  expect(readEqBands({ params }, model, { freq1: 500, type1: 1, on1: false, q2: 2 })).toEqual([
    {
      key: '1',
      type: 'lowpass',
      freq: 500,
      gain: 0,
      q: Math.SQRT1_2,
      order: 1,
      enabled: false,
      ids: { freq: 'freq1', type: 'type1', on: 'on1' },
    },
  ]);
});
