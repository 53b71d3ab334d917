import type { AudioDocument } from '../audio/audio-document';
import type { AudioState } from '../audio/state';
import type { ExportOptions } from './export/export-options';
import { foreignPartsOf } from './opened-file';
import { readCloudFile, storedVersion } from './sdk';

/** What documents were like when their own files were read or written. */
const storedStates = new WeakMap<AudioDocument, AudioState>();

export function rememberStoredSound(document: AudioDocument, state: AudioState): void {
  storedStates.set(document, state);
}

/**
 * The document's own file with the texts of today. Null unless the sound is still that of the file, in a format that would
 * lose more of it if it were packed again.
 */
export async function retagOwnFile(
  document: AudioDocument,
  { format, meta }: ExportOptions,
): Promise<Blob | null> {
  const { state, source, length } = document;
  const stored = storedStates.get(document);
  if (!source.path || stored?.channels !== state.channels || stored.sampleRate !== state.sampleRate)
    return null;
  const { replaceTags } = await import('./formats/replace-tags');
  const replace = replaceTags[format];
  if (!replace) return null;
  const version = await storedVersion(source.path);
  // Somebody else may have put another file in its place.
  if (!version || version !== source.modified) return null;
  const foreign = meta ? await foreignPartsOf(document, { ...state, length }, state.sampleRate) : [];
  return replace(await readCloudFile(source.path), meta ? state.meta : {}, foreign);
}
