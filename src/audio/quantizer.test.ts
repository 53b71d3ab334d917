import { crc32 } from 'node:zlib';
import { expect, test } from 'vitest';
import { type Dither, Quantizer } from './quantizer';

/** Quantizes 70,000 frames of a constant 0.1 to 16 bits, in blocks of 65,536 frames as exports do. */
function quantizeConstant(dither: Dither, channels: number): Buffer {
  const quantizer = new Quantizer(16, channels, dither);
  const samples = new Float32Array(65536).fill(0.1);
  const integers = new Int32Array(70000 * channels);
  for (const [start, frames] of [
    [0, 65536],
    [65536, 4464],
  ]) {
    for (let channel = 0; channel < channels; channel++) {
      quantizer.convert(channel, samples, frames, integers, start * channels + channel, channels);
    }
  }
  return Buffer.from(Int16Array.from(integers).buffer);
}

test('dither is deterministic, and continues across blocks', () => {
  const triangular = quantizeConstant('triangular', 1);
  const shaped = quantizeConstant('shaped', 1);
  const first = (bytes: Buffer) => Array.from({ length: 8 }, (_, i) => bytes.readInt16LE(i * 2));
  expect(first(triangular)).toEqual([3276, 3277, 3277, 3277, 3277, 3276, 3277, 3277]);
  expect(first(shaped)).toEqual([3276, 3280, 3271, 3283, 3273, 3277, 3279, 3274]);
  expect(crc32(triangular)).toBe(0x19745236);
  expect(crc32(shaped)).toBe(0x6afaa15b);
  expect(crc32(quantizeConstant('triangular', 2))).toBe(0x19976aa7);
  expect(crc32(quantizeConstant('shaped', 2))).toBe(0x3c7f81aa);
  expect(new Set(new Int16Array(quantizeConstant('none', 1).buffer))).toEqual(new Set([3277]));
});

function quantize(input: number[], bits: number, dither: Dither): number[] {
  const output = new Int32Array(input.length);
  new Quantizer(bits, 1, dither).convert(0, new Float32Array(input), input.length, output);
  return [...output];
}

test('keeps exact samples, and discards the errors of clipped and infinite ones', () => {
  expect(quantize([1, -1, 0.5, Number.NaN], 16, 'none')).toEqual([32767, -32768, 16384, 0]);
  expect(quantize([0.25, -0.25, 1 / 32768], 16, 'shaped')).toEqual([8192, -8192, 1]);
  expect(quantize([0.1, 0.2, 0.25, -0.25, 0.5], 16, 'shaped').slice(2)).toEqual([8192, -8192, 16384]);
  expect(quantize([0.1, 0.2, 0.3], 24, 'shaped')).toEqual(quantize([0.1, 0.2, 0.3], 24, 'triangular'));
  const [infinite, ...after] = quantize([Number.POSITIVE_INFINITY, 0.1, 0.1], 16, 'shaped');
  expect(infinite).toBe(32767);
  for (const step of after) expect(Math.abs(step - 3277)).toBeLessThan(4);
});

test.each([44100, 48000, 96000])('at %i Hz, noise shaping reduces audible noise by 15 dB', (rate) => {
  // Like a 24-bit recording, in which some samples happen to be 16-bit values.
  const random = new Float32Array(16384).map(
    (_, i) => Math.round(0.3 * 2 ** 23 * Math.sin(i * i * 0.37)) / 2 ** 23,
  );
  const integers = new Int32Array(random.length);
  /** The power of the rounding error between 2.5 and 4.5 kHz. */
  const audibleNoise = (dither: Dither) => {
    new Quantizer(16, 1, dither, { rate }).convert(0, random, random.length, integers);
    let power = 0;
    for (let frequency = 2500; frequency < 4500; frequency += 20) {
      let [re, im] = [0, 0];
      random.forEach((sample, i) => {
        const angle = (2 * Math.PI * frequency * i) / rate;
        re += (integers[i] - 32768 * sample) * Math.cos(angle);
        im += (integers[i] - 32768 * sample) * Math.sin(angle);
      });
      power += re * re + im * im;
    }
    return 10 * Math.log10(power);
  };
  expect(audibleNoise('shaped')).toBeLessThan(audibleNoise('triangular') - 15);
});
