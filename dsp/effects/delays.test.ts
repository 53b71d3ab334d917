import { describe, expect, it } from 'vitest';
import { analogDelay } from '../../src/effects/catalogue/analog-delay';
import { chorus } from '../../src/effects/catalogue/chorus';
import { chorusFlanger } from '../../src/effects/catalogue/chorus-flanger';
import { delay } from '../../src/effects/catalogue/delay';
import { echo } from '../../src/effects/catalogue/echo';
import { flanger } from '../../src/effects/catalogue/flanger';
import { phaser } from '../../src/effects/catalogue/phaser';
import type { EffectDefinition } from '../../src/effects/definition';
import type { EffectValues } from '../../src/effects/params';
import { effectTail } from '../../src/effects/registry';
import { normalizeValues } from '../../src/effects/values';
import { applyEffect, clickAt, levelAt, peakOf, sine } from './test-effect';

const rate = 48000;

describe('the delays and levels of copies', () => {
  const start = 1000;
  /** The amplitudes of the clicks in a channel, by their delay. */
  const clicksOf = (channel: Float32Array) =>
    Object.fromEntries(
      [...channel.entries()]
        .filter(([, sample]) => Math.abs(sample) > 0.03)
        .map(([frame, sample]) => [frame - start, Number(sample.toFixed(3))]),
    );

  it.each([
    {
      name: 'Delay',
      definition: delay,
      values: {},
      left: { 0: 0.5, 12000: 0.5 },
      right: { 0: 0.5, 12000: 0.5 },
    },
    {
      name: 'an earlier channel',
      definition: delay,
      values: { leftDelay: -15, leftMix: 100, rightDelay: 0, rightMix: 100 },
      left: { '-720': 1 },
      right: { 0: 1 },
    },
    {
      name: 'an earlier copy, and an inverted channel',
      definition: delay,
      values: { leftDelay: -3, leftMix: 25, rightDelay: 100, rightMix: 100, rightInvert: true },
      left: { '-144': 0.25, 0: 0.75 },
      right: { 4800: -1 },
    },
    {
      name: 'Echo',
      definition: echo,
      values: {},
      left: { 0: 1, 14400: 0.6, 28800: 0.24, 43200: 0.096, 57600: 0.038 },
      right: { 0: 1, 14400: 0.6, 28800: 0.24, 43200: 0.096, 57600: 0.038 },
    },
    {
      name: 'bouncing echoes',
      definition: echo,
      values: { bounce: true, dry: 0 },
      left: { 14400: 0.6, 43200: 0.096 },
      right: { 28800: 0.24, 57600: 0.038 },
    },
    {
      name: 'independent echoes of two channels',
      definition: echo,
      values: {
        lock: false,
        leftDelay: 1000,
        leftFeedback: 0,
        rightDelay: 200,
        rightLevel: 100,
        rightFeedback: 10,
      },
      left: { 0: 1, 48000: 0.6 },
      right: { 0: 1, 9600: 1, 19200: 0.1 },
    },
  ])('$name', ({ definition, values, left, right }) => {
    const input = clickAt(start, 60000);
    expect(applyEffect(definition, values, [input, input]).map(clicksOf)).toEqual([left, right]);
  });
});

it('Echo equalizes each repeat again', () => {
  const values = { dry: 0, leftLevel: 100, leftFeedback: 100, leftDelay: 500, eq0: -6, eq4: 6, eq7: -9 };
  const levels = [100, 1600, 12800].map((frequency) => {
    const tone = sine(frequency, -40, 72000).fill(0, 12000);
    const [left] = applyEffect(echo, values, [tone, tone]);
    return [24000, 48000].map((start) => levelAt(left.subarray(start + 2000, start + 12000), frequency) + 40);
  });
  levels.forEach(([first, second]) => expect(second).toBeCloseTo(2 * first, 0));
  expect(levels.map(([first]) => Math.round(first))).toEqual([-6, 6, -9]);
});

it.each([
  { definition: echo, values: { leftDelay: 20, leftFeedback: 100, eq3: 15, eq4: 15 } },
  { definition: analogDelay, values: { delay: 20, feedback: 200, wet: 100 } },
])('$definition.name stays bounded with full feedback', ({ definition, values }) => {
  const tone = sine(997, 0, 10 * rate);
  const [left] = applyEffect(definition, values, [tone, tone]);
  expect(peakOf(left.subarray(5 * rate))).toBeGreaterThan(1);
  expect(peakOf(left)).toBeLessThan(5);
});

it.each<{ definition: EffectDefinition; values: EffectValues }>([
  { definition: echo, values: { leftDelay: 100, eq3: 6 } },
  { definition: echo, values: { leftDelay: 100, eq0: 6, eq7: 5 } },
  { definition: analogDelay, values: { delay: 100 } },
  { definition: chorus, values: { feedback: 35 } },
  { definition: flanger, values: { feedback: 80 } },
  { definition: phaser, values: { feedback: -60 } },
  { definition: phaser, values: { feedback: 90, upperFreq: 500 } },
  { definition: chorusFlanger, values: { mode: 1, intensity: 80 } },
])('$definition.name has faded by 60 dB when its tail ends', ({ definition, values }) => {
  const input = clickAt(0, 5 * rate);
  const tail = effectTail(definition, normalizeValues(definition, values), rate);
  for (const channel of applyEffect(definition, values, [input, input])) {
    expect(peakOf(channel.subarray(tail))).toBeLessThan(0.001);
  }
});

it('Analog Delay adds the overtones of each medium', () => {
  const overtones = (values: Record<string, number>) => {
    const fixed = { dry: 0, wet: 100, feedback: 0, spread: 0, delay: 10, lowCut: 10, highCut: 20000 };
    const tone = sine(1000, -6, rate);
    const [left] = applyEffect(analogDelay, { ...fixed, ...values }, [tone, tone]);
    return [2000, 3000].map((frequency) => levelAt(left.subarray(rate / 2), frequency));
  };
  const [tapeEven, tapeOdd] = overtones({ mode: 0 });
  const [tubeEven] = overtones({ mode: 1 });
  const [, analogOdd] = overtones({ mode: 2 });
  const [, trashOdd] = overtones({ mode: 0, trash: 100 });
  expect(tapeEven).toBeLessThan(-100);
  expect(tubeEven).toBeGreaterThan(-50);
  expect(analogOdd).toBeGreaterThan(tapeOdd + 6);
  expect(trashOdd).toBeGreaterThan(tapeOdd + 20);
});
