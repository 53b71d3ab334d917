import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { findTool } from '../../scripts/tools.js';
import { makeDsp } from '../../tests/built-dsp';

const dsp = makeDsp();

interface Settings {
  rate?: number;
  bits?: number;
  level?: number;
}

function encode(channels: readonly Int32Array[], { rate = 44100, bits = 16, level = 5 }: Settings): Buffer {
  const { x } = dsp;
  const encoder = x.flac_new(rate, channels.length, bits, level);
  const blockSize = x.flac_block_size(encoder);
  const blocks: Buffer[] = [];
  for (let start = 0; start < channels[0].length; start += blockSize) {
    const frames = Math.min(blockSize, channels[0].length - start);
    const input = new Int32Array(dsp.memory, x.flac_input(encoder), blockSize * channels.length);
    channels.forEach((channel, c) => input.set(channel.subarray(start, start + frames), c * blockSize));
    const bytes = x.flac_encode(encoder, frames);
    blocks.push(Buffer.from(new Uint8Array(dsp.memory, x.flac_output(encoder), bytes)));
  }
  const info = Buffer.from(new Uint8Array(dsp.memory, x.flac_streaminfo(encoder), 34));
  x.flac_free(encoder);
  return Buffer.concat([Buffer.from('fLaC'), Buffer.of(0x80, 0, 0, 34), info, ...blocks]);
}

/** The samples as a raw file holds them, each in whole bytes. */
function interleave(channels: readonly Int32Array[], bits: number): Buffer {
  const width = Math.ceil(bits / 8);
  const raw = Buffer.alloc(channels[0].length * channels.length * width);
  let offset = 0;
  for (let i = 0; i < channels[0].length; i++) {
    for (const channel of channels) offset = raw.writeIntLE(channel[i], offset, width);
  }
  return raw;
}

let state = 1;

/** A number from -1 to 1. */
function random(): number {
  state = (state * 48271) % 0x7fffffff;
  return (2 * state) / 0x7fffffff - 1;
}

/** Signals that cover all methods of the encoder. */
const signals: ((i: number, channel: number) => number)[] = [
  function music(i, c) {
    return 0.4 * Math.sin(i * 0.02) + 0.3 * Math.sin(i * 0.131 + c) + 0.01 * random();
  },
  random,
  function silence() {
    return 0;
  },
  function click(i) {
    return i === 5000 ? -1 : 0;
  },
  function square(i) {
    return i % 100 < 50 ? 1 : -1;
  },
  function slowSine(i) {
    return Math.sin(i * 0.001);
  },
  function oppositeChannels(i, c) {
    return (c ? -1 : 1) * Math.sign(Math.sin(i * i));
  },
  function emptyLowBits(i) {
    return Math.round(60 * Math.sin(i * 0.1)) / 64;
  },
];

function quantize(sample: number, bits: number): number {
  const scale = 2 ** (bits - 1);
  return Math.max(-scale, Math.min(scale - 1, Math.round(sample * scale)));
}

describe.skipIf(!findTool('flac'))('a FLAC stream', () => {
  it.each([
    { bits: 8, channels: 1, rate: 8000 },
    { bits: 16, channels: 2, rate: 44100 },
    { bits: 24, channels: 2, rate: 48000 },
    { bits: 24, channels: 8, rate: 192000 },
    { bits: 13, channels: 3, rate: 11025 },
    { bits: 20, channels: 6, rate: 655350 },
  ])('holds every sample of $channels channels of $bits bits at $rate Hz', ({ bits, channels, rate }) => {
    const each = 9001;
    const samples = Array.from({ length: channels }, (_, c) =>
      Int32Array.from({ length: signals.length * each }, (_, i) =>
        quantize(signals[Math.floor(i / each)](i % each, c), bits),
      ),
    );
    const digest = createHash('md5').update(interleave(samples, bits)).digest('hex');
    for (let level = 0; level <= 8; level++) {
      const stream = encode(samples, { rate, bits, level });
      expect(stream.toString('hex', 26, 42)).toBe(digest);
      // The decoder verifies the digest of the samples.
      expect(spawnSync('flac', ['-t', '-s', '-'], { input: stream }).status).toBe(0);
    }
  });

  it('is as small as that of the reference encoder at each level', () => {
    const bits = 24;
    const frames = 10 * 44100;
    // Decaying plucked strings with some hiss. The second channel is softer.
    const string = (i: number, pitch: number) =>
      Math.exp(-(i % 22050) / 9000) * Math.sin((i * pitch) / 7000 + Math.sin((i * pitch) / 3500));
    const samples = [0, 1].map((c) =>
      Int32Array.from({ length: frames }, (_, i) => {
        const chord = string(i, 220) + string(i + 5000, 277 + 3 * c) + string(i + 9000, 330 + c);
        return quantize((0.25 - 0.05 * c) * chord + 0.001 * random(), bits);
      }),
    );
    const raw = interleave(samples, bits);
    const format =
      '--force-raw-format --endian=little --sign=signed --channels=2 --bps=24 --sample-rate=44100';
    for (let level = 0; level <= 8; level++) {
      const settings = `-${level} -s -c --no-padding --no-seektable ${format} -`.split(' ');
      const reference = spawnSync('flac', settings, { input: raw, maxBuffer: 1 << 28 }).stdout.length;
      expect(encode(samples, { bits, level }).length / reference).toBeLessThan(1.02);
    }
  });
});

describe('an encoder', () => {
  it('rejects settings that the format does not support', () => {
    expect(dsp.x.flac_new(44100, 9, 16, 5)).toBe(0);
    expect(dsp.x.flac_new(44100, 2, 25, 5)).toBe(0);
    expect(dsp.x.flac_new(0, 2, 16, 5)).toBe(0);
  });

  it('leaks no memory', () => {
    const samples = [new Int32Array(5000), new Int32Array(5000)];
    encode(samples, { level: 8 });
    const size = dsp.memory.byteLength;
    for (let i = 0; i < 200; i++) encode(samples, { level: 8 });
    expect(dsp.memory.byteLength).toBe(size);
  });
});
