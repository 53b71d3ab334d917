import { expect, test } from 'vitest';
import { normalizeSurround, surroundMatrix, surroundSpeakerGains } from './surround';

const halfPower = Math.SQRT1_2;

test.each([
  ['straight ahead', [0], [0, 0, 1, 0, 0, 0]],
  ['between two speakers', [15], [0, halfPower, halfPower, 0, 0, 0]],
  ['on a speaker', [-30], [1, 0, 0, 0, 0, 0]],
  ['at the side', [70], [0, halfPower, 0, 0, 0, halfPower]],
  ['behind', [180], [0, 0, 0, 0, halfPower, halfPower]],
  ['behind, from the other side', [-180], [0, 0, 0, 0, halfPower, halfPower]],
  ['behind on the left', [-150], [0, 0, 0, 0, 0.90097, 0.43388]],
  ['at an angle above 180 degrees', [210], [0, 0, 0, 0, 0.90097, 0.43388]],
  ['without the centre', [0, 100, 0], [halfPower, halfPower, 0, 0, 0, 0]],
  ['on all speakers', [0, 0], [0.44721, 0.44721, 0.44721, 0, 0.44721, 0.44721]],
  ['with half the radius and half the centre', [0, 50, 50], [0.53913, 0.53913, 0.48718, 0, 0.3011, 0.3011]],
])('places a source %s', (_, [angle, radius, center], expected) => {
  const close = expected.map((gain) => gain && expect.closeTo(gain, 5));
  expect(surroundSpeakerGains(angle, radius, center)).toEqual(close);
});

test('places the channels of a stereo source left and right, and sends both to the LFE', () => {
  expect(surroundMatrix({ lfe: 100 })).toEqual([
    [1, 0, 0, halfPower, 0, 0],
    [0, 1, 0, halfPower, 0, 0],
  ]);
});

test('clamps settings to their ranges', () => {
  const settings = { angle: 500, spread: -1, radius: Number.NaN, center: '5' as unknown as number };
  expect(normalizeSurround(settings)).toEqual({ angle: 180, spread: 0, radius: 100, center: 100, lfe: 0 });
});
