import { expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import { viewOf } from '../formats/bytes';
import type { ForeignMetadata } from '../formats/foreign-metadata';
import { readForeignTags, readTags } from '../formats/tags';
import { hasTools, runTool } from '../formats/test-tools';
import { fourCc, latin1Bytes, utf8Text } from '../formats/text';
import { readWav } from '../formats/wav-reader';
import { type ExportOptions, normalizeExportOptions } from './export-options';
import { runExport } from './run-export';

const dsp = makeDsp();

interface Source {
  readonly rate?: number;
  readonly channels: readonly Float32Array[];
  readonly meta?: Record<string, string>;
  readonly foreign?: readonly ForeignMetadata[];
}

async function encode(
  { rate = 48000, channels, meta = {}, foreign }: Source,
  wanted: Partial<ExportOptions>,
): Promise<Uint8Array<ArrayBuffer>> {
  const source = { sampleRate: rate, channels: channels.length, bitDepth: 32 };
  const { options } = normalizeExportOptions(wanted.format, { ...source, ...wanted });
  const frames = channels[0].length;
  const resampler = { quality: 50, filter: true };
  const job = { options, sourceRate: rate, frames, markers: [], meta, foreign, resampler };
  const read = async (at: number, n: number) => channels.map((samples) => samples.slice(at, at + n));
  return new Uint8Array(await (await runExport(job, dsp, read)).arrayBuffer());
}

function music(frames: number, seed = 1): Float32Array {
  return Float32Array.from(
    { length: frames },
    (_, i) => 0.5 * Math.sin(i * 0.05 * seed) * Math.sin(i * 0.0007),
  );
}

function largestDifference(a: ArrayLike<number>, b: ArrayLike<number>): number {
  let largest = a.length === b.length ? 0 : Number.POSITIVE_INFINITY;
  for (let i = 0; i < a.length; i++) largest = Math.max(largest, Math.abs(a[i] - b[i]));
  return largest;
}

test('resampled files have the exact length, without a seam between blocks', async () => {
  const sine = (rate: number, frames: number) =>
    Float32Array.from({ length: frames }, (_, i) => Math.sin((2000 * Math.PI * i) / rate));
  const source = { channels: [sine(48000, 200000)] };
  const [converted] = readWav(await encode(source, { format: 'wav', sampleRate: 44100 })).channels;
  expect(converted.length).toBe(183750);
  const inner = [1000, -1000] as const;
  const wanted = sine(44100, 183750);
  expect(largestDifference(converted.subarray(...inner), wanted.subarray(...inner))).toBeLessThan(1e-4);
});

test('averages, drops or repeats channels', async () => {
  const surround = [0.6, 0, 0, 0, 0, 0].map((value) => new Float32Array(70000).fill(value));
  const values = async (channels: Float32Array[], count: number) => {
    const file = readWav(await encode({ channels }, { format: 'wav', channels: count }));
    return file.channels.map((samples) => [...new Set(samples)]);
  };
  expect(await values(surround, 1)).toEqual([[Math.fround(0.1)]]);
  expect(await values(surround, 2)).toEqual([[Math.fround(0.6)], [0]]);
  expect(await values(surround.slice(0, 1), 2)).toEqual([[Math.fround(0.6)], [Math.fround(0.6)]]);
});

test('drops the length that iTunes stores for players, which would cut the new audio', async () => {
  const comment = (text: string) => ({ kind: 'id3v2.3', id: 'COMM', body: latin1Bytes(text) }) as const;
  const [volume, length] = [comment('\0engiTunNORM\0 0'), comment('\0engiTunSMPB\0 0')];
  const utf16 = comment(`\x01engÿþ${[...'iTunSMPB'].join('\0')}\0\0\0ÿþ0\0`);
  const file = await encode({ channels: [music(4800)], foreign: [volume, length, utf16] }, { format: 'mp3' });
  expect(readForeignTags(file)).toEqual([volume]);
});

test('exports an empty range as a file without audio', async () => {
  const source = { channels: [new Float32Array()] };
  expect(readWav(await encode(source, { format: 'wav', sampleRate: 44100 })).channels[0].length).toBe(0);
  expect(fourCc(await encode(source, { format: 'flac' }), 0)).toBe('fLaC');
});

test('rejects with the reason and frees everything if reading fails or the DSP module is missing', async () => {
  const job = (wanted: Partial<ExportOptions>) => ({
    options: normalizeExportOptions(wanted.format, { sampleRate: 48000, ...wanted }).options,
    ...{ sourceRate: 48000, frames: 5e5, markers: [], meta: {}, resampler: { quality: 50, filter: true } },
  });
  const read = () => Promise.reject(new Error('Gone'));
  await expect(runExport(job({ format: 'flac' }), null, read)).rejects.toThrow(
    'FLAC encoding needs the DSP module.',
  );
  await expect(runExport(job({ format: 'wav', sampleRate: 44100 }), null, read)).rejects.toThrow(
    'Sample rate conversion needs the DSP module.',
  );
  const converted = job({ format: 'flac', sampleRate: 44100 });
  await expect(runExport(converted, dsp, read)).rejects.toThrow('Gone');
  const used = dsp.memory.byteLength;
  for (let i = 0; i < 50; i++) await runExport(converted, dsp, read).catch(() => {});
  expect(dsp.memory.byteLength).toBe(used);
});

test.runIf(hasTools('flac'))('FLAC contains the same samples as WAV, and the tags', async () => {
  const source = { channels: [music(48000), music(48000, 1.01)], meta: { title: 'T' } };
  const wanted = { bitDepth: 24, dither: 'none' } as const;
  const file = await encode(source, { format: 'flac', ...wanted });
  const firstFrame = 4186;
  expect([viewOf(file).getUint32(22), viewOf(file).getUint16(firstFrame) >> 2]).toEqual([48000, 0x3ffe]);
  expect(readTags(file)).toEqual({ title: 'T' });
  const decoded = readWav(runTool('flac', ['-d', '-s', '-f', '-o', 'OUT', 'IN'], file));
  const { channels, bitDepth } = readWav(await encode(source, { format: 'wav', ...wanted }));
  expect([decoded.channels, decoded.bitDepth]).toEqual([channels, bitDepth]);
});

test.runIf(hasTools('ffmpeg')).each([
  { rate: 44100, channels: 2, bitrate: 192 },
  { rate: 48000, channels: 1, bitrate: 32 },
  { rate: 44100, channels: 1, bitrate: 56 },
  { rate: 22050, channels: 1, bitrate: 160 },
  { rate: 8000, channels: 2, bitrate: 64 },
  { rate: 48000, channels: 2, bitrate: 224 },
  { rate: 48000, channels: 2, bitrate: 256 },
])(
  'an MP3 file of $channels channels at $rate Hz and $bitrate kbps plays what went into it as loud, frame by frame',
  async ({ rate, channels, bitrate }) => {
    const sound = new Float32Array(rate + 100);
    sound[1000] = 0.9;
    for (let i = rate / 2; i < rate; i++) sound[i] = 0.25 * Math.sin((2 * Math.PI * 400 * i) / rate);
    const source = { rate, channels: Array(channels).fill(sound) };
    const file = await encode(source, { format: 'mp3', settings: { bitrate } });
    const [decoded] = readWav(
      runTool('ffmpeg', ['-i', 'IN', '-f', 'wav', '-c:a', 'pcm_f32le', 'OUT'], file),
    ).channels;
    expect(decoded.length).toBe(sound.length);
    expect(Math.abs(decoded.indexOf(decoded.reduce((a, b) => Math.max(a, b))) - 1000)).toBeLessThan(4);
    const tone = decoded.subarray(0.7 * rate, 0.9 * rate);
    const level = Math.sqrt((2 * tone.reduce((sum, sample) => sum + sample ** 2, 0)) / tone.length);
    expect(level / 0.25).toBeCloseTo(1, 2);
  },
);

test('MP3 starts with an info frame that has the bit rate of the stream', async () => {
  const file = await encode({ rate: 44100, channels: [music(44100), music(44100)] }, { format: 'mp3' });
  expect([...file.subarray(0, 3)]).toEqual([0xff, 0xfb, 0xb0]);
  expect([fourCc(file, 36), utf8Text(file.subarray(156, 165))]).toEqual(['Info', 'LAME3.100']);
  expect([...file.subarray(177, 180)]).toEqual([0x24, 0x05, 0x7c]);
});
