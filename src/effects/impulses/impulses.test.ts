import { describe, expect, test } from 'vitest';
import { listLoadedImpulses, storeLoadedImpulse } from './loaded-impulses';
import { readAtPace } from './read-at-pace';
import { loadedImpulseIndex, reverbImpulseBlob, reverbImpulseLength } from './reverb-impulse';
import { type ImpulseValues, impulseLength, xorshiftNoise } from './rooms';

const rate = 48000;
const hall: ImpulseValues = { impulse: 2, impulseName: '', roomSize: 100, dampLF: 0, dampHF: 30 };
const channelsOf = (ir: Float32Array) => {
  const length = (ir.length - 1) / ir[0];
  return Array.from({ length: ir[0] }, (_, c) => ir.subarray(1 + c * length, 1 + (c + 1) * length));
};
const energyOf = (samples: Float32Array) => samples.reduce((sum, sample) => sum + sample * sample, 0);

test('draws the same noise everywhere', () => {
  const noise = xorshiftNoise(2654387309);
  expect([noise(), noise(), noise()].map((x) => x.toFixed(8))).toEqual([
    '-0.00890557',
    '0.20508451',
    '-0.97919769',
  ]);
});

describe('rooms', () => {
  test('fall silent at the pace that they state, and end at 0', () => {
    const { id, ir } = reverbImpulseBlob(hall, rate);
    expect([id, ir.length]).toEqual(['21:1ivai31', 291841]);
    const channels = channelsOf(ir);
    expect(channels.map((samples) => Math.abs(samples.at(-1)!))).toEqual([0, 0]);
    expect(channels.reduce((sum, samples) => sum + energyOf(samples), 0)).toBeCloseTo(2, 3);
    const level = (from: number) =>
      10 * Math.log10(energyOf(channels[0].subarray(from * rate, (from + 0.2) * rate)));
    // The lows go on for 1.2 times the 2.6 s in which the middle falls by 60 dB.
    expect(level(0.5) - level(1.5)).toBeGreaterThan(60 / (2.6 * 1.2) - 1);
    expect(level(0.5) - level(1.5)).toBeLessThan(60 / 2.6 + 3);
  });

  test('have their limits', () => {
    expect(impulseLength({ ...hall, impulse: 4, roomSize: 200 }, rate)).toBe(6 * rate);
    expect(impulseLength({ ...hall, impulse: 7, roomSize: 10 }, rate)).toBe(4056);
  });
});

test('are made once for as long as a graph plays them, however many there are', () => {
  const playAll = () =>
    [10, 11, 12, 13, 14, 15].map((roomSize) => reverbImpulseBlob({ ...hall, roomSize }, rate).ir);
  const playing = playAll();
  playAll().forEach((ir, i) => expect(ir).toBe(playing[i]));
});

describe('files', () => {
  const step = (length: number) => new Float32Array(length).fill(0.5);
  const values = { ...hall, impulse: loadedImpulseIndex, dampHF: 0, impulseName: 'ir.wav' };

  test('sound as the Large Hall until they are loaded', () => {
    expect(reverbImpulseBlob(values, rate).id).toBe(reverbImpulseBlob({ ...hall, dampHF: 0 }, rate).id);
    expect(reverbImpulseLength(values, rate)).toBe(impulseLength(hall, rate));
  });

  test('are read at their own rate, and stretched by the room size', () => {
    storeLoadedImpulse('ir.wav', { rate: 96000, channels: [step(9601)] });
    const { ir } = reverbImpulseBlob(values, rate);
    expect([ir.length, ir[0], energyOf(ir.subarray(1)).toFixed(3)]).toEqual([4801, 1, '1.000']);
    expect(reverbImpulseBlob({ ...values, roomSize: 200 }, rate).ir).toHaveLength(9601);
  });

  test('keep the highs that both rates have, and bring none along that cannot be heard', () => {
    const click = Float32Array.from({ length: 1000 }, (_, i) => (i === 301 ? 1 : 0));
    const heard = readAtPace(click, 44100 / rate, 1000);
    const levelAt = (frequency: number) => {
      const turn = (2 * Math.PI * frequency) / rate;
      const sum = (wave: (angle: number) => number) =>
        heard.reduce((all, x, i) => all + x * wave(turn * i), 0);
      return 20 * Math.log10(Math.hypot(sum(Math.cos), sum(Math.sin)));
    };
    expect(Math.abs(levelAt(18_000) - levelAt(1000))).toBeLessThan(0.2);
    const ultrasound = Float32Array.from({ length: 9600 }, (_, i) => Math.sin((Math.PI * 30 * i) / 48));
    expect(Math.max(...readAtPace(ultrasound, 2, 4700).subarray(100, 4600))).toBeLessThan(0.005);
  });

  test('are told apart when they have the same name', () => {
    const first = reverbImpulseBlob(values, rate);
    storeLoadedImpulse('ir.wav', { rate, channels: [step(100)] });
    const second = reverbImpulseBlob(values, rate);
    expect(second.id).not.toBe(first.id);
    expect(second.ir).toHaveLength(100);
  });

  test('are found by names longer than a parameter, however many came since', () => {
    const long = `${'x'.repeat(250)}.wav`;
    for (const name of [long, 'a', 'b', 'c', 'd']) storeLoadedImpulse(name, { rate, channels: [step(10)] });
    expect(listLoadedImpulses().slice(0, 5)).toEqual(['d', 'c', 'b', 'a', long.slice(0, 200)]);
    expect(reverbImpulseLength({ ...values, impulseName: long.slice(0, 200) }, rate)).toBe(10);
  });
});
