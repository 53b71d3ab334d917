import { describeAiff, isAiffFile } from './aiff-reader';
import { type Chunk, readFileChunks } from './chunks';
import type { FileFacts, SoundPart } from './decoded-audio';
import { decodePcmParts, type PcmFile } from './pcm-reader';
import { fourCc } from './text';
import { describeWav, isWavFile } from './wav-reader';

/** Whether a file that begins with these bytes is WAV or AIFF. */
export function isChunkFile(start: Uint8Array): boolean {
  return isWavFile(start) || isAiffFile(start);
}

/** A WAV or AIFF file, which may be too long for memory. */
export interface ChunkFile {
  readonly isWav: boolean;
  readonly chunks: readonly Chunk[];
  readonly form: string;
}

export async function readChunkFile(file: Blob): Promise<ChunkFile> {
  const start = new Uint8Array(await file.slice(0, 12).arrayBuffer());
  const isWav = isWavFile(start);
  return { isWav, chunks: await readFileChunks(file, isWav), form: fourCc(start, 8) };
}

/** The samples of a WAV or AIFF file part by part, and then what it says about them. */
export async function* decodeChunkFile(
  file: Blob,
  { isWav, chunks, form }: ChunkFile,
): AsyncGenerator<SoundPart, FileFacts> {
  const { pcm, ...facts }: PcmFile = isWav ? describeWav(chunks) : describeAiff(chunks, form);
  let frames = 0;
  for await (const channels of decodePcmParts(file, pcm)) {
    frames += channels[0].length;
    yield { channels, fraction: frames / pcm.frames };
  }
  return { ...facts, frames, format: isWav ? 'wav' : 'aiff' };
}
