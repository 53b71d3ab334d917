import { expect, test } from 'vitest';
import { readAiff } from './aiff-reader';
import { AiffWriter } from './aiff-writer';
import type { WriterOptions } from './audio-writer';
import { readChunks } from './chunks';
import type { MarkerData } from './decoded-audio';
import { hasTools, runTool } from './test-tools';
import { utf8Text } from './text';
import { readWav } from './wav-reader';

async function exportSine(options: WriterOptions): Promise<Uint8Array<ArrayBuffer>> {
  const writer = new AiffWriter({ dither: 'none', ...options });
  const samples = Float32Array.from({ length: options.frames }, (_, i) => Math.sin(i / 9));
  await writer.write(
    Array.from({ length: options.channels }, () => samples),
    options.frames,
  );
  return new Uint8Array(await (await writer.finish()).arrayBuffer());
}

const marker = (start: number, name: string): MarkerData => {
  return { start, duration: 0, name, description: '', type: 'cue' };
};

test('an AIFF export preserves samples, metadata and markers', async () => {
  const markers: MarkerData[] = [
    marker(0, 'Intro'),
    marker(50, 'Über → 8'),
    marker(101, ''),
    { start: 20, duration: 5, name: 'a', description: 'Quiet – häh?', type: 'subclip' },
    marker(30, 'ü'.repeat(200)),
  ];
  const meta = { title: 'Zwölf', artist: 'Duo', comment: 'Live', album: 'Nr. 1', publisher: 'Own' };
  const bytes = await exportSine({ sampleRate: 44100, channels: 1, frames: 101, bitDepth: 8, markers, meta });
  const ids = Array.from(readChunks(bytes, false), ({ id }) => id);
  expect(ids).toEqual(['COMM', 'MARK', 'APPL', 'NAME', 'AUTH', 'ANNO', 'ID3 ', 'SSND']);
  const { channels, ...audio } = readAiff(bytes);
  expect(audio).toEqual({
    sampleRate: 44100,
    bitDepth: 8,
    float: false,
    meta,
    markers: [markers[0], markers[3], markers[4], markers[1], marker(101, 'Marker 3')],
  });
  expect(channels[0][7]).toBe(Math.round(Math.sin(7 / 9) * 128) / 128);
  const tooLong = { sampleRate: 48000, channels: 2, frames: 2 ** 30, bitDepth: 16 };
  expect(() => new AiffWriter(tooLong)).toThrow('AIFF files are limited to 4 GB.');
});

test('reads an AIFF recording without sizes, and reports a truncated one', async () => {
  const bytes = await exportSine({ sampleRate: 44100, channels: 1, frames: 100, bitDepth: 16 });
  const soundAt = [...readChunks(bytes, false)].find(({ id }) => id === 'SSND')!.start;
  expect(readAiff(bytes.slice(0, soundAt + 108))).toMatchObject({
    flaw: 'incomplete',
    channels: [{ length: 50 }],
  });
  const unfinished = bytes.slice();
  // The file size, the number of frames and the size of the samples.
  for (const at of [4, 22, soundAt - 4]) unfinished.fill(0, at, at + 4);
  expect(readAiff(unfinished)).toEqual({ ...readAiff(bytes), flaw: undefined });
});

test('exports floats as AIFC', async () => {
  const bytes = await exportSine({ sampleRate: 96000, channels: 2, frames: 10, bitDepth: 32 });
  expect(Array.from(readChunks(bytes, false), ({ id, size }) => [id, size])).toEqual([
    ['FVER', 4],
    ['COMM', 44],
    ['SSND', 88],
  ]);
  const { channels, ...audio } = readAiff(bytes);
  expect(audio).toMatchObject({ sampleRate: 96000, bitDepth: 32, float: true });
  expect(channels[1][9]).toBe(Math.fround(Math.sin(1)));
  const unknown = bytes.slice();
  unknown.set([0x69, 0x6d, 0x61, 0x34], 12 + 12 + 8 + 18);
  expect(() => readAiff(unknown)).toThrow('AIFF-C compression "ima4" is not supported.');
});

test.runIf(hasTools('ffmpeg', 'soxi'))(
  'other programs decode AIFF files to the same samples',
  { timeout: 60000 },
  async () => {
    const decode = (bytes: Uint8Array<ArrayBuffer>) =>
      readWav(runTool('ffmpeg', ['-i', 'IN', '-c:a', 'pcm_f32le', '-f', 'wav', 'OUT'], bytes)).channels;
    for (const codec of ['pcm_s16le', 'pcm_s24be', 'pcm_f64be', 'pcm_alaw']) {
      const source = ['-f', 'lavfi', '-i', 'sine=duration=0.01:sample_rate=32000', '-ac', '2'];
      const original = runTool('ffmpeg', [...source, '-c:a', codec, '-f', 'aiff', 'OUT']);
      expect(readAiff(original).channels, codec).toEqual(decode(original));
    }
    // One of the two titles makes a tag of odd length.
    for (const [bitDepth, album] of [[8, 'A'] as const, [24, 'AB'] as const]) {
      const options = { sampleRate: 11025, channels: 3, frames: 333, bitDepth, meta: { album } };
      const made = await exportSine(options);
      expect(utf8Text(runTool('soxi', ['-s', 'IN'], made))).toBe('333\n');
      expect(decode(made), `${bitDepth}-bit`).toEqual(readAiff(made).channels);
    }
  },
);
