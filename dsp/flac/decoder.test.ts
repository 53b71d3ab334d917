import { expect, test } from 'vitest';
import { makeDsp } from '../../tests/built-dsp';

const { x } = makeDsp();

const blocks = 12;

/** Blocks that cover all methods of the encoder. */
const signals: ((i: number, channel: number) => number)[] = [
  (i, c) => 0.4 * Math.sin(i * 0.02) + 0.3 * Math.sin(i * 0.131 + c),
  (i) => ((i * 48271) % 65537) / 32768 - 1,
  () => 0,
  (i) => (i === 700 ? -1 : 0),
  (i, c) => (c ? -1 : 1) * Math.sign(Math.sin(i * i)),
  (i) => Math.round(60 * Math.sin(i * 0.1)) / 64,
];

function makeStream(channels: number, bits: number, level: number) {
  const encoder = x.flac_new(48000, channels, bits, level);
  const blockFrames = x.flac_block_size(encoder);
  const scale = 2 ** (bits - 1);
  const frames: Uint8Array[] = [];
  const samples: Int32Array[] = [];
  for (let block = 0; block < blocks; block++) {
    const count = block === blocks - 1 ? 100 : blockFrames;
    const input = new Int32Array(x.memory.buffer, x.flac_input(encoder), channels * blockFrames);
    const signal = signals[block % signals.length];
    for (let i = 0; i < input.length; i++) {
      const sample = Math.round(signal(i % blockFrames, Math.floor(i / blockFrames)) * scale);
      input[i] = Math.min(scale - 1, Math.max(-scale, sample));
    }
    samples.push(input.slice());
    const length = x.flac_encode(encoder, count);
    frames.push(new Uint8Array(x.memory.buffer, x.flac_output(encoder), length).slice());
  }
  x.flac_free(encoder);
  return { blockFrames, frames, samples };
}

/** The decoded blocks of a stream by their position in it. */
function decode(stream: Uint8Array, channels: number, bits: number, blockFrames: number) {
  const decoder = x.unflac_new(stream.length, channels, bits, blockFrames);
  new Uint8Array(x.memory.buffer, x.unflac_input(decoder), stream.length).set(stream);
  const found = new Map<number, Float32Array[]>();
  for (let at = x.unflac_read(decoder, 0, stream.length); at > 0; ) {
    const output = x.unflac_output(decoder);
    const planes = Array.from({ length: channels }, (_, channel) =>
      new Float32Array(x.memory.buffer, output + 4 * channel * blockFrames, x.unflac_frames(decoder)).slice(),
    );
    found.set(x.unflac_position(decoder) / blockFrames, planes);
    at = x.unflac_read(decoder, at, stream.length);
  }
  x.unflac_free(decoder);
  return found;
}

test.each([
  [1, 16],
  [2, 16],
  [2, 24],
  [3, 13],
  [2, 8],
])('every sample of %i channels of %i bits comes back, at every level', (channels, bits) => {
  for (let level = 0; level <= 8; level++) {
    const { blockFrames, frames, samples } = makeStream(channels, bits, level);
    const found = decode(Buffer.concat(frames), channels, bits, blockFrames);
    expect(found.size).toBe(blocks);
    for (const [block, planes] of found) {
      expect(planes[0].length).toBe(block === blocks - 1 ? 100 : blockFrames);
      for (const [channel, plane] of planes.entries()) {
        const wrong = plane.findIndex(
          (sample, i) => sample * 2 ** (bits - 1) !== samples[block][channel * blockFrames + i],
        );
        expect([level, block, channel, wrong]).toEqual([level, block, channel, -1]);
      }
    }
  }
});

test('decodes 32-bit channels from their side signal, which has 33 bits', () => {
  const frame = Buffer.from('//hqrgA/rxAAP//////////FQAAAEABAD//////////Aypk=', 'base64');
  const [left, right] = decode(frame, 2, 32, 64).get(0)!;
  expect(left).toEqual(Float32Array.from({ length: 64 }, (_, i) => i / 64));
  expect(right).toEqual(left.map((sample) => 0 - sample));
});

test('skips damaged frames, and decodes the others unchanged', () => {
  const { blockFrames, frames } = makeStream(2, 16, 5);
  const whole = decode(Buffer.concat(frames), 2, 16, blockFrames);
  const middle = frames[6].length;
  for (let round = 0; round < 60; round++) {
    const damaged = frames[6].slice();
    damaged[(round * 7919) % middle] ^= 1 + (round % 255);
    const cut = round % 3 === 0 ? middle : (round * 31) % middle;
    const found = decode(
      Buffer.concat([...frames.slice(0, 6), damaged.subarray(0, cut), ...frames.slice(7)]),
      2,
      16,
      blockFrames,
    );
    expect([...found.keys()]).toEqual([...whole.keys()].filter((block) => block !== 6));
    expect(found.get(7)).toEqual(whole.get(7));
  }
});

test('rejects impossible formats, and leaks no memory', () => {
  expect([x.unflac_new(100, 9, 16, 4096), x.unflac_new(100, 2, 33, 4096)]).toEqual([0, 0]);
  x.unflac_free(x.unflac_new(2 ** 22, 2, 16, 4096));
  const size = x.memory.buffer.byteLength;
  for (let i = 0; i < 50; i++) x.unflac_free(x.unflac_new(2 ** 22, 2, 16, 4096));
  expect(x.memory.buffer.byteLength).toBe(size);
});
