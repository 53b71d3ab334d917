import { crc32 } from 'node:zlib';
import { expect, test } from 'vitest';
import { packPcm } from './pcm-packer';
import { type Dither, Quantizer } from './quantizer';

const pcm16 = { bitDepth: 16, float: false, littleEndian: true };

/** A constant 0.1 written as an export does it: in blocks of 65536 frames. */
function exportConstant(dither: Dither, channelCount: number): Buffer {
  const quantizer = new Quantizer(16, channelCount, dither);
  const channels = Array.from({ length: channelCount }, () => new Float32Array(65536).fill(0.1));
  return Buffer.concat([65536, 70000 - 65536].map((frames) => packPcm(channels, frames, pcm16, quantizer)));
}

test('dither is the same on every machine, and runs on over blocks and channels', () => {
  const triangular = exportConstant('triangular', 1);
  const shaped = exportConstant('shaped', 1);
  const first = (bytes: Buffer) => Array.from({ length: 8 }, (_, i) => bytes.readInt16LE(i * 2));
  expect(first(triangular)).toEqual([3276, 3277, 3277, 3277, 3277, 3276, 3277, 3277]);
  expect(first(shaped)).toEqual([3276, 3278, 3276, 3277, 3277, 3276, 3278, 3276]);
  expect(crc32(triangular)).toBe(0x19745236);
  expect(crc32(shaped)).toBe(0x23c41011);
  expect(crc32(exportConstant('triangular', 2))).toBe(0x19976aa7);
  expect(crc32(exportConstant('shaped', 2))).toBe(0x1b9fcc63);
  expect(new Set(new Int16Array(exportConstant('none', 1).buffer.slice(0, 131072)))).toEqual(new Set([3277]));
});

function quantize(input: number[], bits: number, dither: Dither): number[] {
  const output = new Int32Array(input.length);
  new Quantizer(bits, 1, dither).convert(0, new Float32Array(input), input.length, output);
  return [...output];
}

test('samples that need no rounding stay, and no sample spoils the next', () => {
  expect(quantize([1, -1, 0.5, Number.NaN], 16, 'none')).toEqual([32767, -32768, 16384, 0]);
  expect(quantize([0.25, -0.25, 1 / 32768], 16, 'shaped')).toEqual([8192, -8192, 1]);
  expect(quantize([0.1, 0.2, 0.3], 24, 'shaped')).toEqual(quantize([0.1, 0.2, 0.3], 24, 'triangular'));
  const [infinite, ...after] = quantize([Number.POSITIVE_INFINITY, 0.1, 0.1], 16, 'shaped');
  expect(infinite).toBe(32767);
  for (const step of after) expect(Math.abs(step - 3277)).toBeLessThan(4);
});
