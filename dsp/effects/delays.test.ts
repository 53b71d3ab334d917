import { describe, expect, it } from 'vitest';
import { catalogue } from '../../src/effects/catalogue';
import { normalizeValues } from '../../src/effects/values';
import { dsp, levelAt, makeEffect, process, sine } from './test-effect';

const rate = 48000;

/** What an effect makes of one input in both channels, by the names of its parameters. */
function hear(id: string, values: Record<string, unknown>, input: Float32Array) {
  const definition = catalogue.find((each) => each.id === id)!;
  const complete = normalizeValues(definition, values);
  const effect = makeEffect(
    definition.kind!,
    definition.params.map((param) => Number(complete[param.id])),
  );
  const latency = dsp.x.fx_latency(effect);
  const [left, right] = process(effect, [input, input], [1000]);
  dsp.x.fx_free(effect);
  return { left, right, latency, tail: definition.tail?.(complete, rate) ?? 0 };
}

function click(length: number): Float32Array {
  const samples = new Float32Array(length);
  samples[0] = 1;
  return samples;
}

/** Where a channel has clicks, and how loud they are. */
function clicksOf(channel: Float32Array): number[][] {
  return [...channel.entries()]
    .filter(([, sample]) => Math.abs(sample) > 0.03)
    .map(([frame, sample]) => [frame, Number(sample.toFixed(3))]);
}

function peak(samples: Float32Array): number {
  return samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
}

describe('where the copies stand', () => {
  it.each([
    {
      name: 'Delay',
      id: 'delay',
      values: {},
      left: [
        [0, 0.5],
        [12000, 0.5],
      ],
      right: [
        [0, 0.5],
        [12000, 0.5],
      ],
    },
    {
      name: 'a channel that leads',
      id: 'delay',
      values: { leftDelay: -15, leftMix: 100, rightDelay: 0, rightMix: 100 },
      latency: 720,
      left: [[0, 1]],
      right: [[720, 1]],
    },
    {
      name: 'a part that leads, beside an inverted one',
      id: 'delay',
      values: { leftDelay: -3, leftMix: 25, rightDelay: 100, rightMix: 100, rightInvert: true },
      latency: 144,
      left: [
        [0, 0.25],
        [144, 0.75],
      ],
      right: [[4944, -1]],
    },
    {
      name: 'Echo',
      id: 'echo',
      values: {},
      left: [
        [0, 1],
        [14400, 0.6],
        [28800, 0.24],
        [43200, 0.096],
        [57600, 0.038],
      ],
      right: [
        [0, 1],
        [14400, 0.6],
        [28800, 0.24],
        [43200, 0.096],
        [57600, 0.038],
      ],
    },
    {
      name: 'echoes that bounce',
      id: 'echo',
      values: { bounce: true, dry: 0 },
      left: [
        [14400, 0.6],
        [43200, 0.096],
      ],
      right: [
        [28800, 0.24],
        [57600, 0.038],
      ],
    },
    {
      name: 'echoes of two channels',
      id: 'echo',
      values: {
        lock: false,
        leftDelay: 1000,
        leftFeedback: 0,
        rightDelay: 200,
        rightLevel: 100,
        rightFeedback: 10,
      },
      left: [
        [0, 1],
        [48000, 0.6],
      ],
      right: [
        [0, 1],
        [9600, 1],
        [19200, 0.1],
      ],
    },
  ])('$name', ({ id, values, latency = 0, left, right }) => {
    const heard = hear(id, values, click(60000));
    expect(heard.latency).toBe(latency);
    expect(clicksOf(heard.left)).toEqual(left);
    expect(clicksOf(heard.right)).toEqual(right);
  });
});

it('Echo shapes every repeat once more', () => {
  const values = { dry: 0, leftLevel: 100, leftFeedback: 100, leftDelay: 500, eq0: -6, eq4: 6, eq7: -9 };
  const levels = [100, 1600, 12800].map((frequency) => {
    const tone = sine(frequency, -40, 72000).fill(0, 12000);
    const { left } = hear('echo', values, tone);
    return [24000, 48000].map((start) => levelAt(left.subarray(start + 2000, start + 12000), frequency) + 40);
  });
  levels.forEach(([first, second]) => expect(second).toBeCloseTo(2 * first, 0));
  expect(levels.map(([first]) => Math.round(first))).toEqual([-6, 6, -9]);
});

it.each([
  { name: 'Echo', id: 'echo', values: { leftDelay: 20, leftFeedback: 100, eq3: 15, eq4: 15 }, loudest: 5 },
  { name: 'Analog Delay', id: 'analogDelay', values: { delay: 20, feedback: 200, wet: 100 }, loudest: 5 },
])('$name stays bounded when it feeds on itself', ({ id, values, loudest }) => {
  const { left } = hear(id, values, sine(997, 0, 10 * rate));
  expect(peak(left.subarray(5 * rate))).toBeGreaterThan(1);
  expect(peak(left)).toBeLessThan(loudest);
});

it.each([
  { name: 'Echo', id: 'echo', values: { leftDelay: 100 } },
  { name: 'Echo with a boost', id: 'echo', values: { leftDelay: 100, eq3: 6 } },
  { name: 'Analog Delay', id: 'analogDelay', values: { delay: 100 } },
  { name: 'Chorus', id: 'chorus', values: { feedback: 35 } },
  { name: 'Flanger', id: 'flanger', values: { feedback: 80 } },
  { name: 'Phaser', id: 'phaser', values: { feedback: -60 } },
  { name: 'Chorus/Flanger', id: 'chorusFlanger', values: { mode: 1, intensity: 80 } },
])('$name has faded by 60 dB when its tail ends', ({ id, values }) => {
  const { left, right, tail } = hear(id, values, click(5 * rate));
  expect(tail).toBeGreaterThan(0);
  expect(peak(left.subarray(tail))).toBeLessThan(0.001);
  expect(peak(right.subarray(tail))).toBeLessThan(0.001);
});

it('Analog Delay wears its repeats down, each medium in its own way', () => {
  const overtones = (values: Record<string, unknown>) => {
    const fixed = { dry: 0, wet: 100, feedback: 0, spread: 0, delay: 10, lowCut: 10, highCut: 20000 };
    const { left } = hear('analogDelay', { ...fixed, ...values }, sine(1000, -6, rate));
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
