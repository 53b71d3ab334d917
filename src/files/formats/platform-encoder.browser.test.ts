import { expect, test } from 'vitest';
import { Mp4AudioMuxer } from './mp4-muxer';
import { canEncodeWithPlatformEncoder, M4aWriter, OpusWriter } from './platform-encoder';

async function decode(file: Blob): Promise<Float32Array> {
  const context = new OfflineAudioContext(1, 1, 48000);
  return (await context.decodeAudioData(await file.arrayBuffer())).getChannelData(0);
}

test.each([48000, 48700, 100])('an Opus export of %i frames decodes to the exact length', async (frames) => {
  const samples = Float32Array.from({ length: frames }, (_, i) => 0.5 * Math.sin((i * 2 * Math.PI) / 96));
  const writer = new OpusWriter({ sampleRate: 48000, channels: 2, frames, meta: { title: 'T' } });
  await writer.init();
  await writer.write([samples, samples], frames);
  const decoded = await decode(await writer.finish());
  expect(decoded.length).toBe(frames);
  const error = decoded.reduce((largest, sample, i) => Math.max(largest, Math.abs(sample - samples[i])), 0);
  expect(error).toBeLessThan(0.1);
});

test('an M4A export decodes to the exact length', async () => {
  const silence = new Uint8Array([0x01, 0x18, 0x20, 0x07]);
  const file = new Mp4AudioMuxer({ sampleRate: 48000, channels: 1, frames: 47000, priming: 2112 });
  for (let packet = 0; packet < 48; packet++) file.add(silence);
  expect((await decode(new Blob(await file.finish()))).length).toBe(47000);
});

test('an unsupported format rejects before any audio is encoded', async () => {
  if (await canEncodeWithPlatformEncoder('m4a')) return;
  const writer = new M4aWriter({ sampleRate: 48000, channels: 2, frames: 1 });
  await expect(writer.init()).rejects.toThrow('This browser cannot encode AAC audio with these settings.');
});
