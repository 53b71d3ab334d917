import { expect, test } from 'vitest';
import { readAiff } from './aiff-reader';
import { AiffWriter } from './aiff-writer';
import type { MarkerData } from './decoded-audio';
import { buildId3Tag } from './id3';
import { editedDuration } from './mp4-movie';
import { Mp4AudioMuxer } from './mp4-muxer';
import { OggOpusMuxer } from './ogg-opus-muxer';
import { readTags } from './tags';
import { readWav } from './wav-reader';
import { WavWriter } from './wav-writer';
import { readZip, writeZip } from './zip';

const meta = {
  title: 'Täg',
  comment: 'Two\nlines',
  publisher: 'Own',
  bextDescription: 'Tape',
  cartCutId: '7',
};
const markers: MarkerData[] = [{ start: 1, duration: 2, name: 'A', description: 'B', type: 'cue' }];
const options = { sampleRate: 44100, channels: 2, frames: 3, meta, markers };
const frames = [new Float32Array(3), new Float32Array(3)];

async function bytesOf(parts: BlobPart[]): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await new Blob(parts).arrayBuffer());
}

async function written(writer: WavWriter | AiffWriter): Promise<Uint8Array<ArrayBuffer>> {
  await writer.write(frames, 3);
  return bytesOf([await writer.finish()]);
}

const readArchive = (bytes: Uint8Array<ArrayBuffer>) => readZip(new Blob([bytes]));

async function samples() {
  const opus = new OggOpusMuxer({ channels: 2, frames: 960, meta });
  opus.add(new Uint8Array(50), 960);
  const m4a = new Mp4AudioMuxer({ sampleRate: 44100, channels: 2, frames: 1024, meta });
  m4a.add(new Uint8Array(50));
  const zip = await writeZip([{ name: 'a', data: new Blob(['123456789']) }]);
  return [
    { read: readWav, bytes: await written(new WavWriter(options)) },
    { read: readAiff, bytes: await written(new AiffWriter(options)) },
    { read: readArchive, bytes: await bytesOf([zip]) },
    { read: readTags, bytes: buildId3Tag(meta, 20)! },
    { read: readTags, bytes: await bytesOf(await opus.finish()) },
    { read: readTags, bytes: await bytesOf(await m4a.finish()) },
    { read: editedDuration, bytes: await bytesOf(await m4a.finish()) },
  ];
}

test('damaged files open or fail with a clear error, and never with a RangeError', async () => {
  let state = 7;
  const random = (below: number) => (state = (state * 48271) % 0x7fffffff) % below;
  for (const { read, bytes } of await samples()) {
    for (let round = 0; round < 1000; round++) {
      const damaged = bytes.slice(0, round % 2 ? bytes.length : random(bytes.length));
      for (let hit = random(4); hit > 0; hit--)
        damaged[random(damaged.length)] = [0, 255, 128, random(256)][random(4)];
      try {
        await read(damaged);
      } catch (error) {
        expect(error, read.name).not.toBeInstanceOf(RangeError);
        expect(error, read.name).not.toBeInstanceOf(TypeError);
      }
    }
  }
});
