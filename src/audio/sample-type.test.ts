import { expect, test } from 'vitest';
import { createMarker } from '../core/documents/markers';
import { builtInPresets, findPreset, readPresets } from '../waveform/sample-type-presets';
import { mixChannels } from './channels';
import { convertSampleType } from './sample-type';
import type { SampleChannel } from './samples';
import type { AudioState } from './state';
import { createState, samplesOf } from './test-audio';

const audio = (bitDepth: number, ...channels: number[][]): AudioState => ({
  ...createState(...channels),
  markers: [createMarker({ start: 2, duration: 2 })],
  bitDepth,
});
const neverResample = () => Promise.reject(new Error('The rate did not change'));

test('only requantizes for a lower bit depth or another number of channels', async () => {
  const state = audio(24, [0.1, 0.2, -0.3], [0.1, 0.2, -0.3]);
  const same = { rate: 48000, channels: 2, dither: 'none' } as const;
  for (const bits of [24, 32]) {
    const converted = await convertSampleType(state, { ...same, bits }, neverResample);
    expect(converted).toEqual({ ...state, bitDepth: bits });
    expect(converted.channels).toBe(state.channels);
  }
  const lower = await convertSampleType(state, { ...same, bits: 16 }, neverResample);
  expect(samplesOf(lower)[0]).toEqual([3277, 6554, -9830].map((step) => step / 32768));
  const mono = await convertSampleType(state, { ...same, bits: 24, channels: 1 }, neverResample);
  expect(samplesOf(mono)[0].map((sample) => sample * 2 ** 23)).toEqual([838861, 1677722, -2516582]);
});

test('a downmix of loud 5.1 to integers does not clip', async () => {
  const surround = audio(24, ...Array.from({ length: 6 }, () => [0.8, -0.4, 0.1]));
  const target = { rate: 48000, channels: 2, dither: 'none' } as const;
  const convert = async (bits: number) =>
    samplesOf(await convertSampleType(surround, { ...target, bits }, neverResample))[1];
  expect(await convert(24)).toEqual([1, -0.5, 0.125].map((sample) => expect.closeTo(sample, 5)));
  expect((await convert(32))[0]).toBeCloseTo(0.8 * (1 + Math.SQRT2), 5);
});

test('markers keep their times at another sample rate', async () => {
  const halveRate = async (channels: readonly SampleChannel[]) =>
    channels.map((channel) => channel.slice(0, 2));
  const converted = await convertSampleType(
    audio(32, [1, 2, 3, 4]),
    { rate: 24000, channels: 1, bits: 32 },
    halveRate,
  );
  expect([converted.sampleRate, converted.channels[0].length]).toEqual([24000, 2]);
  expect(converted.markers).toMatchObject([{ start: 1, duration: 1 }]);
});

test('applies the gains of both sides to and from mono, averages surround to mono, and downmixes it to stereo', () => {
  const [left, right] = [new Float32Array([1, 2]), new Float32Array([3, 4])];
  const mixed = (channels: Float32Array[], count: number, l: number, r: number) =>
    mixChannels(channels, count, { left: l, right: r }).map((channel) => [...channel]);
  expect(mixed([left, right], 1, 0.5, 0.5)).toEqual([[2, 3]]);
  expect(mixed([left, right], 1, 1, 1)).toEqual([[4, 6]]);
  expect(mixed([left], 2, 1, 0.5)).toEqual([
    [1, 2],
    [0.5, 1],
  ]);
  expect(mixed([left, right, new Float32Array([5, 6])], 1, 9, 9)).toEqual([[3, 4]]);
  const speech = Array.from({ length: 6 }, (_, speaker) => new Float32Array([speaker === 2 ? 1 : 0]));
  expect(mixed(speech, 2, 9, 9)).toEqual([[expect.closeTo(Math.SQRT1_2)], [expect.closeTo(Math.SQRT1_2)]]);
  const rightSide = Array.from({ length: 8 }, (_, speaker) => new Float32Array([speaker === 7 ? 1 : 0]));
  expect(mixed(rightSide, 2, 9, 9)).toEqual([[0], [expect.closeTo(Math.SQRT1_2)]]);
});

test('finds the preset with the given settings, and drops invalid ones', () => {
  const own = { rate: 44100, channels: 6, bits: 24 };
  expect(findPreset(builtInPresets, own, own)?.name).toBe('(Default)');
  expect(findPreset(builtInPresets, { rate: 44100, channels: 2, bits: 16 }, own)?.name).toMatch(/^CD/);
  expect(findPreset(builtInPresets, { ...own, rate: 1 }, own)).toBeUndefined();
  expect(readPresets([null, { name: 'x' }, { name: 'y', rate: 1, channels: 1, bits: 8 }])).toHaveLength(1);
});
