import { BufferTarget, EncodedAudioPacketSource, EncodedPacket, Mp4OutputFormat, Output } from 'mediabunny';
import { expect, test } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import { loadDsp } from '../../engine/dsp';
import { decodeAudioFile } from '../decode-file';
import { encodeAudio } from '../export/encode-audio';
import { normalizeExportOptions } from '../export/export-options';
import { joinBytes } from './bytes';
import { FlacWriter } from './flac-writer';
import { Mp4AudioMuxer } from './mp4-muxer';
import { writeWav } from './wav-file';

/** A packet of 1024 frames. */
const silentFrame = new Uint8Array([0x01, 0x18, 0x20, 0x07]);

test('opens a compressed file at its own sample rate, with its tags', async () => {
  const file = new Mp4AudioMuxer({ sampleRate: 44100, channels: 1, frames: 20480, meta: { title: 'Still' } });
  for (let packet = 0; packet < 20; packet++) file.add(silentFrame);
  const { channels, ...audio } = await decodeAudioFile(
    await new Blob(await file.finish()).arrayBuffer(),
    'Still.M4A',
  );
  expect(audio).toEqual({
    sampleRate: 44100,
    bitDepth: 16,
    float: false,
    format: 'm4a',
    markers: [],
    meta: { title: 'Still' },
  });
  expect(channels.map(({ length }) => length)).toEqual([20480]);
  const twice = await new Blob([...(await file.finish()), ...(await file.finish())]).arrayBuffer();
  expect((await decodeAudioFile(twice, 'joined.m4a')).channels[0].length).toBe(2 * 20480);
});

test.each([
  ['a part of a broadcast whose timestamps do not start at 0', 4, 1],
  ['a recording whose clock runs slower than its sound', 0, 0.9],
  ['a recording whose clock runs faster than its sound', 0, 2],
])('opens all of %s', async (_, start, clock) => {
  const target = new BufferTarget();
  const format = new Mp4OutputFormat({ fastStart: start > 0 && 'fragmented' });
  const output = new Output({ format, target });
  const source = new EncodedAudioPacketSource('aac');
  output.addAudioTrack(source);
  await output.start();
  const decoderConfig = {
    codec: 'mp4a.40.2',
    sampleRate: 48000,
    numberOfChannels: 1,
    description: new Uint8Array([0x11, 0x88]),
  };
  for (let i = 0; i < 20; i++) {
    const [timestamp, duration] = [start + (clock * i * 1024) / 48000, 1024 / 48000];
    await source.add(new EncodedPacket(silentFrame, 'key', timestamp, duration), { decoderConfig });
  }
  await output.finalize();
  const { flaw, channels } = await decodeAudioFile(target.buffer!, 'part.m4a');
  expect([flaw, channels[0].length]).toEqual([undefined, 20480]);
});

test('decodes a 16-bit FLAC file exactly', async () => {
  const samples = Float32Array.from({ length: 65536 }, (_, i) => (i - 32768) / 32768);
  const flac = new FlacWriter(
    { sampleRate: 48000, channels: 1, frames: 65536, bitDepth: 16 },
    await loadDsp(),
  );
  await flac.write([samples], samples.length);
  const { channels } = await decodeAudioFile(await (await flac.finish()).arrayBuffer(), 'take.flac');
  expect(channels[0].findIndex((sample, i) => sample !== samples[i])).toBe(-1);
});

/** 25 seconds, longer than one piece, without repetitions. */
async function encodeSweep(format: 'mp3' | 'flac' | 'opus'): Promise<Uint8Array<ArrayBuffer>> {
  const samples = Float32Array.from({ length: 1_200_000 }, (_, i) => Math.sin(i * (0.02 + i * 1e-7)) / 2);
  const channels = [SampleChannel.fromSamples(samples)];
  const { options } = normalizeExportOptions(format, { sampleRate: 48000, channels: 1 });
  const file = await encodeAudio({ sampleRate: 48000, channels }, options);
  return new Uint8Array(await file.arrayBuffer());
}

test.each(['mp3', 'flac', 'opus'] as const)(
  'damage in %s only silences the damaged part, and a missing end is reported',
  async (format) => {
    const bytes = await encodeSweep(format);
    const whole = await decodeAudioFile(bytes.slice().buffer, `a.${format}`);
    expect([whole.flaw, whole.channels[0].length]).toEqual([undefined, 1_200_000]);

    const damaged = bytes.slice().fill(0, bytes.length / 2, bytes.length / 2 + 5000);
    const { flaw, channels } = await decodeAudioFile(damaged.buffer, `a.${format}`);
    const differs = (sample: number, i: number) => Math.abs(sample - whole.channels[0][i]) > 1e-4;
    const first = channels[0].findIndex(differs);
    const last = channels[0].findLastIndex(differs);
    expect([flaw, channels[0].length, first > 0]).toEqual(['damaged', 1_200_000, true]);
    expect(last - first).toBeLessThan(3 * 48000);

    const cutOff = await decodeAudioFile(bytes.slice(0, bytes.length / 2).buffer, `a.${format}`);
    expect(cutOff.channels[0].length).toBeLessThan(800_000);
    expect(cutOff.flaw).toBe('incomplete');
  },
);

test('opens a chained Ogg file completely', async () => {
  const whole = await encodeSweep('opus');
  const alone = (await decodeAudioFile(whole.slice().buffer, 'a.opus')).channels[0];
  const joined = await decodeAudioFile(joinBytes([whole, whole]).buffer, 'radio.ogg');
  expect([joined.flaw, joined.channels[0].length]).toEqual([undefined, 2 * alone.length]);
  for (const part of [0, 1]) {
    const at = part * alone.length;
    expect(alone.findIndex((sample, i) => joined.channels[0][at + i] !== sample)).toBe(-1);
  }
});

test('opens a WAV file with any extension', async () => {
  const samples = Float32Array.from({ length: 1000 }, (_, i) => i / 1000);
  const wav = writeWav({ sampleRate: 96000, channels: [samples, samples], bitDepth: 32 });
  const audio = await decodeAudioFile(await wav.arrayBuffer(), 'take.wma');
  expect(audio).toMatchObject({ sampleRate: 96000, format: 'wav' });
  expect(audio.channels[1]).toEqual(samples);
});

test.each([
  ['song.wma', 'x', '"song.wma" is Windows Media Audio, which browsers cannot decode.'],
  ['memo.mp3', '#!AMR\n', '"memo.mp3" is AMR, which browsers cannot decode.'],
  ['song.mp3', 'x', '"song.mp3" could not be decoded. It may be damaged'],
  ['clip.mp4', 'x', 'No audio could be read from "clip.mp4". The video may have no audio track'],
  ['', '', '"This file" is empty.'],
])('reports why a file cannot be opened: %s', async (name, contents, message) => {
  await expect(decodeAudioFile(await new Blob([contents]).arrayBuffer(), name)).rejects.toThrow(message);
});
