import type { AudioDocument } from '../audio/audio-document';
import { runInThread } from '../engine/threads/thread';
import type { RetagProtocol } from './export/export-messages';
import type { ExportOptions } from './export/export-options';
import { foreignMetadataOf } from './opened-file';
import { readCloudFile, storedVersion } from './sdk';

/**
 * Replaces only the tags in the document's own file, which avoids encoding lossy audio again. Null: the audio has
 * changed, or the format is lossless.
 */
export async function retagOwnFile(
  document: AudioDocument,
  { format, meta }: ExportOptions,
): Promise<Blob | null> {
  const { state, savedState, source, length } = document;
  const isSame = savedState?.channels === state.channels && savedState.sampleRate === state.sampleRate;
  if (!isSame || !source.path) return null;
  if (format !== 'mp3' && format !== 'opus' && format !== 'm4a') return null;
  const version = await storedVersion(source.path);
  // Another tab may have replaced the file.
  if (!version || version !== source.modified) return null;
  const request = {
    file: await readCloudFile(source.path),
    format,
    meta: meta ? state.meta : {},
    foreign: meta ? await foreignMetadataOf(document, { ...state, length }, state.sampleRate) : [],
  };
  const { startRetagWorker } = await import('./export/export-threads');
  return runInThread<RetagProtocol>(startRetagWorker, request);
}
