import { expect, test } from 'vitest';
import { decodePcm } from './pcm-reader';
import { normalizeRawFormat, rawFrameCount, rawLayout } from './raw-pcm';

test.each([
  ['u8', 'le', [0xc0], 0.5],
  ['s8', 'le', [0xc0], -0.5],
  ['s16', 'le', [0, 0x40], 0.5],
  ['s16', 'be', [0xc0, 0], -0.5],
  ['s24', 'le', [0, 0, 0x80], -1],
  ['s24', 'be', [0x40, 0, 0], 0.5],
  ['s32', 'be', [0x40, 0, 0, 0], 0.5],
  ['f32', 'le', [0, 0, 0xc0, 0x3f], 1.5],
  ['f64', 'be', [0xbf, 0xf8, 0, 0, 0, 0, 0, 0], -1.5],
  ['ulaw', 'le', [0x80], 32124 / 32768],
  ['alaw', 'le', [0x2a], -32256 / 32768],
])('raw %s samples in %s order', (encoding, order, sample, value) => {
  const format = normalizeRawFormat({ encoding, order, channels: 2, offset: 3 });
  const bytes = new Uint8Array([9, 9, 9, ...sample.map(() => 0), ...sample, 9]);
  const channels = decodePcm(bytes, rawLayout(bytes.length, format));
  expect(channels.map(([first]) => first)[1]).toBe(value);
});

test('counts whole frames only, and replaces invalid settings', () => {
  const format = normalizeRawFormat({ channels: 2, encoding: 's16' });
  expect(rawFrameCount(1001, format)).toBe(250);
  expect(rawFrameCount(1001, { ...format, offset: 1001 })).toBe(0);
  expect(rawFrameCount(1001, { ...format, offset: 5000 })).toBe(0);
  const defaults = { rate: 44100, channels: 2, encoding: 's16', order: 'le', offset: 0 };
  expect(normalizeRawFormat('nonsense')).toEqual(defaults);
  expect(normalizeRawFormat({ rate: 1, channels: 99, encoding: 'mp3', order: 3, offset: -5 })).toEqual({
    ...defaults,
    channels: 8,
  });
});
