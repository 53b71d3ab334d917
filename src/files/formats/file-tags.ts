import type { MetadataRecord } from '../../audio/state';
import { readForeignAiff } from './aiff-reader';
import { readBytes } from './bytes';
import { isChunkFile, readChunkFile } from './chunk-file';
import type { ForeignMetadata } from './foreign-metadata';
import { readMovie } from './mp4-movie';
import { readForeignTags, readTags } from './tags';
import { readForeignWav } from './wav-reader';

/** Tags lie at the start of a file, and no cover art before them is larger than this. */
const tagBytes = 2 ** 24;

/** The tags of a compressed file that memory may have no room for. */
export async function readFileTags(file: Blob): Promise<MetadataRecord> {
  return readTags(await readTagBytes(file));
}

/** What a file of any format holds that this program has no use for, and that belongs into the file all the same. */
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
