import { isAiffFile, parseAiffChunks } from './aiff-reader';
import { readBytes } from './bytes';
import { type Chunk, readFileChunks } from './chunks';
import type { FileFacts, FileFlaw } from './decoded-audio';
import type { PcmFile } from './pcm-reader';
import { fourCc } from './text';
import { findTrailingAudio } from './trailing-audio';
import { isWavFile, parseWavChunks } from './wav-reader';

/** Whether a file that begins with these bytes is WAV or AIFF. */
export function isChunkFile(start: Uint8Array): boolean {
  return isWavFile(start) || isAiffFile(start);
}

/** The chunks of a WAV or AIFF file, which may be too long for memory. */
export interface ChunkFile {
  readonly isWav: boolean;
  readonly chunks: readonly Chunk[];
  readonly form: string;
  readonly flaw?: FileFlaw;
}

export async function readChunkFile(file: Blob): Promise<ChunkFile> {
  const start = await readBytes(file, 0, 12);
  const isWav = isWavFile(start);
  const chunks = await readFileChunks(file, isWav);
  return { isWav, form: fourCc(start, 8), ...(isWav ? await findTrailingAudio(file, chunks) : { chunks }) };
}

/** Returns the properties of a WAV or AIFF file, and the location of its samples. */
export function parseChunkFile({
  isWav,
  chunks,
  form,
  flaw,
}: ChunkFile): PcmFile & Pick<FileFacts, 'format'> {
  const file = isWav ? parseWavChunks(chunks) : parseAiffChunks(chunks, form);
  return { ...file, flaw: file.flaw ?? flaw, format: isWav ? 'wav' : 'aiff' };
}
