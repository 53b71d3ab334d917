import { expect, test } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import { joinPieces } from '../decode/join-pieces';
import { decodePcmPiece, splitPcm } from '../decode/pcm-piece';
import type { WriterOptions } from './audio-writer';
import { joinBytes, viewOf } from './bytes';
import { parseChunkFile, readChunkFile } from './chunk-file';
import { buildChunk, readChunks } from './chunks';
import type { DecodedAudio, MarkerData } from './decoded-audio';
import { metadataFields } from './metadata';
import { hasTools, runTool } from './test-tools';
import { utf8Bytes, utf8Text } from './text';
import { writeWav } from './wav-file';
import { findMpegInWav, readWav, readWavHeader } from './wav-reader';
import { buildWavHeader, WavWriter } from './wav-writer';
import { buildXmpPacket } from './xmp';

async function bytesOf(file: Blob): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await file.arrayBuffer());
}

/** Exports a different ramp on each channel. */
function ramps(channels: number, frames: number): Float32Array[] {
  return Array.from({ length: channels }, (_, channel) =>
    Float32Array.from({ length: frames }, (_, i) => ((i % 200) / 100 - 1) / (channel + 1)),
  );
}

async function exportRamps(options: WriterOptions): Promise<Uint8Array<ArrayBuffer>> {
  const writer = new WavWriter({ dither: 'none', ...options });
  await writer.write(ramps(options.channels, options.frames), options.frames);
  return bytesOf(await writer.finish());
}

function largestDifference(a: Float32Array, b: Float32Array): number {
  if (a.length !== b.length) return Number.POSITIVE_INFINITY;
  return a.reduce((largest, sample, i) => Math.max(largest, Math.abs(sample - b[i])), 0);
}

const point: MarkerData = { start: 12000, duration: 0, name: 'A', description: '', type: 'cue' };

test('an export has the standard chunks, and is read back exactly', async () => {
  const options = { sampleRate: 48000, channels: 2, frames: 48000, bitDepth: 24 };
  const bytes = await exportRamps({ ...options, meta: { title: 'T' }, markers: [point] });
  expect(bytes.length).toBe(288128);
  expect(new DataView(bytes.buffer).getUint32(4, true)).toBe(288120);
  expect(Array.from(readChunks(bytes, true), ({ id }) => id)).toEqual([
    'fmt ',
    'LIST',
    'data',
    'cue ',
    'LIST',
  ]);
  const { channels, ...audio } = readWav(bytes);
  expect(audio).toEqual({
    sampleRate: 48000,
    bitDepth: 24,
    float: false,
    meta: { title: 'T' },
    markers: [point],
  });
  ramps(2, 48000).forEach((samples, channel) => {
    expect(samples.every((sample, i) => Math.abs(sample - channels[channel][i]) <= 2 ** -23)).toBe(true);
  });
});

test('preserves markers and all supported fields', async () => {
  const absent = ['albumArtist', 'composer', 'bpm', 'key'];
  const stored = metadataFields.filter(({ id }) => !absent.includes(id));
  const texts = {
    ...Object.fromEntries(stored.map(({ id }, i) => [id, `${i}–ü`])),
    bextTimeRef: '18446744073709551614',
    bextCodingHistory: 'A=PCM\nB=2',
    cartTagText: 'one\ntwo',
    cartUserDef: `x${'ü'.repeat(40)}`,
  };
  const markers: MarkerData[] = [
    { start: 5, duration: 0, name: '', description: 'Where the choir comes in', type: 'cue' },
    { start: 7, duration: 9, name: 'Straße', description: '', type: 'cue' },
    { start: 8, duration: 0, name: 'Two', description: '', type: 'cd' },
    { start: 9, duration: 2, name: 'Spot', description: '', type: 'cart' },
  ];
  const options = { sampleRate: 44100, channels: 1, frames: 11, bitDepth: 8, meta: texts };
  const audio = readWav(await exportRamps({ ...options, markers }));
  expect(audio.meta).toEqual({ ...texts, cartUserDef: `x${'ü'.repeat(31)}` });
  expect(audio.markers).toEqual([markers[0], { ...markers[1], duration: 4 }, markers[2], markers[3]]);
});

test('ignores what other programs leave after the end of a text', () => {
  const meta = { year: '1996\0\x07', bextOriginator: 'Recorder\0rest' };
  const { meta: read } = readWav(buildWavHeader({ sampleRate: 8000, channels: 1, frames: 0, meta }));
  expect(read).toEqual({ year: '1996', bextOriginator: 'Recorder' });
});

test('writes CRLF line breaks in the bext chunk, or LF if only that fits', () => {
  const written = (bextDescription: string) =>
    utf8Text(buildWavHeader({ sampleRate: 8000, channels: 1, frames: 0, meta: { bextDescription } }));
  expect(written('sTAKE=3\nsTRK1=Boom')).toContain('sTAKE=3\r\nsTRK1=Boom\0');
  const full = `${'x'.repeat(251)}\nlast`;
  expect(written(full)).toContain(full);
});

