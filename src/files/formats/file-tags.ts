import type { MetadataRecord } from '../../audio/state';
import { readForeignAiff } from './aiff-reader';
import { readBytes } from './bytes';
import { isChunkFile, readChunkFile } from './chunk-file';
import type { ForeignMetadata } from './foreign-metadata';
import { id3v1Bytes, readId3v1 } from './id3';
import { cleanMetadata } from './metadata';
import { readMovie } from './mp4-movie';
import { readForeignTags, readTags } from './tags';
import { readForeignWav } from './wav-reader';

/** The part of a file that is searched for tags, which may include cover art. */
const tagBytes = 2 ** 24;

/** Reads the tags of a compressed file of any length. */
export async function readFileTags(file: Blob): Promise<MetadataRecord> {
  const record = readTags(await readTagBytes(file));
  const old = readId3v1(await readBytes(file, file.size - id3v1Bytes));
  if (Object.keys(record).length === 0) return old;
  // Genres and comments of old tags are often defaults, such as genre 0.
  const { title, artist, album, year, track } = old;
  return cleanMetadata({ title, artist, album, year, track, ...record });
}

/** Reads the metadata of a file that this program doesn't use, but keeps when saving. */
export async function readForeignMetadata(file: Blob): Promise<ForeignMetadata[]> {
  if (!isChunkFile(await readBytes(file, 0, 12))) {
    return readForeignTags(await readTagBytes(file));
  }
  const { isWav, chunks } = await readChunkFile(file);
  return isWav ? readForeignWav(chunks) : readForeignAiff(chunks);
}

async function readTagBytes(file: Blob): Promise<Uint8Array> {
  return (await readMovie(file)) ?? (await readBytes(file, 0, tagBytes));
}
