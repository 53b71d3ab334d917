import { serveJobs } from '../engine/threads/serve-jobs';
import { transfer } from '../engine/threads/thread-protocol';
import type { DecodeProtocol } from './decode-messages';
import { decodeChunkFile, isChunkFile, readChunkFile } from './formats/chunk-file';
import { openCompressedFile } from './formats/compressed-file';
import type { SoundPart } from './formats/decoded-audio';
import { findMp3InWav } from './formats/wav-reader';

serveJobs<DecodeProtocol>(async ({ file, name }, job) => {
  const tell = (part: SoundPart) => job.tell(transfer(part, part.channels));
  const start = new Uint8Array(await file.slice(0, 12).arrayBuffer());
  if (!isChunkFile(start)) return decodeCompressed(file, name, tell);
  const chunkFile = await readChunkFile(file);
  const mp3 = chunkFile.isWav ? findMp3InWav(chunkFile.chunks) : null;
  if (!mp3) return drain(decodeChunkFile(file, chunkFile), tell);
  const { markers, meta, start: from, size } = mp3;
  const opened = await decodeCompressed(file.slice(from, from + size), name, tell);
  return { ...opened, markers, meta, format: 'wav' };
});

async function decodeCompressed(
  file: Blob,
  name: string,
  tell: (part: SoundPart) => void,
): Promise<DecodeProtocol['result']> {
  const opened = await openCompressedFile(file, name);
  if ('undecoded' in opened) return opened;
  const { sound, ...facts } = opened;
  // What its reader says of a broken file is not for people.
  const end = await drain(sound, tell).catch(() => ({ sampleRate: 0, frames: 0 }));
  return { ...facts, ...end, markers: [] };
}

/** Hands over all parts, and returns what follows them. */
async function drain<Result>(
  sound: AsyncGenerator<SoundPart, Result>,
  tell: (part: SoundPart) => void,
): Promise<Result> {
  for (;;) {
    const next = await sound.next();
    if (next.done) return next.value;
    tell(next.value);
  }
}