test('preserves hundreds of markers', async () => {
  const markers = Array.from({ length: 300 }, (_, i): MarkerData => {
    return { start: i, duration: i % 3, name: `Take ${i}`, description: '', type: 'cue' };
  });
  const bytes = await exportRamps({ sampleRate: 44100, channels: 1, frames: 400, markers });
  expect(readWav(bytes).markers).toEqual(markers);
});

test('writes RF64 if a file is too long for RIFF', () => {
  const options = { sampleRate: 44100, channels: 1, bitDepth: 8, meta: { title: 'T' } };
  const frames = 0xfffffff0 - 36 - (buildWavHeader({ ...options, frames: 0 }).length - 8);
  const riff = buildWavHeader({ ...options, frames });
  const rf64 = buildWavHeader({ ...options, frames: frames + 1 });
  expect([...readChunks(riff, true)].at(-1)).toMatchObject({ id: 'data', declaredSize: frames });
  expect([...readChunks(rf64, true)].at(-1)).toMatchObject({ id: 'data', declaredSize: frames + 1 });
  expect(readWavHeader(rf64).pcm.frames).toBe(0);
  rf64.set(utf8Bytes('BW64'));
  expect(readWavHeader(rf64).sampleRate).toBe(44100);
});

test('INFO entries have priority, then the first chunk with the field', () => {
  const header = buildWavHeader({ sampleRate: 8000, channels: 1, frames: 0 });
  const xmp = buildChunk('_PMX', utf8Bytes(buildXmpPacket({ title: 'XMP', source: 'Tape' })!));
  const tagged = (meta: Record<string, string>) => {
    const bytes = buildWavHeader({ sampleRate: 8000, channels: 1, frames: 0, meta });
    return readWav(joinBytes([header.subarray(0, 36), xmp, bytes.subarray(36)])).meta;
  };
  expect(tagged({ title: 'INFO' })).toEqual({ title: 'INFO', source: 'Tape' });
  expect(tagged({ cartCutId: '7' })).toEqual({ title: 'XMP', source: 'Tape', cartCutId: '7' });
});

test('writes sample channels of any length in memory, and pads odd data', async () => {
  const samples = Float32Array.from({ length: 70001 }, (_, i) => Math.sin(i));
  const channel = SampleChannel.fromSamples(samples);
  const whole = await bytesOf(writeWav({ sampleRate: 8000, channels: [channel], bitDepth: 32 }));
  expect(largestDifference(readWav(whole).channels[0], samples)).toBe(0);
  const small = await bytesOf(
    writeWav({ sampleRate: 8000, channels: [channel], bitDepth: 8, markers: [point] }),
  );
  expect(new DataView(small.buffer).getUint32(4, true)).toBe(small.length - 8);
  expect(readWav(small).markers).toEqual([point]);
  const loud = new Float32Array([1, -1, 2, 0.5]);
  const steps = await bytesOf(writeWav({ sampleRate: 8000, channels: [loud], dither: false }));
  expect([...new Int16Array(steps.buffer, 44)]).toEqual([32767, -32768, 32767, 16384]);
});

test('reads a recording without sizes after a loss of power', async () => {
  const bytes = await exportRamps({ sampleRate: 8000, channels: 1, frames: 4 });
  const view = new DataView(bytes.buffer);
  // A correct size, or one that was written before the audio.
  for (const riffSize of [bytes.length - 8, 0, 36]) {
    view.setUint32(4, riffSize, true);
    view.setUint32(40, 0, true);
    const { channels, flaw } = readWav(bytes);
    expect([channels[0].length, flaw]).toEqual([4, undefined]);
  }
  // The size that some programs write for a stream with frames of six bytes.
  view.setUint32(40, 0x7fffeffc, true);
  expect(readWav(bytes)).toMatchObject({ flaw: undefined });
  const empty = await exportRamps({ sampleRate: 8000, channels: 1, frames: 0, markers: [point] });
  expect(readWav(empty)).toMatchObject({ channels: [new Float32Array()], markers: [{ name: 'A' }] });
});

test('finds audio after the declared end, and ignores other data there', async () => {
  const bytes = await exportRamps({ sampleRate: 8000, channels: 2, frames: 20_000, bitDepth: 24 });
  const ixml = buildChunk('iXML', utf8Bytes('<TRACK>Boom</TRACK>'.repeat(500)));
  const picture = new Uint8Array(2 ** 20).map((_, i) => (i * i * 40503) >> 7);
  const zeros = new Uint8Array(3 * 2 ** 20);
  const open = async (statedFrames: number, ...behind: Uint8Array[]) => {
    viewOf(bytes).setUint32(40, statedFrames * 6, true);
    const file = new Blob([bytes, ...behind] as BlobPart[]);
    const { pcm, flaw } = parseChunkFile(await readChunkFile(file));
    return [pcm.frames, flaw];
  };
  expect(await open(20_000, ixml)).toEqual([20_000, undefined]);
  expect(await open(20_000, zeros)).toEqual([20_000, undefined]);
  expect(await open(20_000, picture)).toEqual([20_000, 'trailing data']);
  expect(await open(0, ixml)).toEqual([20_000, undefined]);
  expect(await open(7000)).toEqual([20_000, 'longer than declared']);
  expect(await open(7000, ixml)).toEqual([20_000, 'longer than declared']);
  const [frames, flaw] = await open(7000, picture);
  expect([Number(frames) > 19_000, Number(frames) <= 20_000, flaw]).toEqual([true, true, 'trailing data']);
});

