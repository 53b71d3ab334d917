import type { MetadataRecord } from '../../audio/state';
import { readMovie } from './movie';
import { readTags } from './tags';

/** Tags lie at the start of a file, and no cover art before them is larger than this. */
const tagBytes = 2 ** 24;

/** The tags of a compressed file that memory may have no room for. */
export async function readFileTags(file: Blob): Promise<MetadataRecord> {
  return readTags((await readMovie(file)) ?? new Uint8Array(await file.slice(0, tagBytes).arrayBuffer()));
}