test('reads a file longer than one window, and the chunks after its samples', async () => {
  const frames = 6_000_001;
  const bytes = await exportRamps({ sampleRate: 8000, channels: 1, frames, bitDepth: 24, markers: [point] });
  const file = new Blob([bytes]);
  const { pcm, ...facts } = parseChunkFile(await readChunkFile(file));
  const pieces = [...splitPcm(file, pcm)].map(async ({ piece, ...place }) => {
    return { ...place, decoded: await decodePcmPiece(piece) };
  });
  const joined = joinPieces(await Promise.all(pieces), { start: 0, length: {}, isTruncated: false });
  const { channels, ...expected } = readWav(bytes);
  expect(pieces.length).toBeGreaterThan(1);
  expect(facts).toEqual({ ...expected, format: 'wav' });
  expect(joined.channels.map(({ length }) => length)).toEqual([frames]);
  expect(largestDifference(joined.channels[0].toArray(), channels[0])).toBe(0);
});

test.each([
  ['Layer II', 0x50],
  ['MP3', 0x55],
])('finds the %s stream in a WAV file', async (_, tag) => {
  const file = await bytesOf(writeWav({ sampleRate: 48000, channels: [new Float32Array(100)] }));
  expect(findMpegInWav(readChunks(file, true))).toBeNull();
  file[20] = tag;
  expect(findMpegInWav(readChunks(file, true))).toMatchObject({ start: 44, size: 200 });
});

test('reads NaN as silence', async () => {
  const samples = new Float32Array([0.5, Number.NaN, Number.POSITIVE_INFINITY, -2]);
  const bytes = await bytesOf(writeWav({ sampleRate: 8000, channels: [samples], bitDepth: 32 }));
  expect([...readWav(bytes).channels[0]]).toEqual([0.5, 0, 0, -2]);
});

test('reports what is wrong with damaged and unknown files', async () => {
  const bytes = await exportRamps({ sampleRate: 8000, channels: 1, frames: 4 });
  const patched = (at: number, ...values: number[]) => {
    const copy = bytes.slice();
    copy.set(values, at);
    return () => readWav(copy);
  };
  expect(patched(0, 0)).toThrow('Not a WAV file');
  expect(patched(36, 0)).toThrow('The WAV file has no audio data.');
  expect(patched(22, 0)).toThrow('The WAV file header is damaged.');
  expect(patched(22, 2, 128)).toThrow('The WAV file header is damaged.');
  expect(patched(20, 17)).toThrow('This WAV encoding is not supported.');
  expect(patched(34, 12)).toThrow('12-bit WAV files are not supported.');
  expect(patched(40, 255, 255, 255, 255)()).toMatchObject({ flaw: undefined, channels: [{ length: 4 }] });
  expect(patched(40, 255)()).toMatchObject({ flaw: 'incomplete', channels: [{ length: 4 }] });
});

test.runIf(hasTools('sox'))(
  'other programs decode WAV files to the same samples',
  { timeout: 60000 },
  async () => {
    const floats = (bytes: Uint8Array) => new Float32Array(new Uint8Array(bytes).buffer);
    const interleave = ({ channels }: DecodedAudio) =>
      Float32Array.from({ length: channels[0].length * channels.length }, (_, i) => {
        return channels[i % channels.length][Math.floor(i / channels.length)];
      });
    const decode = (bytes: Uint8Array<ArrayBuffer>) =>
      floats(runTool('sox', ['-t', 'wav', 'IN', '-t', 'raw', '-e', 'float', '-b', '32', 'OUT'], bytes));
    for (const [channels, encoding, bits] of [
      [1, 'a-law', 8],
      [2, 'mu-law', 8],
      [1, 'unsigned', 8],
      [2, 'signed', 16],
      [6, 'signed', 24],
      [1, 'signed', 32],
      [2, 'float', 64],
    ] as const) {
      const format = ['-r', '48000', '-c', `${channels}`, '-e', encoding, '-b', `${bits}`, '-t', 'wav'];
      const made = runTool('sox', ['-D', '-n', ...format, 'OUT', 'synth', '0.01', 'sine', '300-3000']);
      expect(largestDifference(interleave(readWav(made)), decode(made)), encoding).toBeLessThan(1e-7);
    }
    const surround = await exportRamps({ sampleRate: 96000, channels: 3, frames: 1001, bitDepth: 24 });
    expect(utf8Text(runTool('soxi', ['-s', 'IN'], surround))).toBe('1001\n');
    expect(largestDifference(interleave(readWav(surround)), decode(surround))).toBe(0);
  },
);
