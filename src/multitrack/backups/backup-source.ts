import { openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { SessionDocument } from '../../session/document';
import { isStored, type PoolSource } from '../../session/pool';
import type { BackupSource } from './manifest';

/**
 * Describes where the newest audio of a source can be found after a crash. `startedAt` is the start of the backup,
 * `isKept` whether it has that audio.
 */
export function describeBackupSource(
  app: App,
  session: SessionDocument,
  source: PoolSource,
  startedAt: number,
  isKept: boolean,
): BackupSource {
  const { id, docId, path, stateRef, stored } = source;
  const common = { id, path, version: stored?.version, isStored: isStored(source), isKept };
  const document = openAudioDocuments(app).find((open) => open.id === docId);
  const copy = document && stateRef && app.autosave?.copies.locationOf(document, stateRef);
  if (!copy) return { ...common, isChanged: document?.dirty ?? false };
  const { key, since = startedAt, origins, isInOrigins } = copy;
  const isConverted = document.sampleRate !== session.sampleRate;
  const facts = { ...common, isChanged: document.dirty, isConverted };
  // Autosave recovers what the backup does not have yet, such as a take, as a file, and the session finds it there.
  if (!isKept && origins.length > 0) return { ...facts, copy: origins[0], copiedSince: 0 };
  const takes = isInOrigins ? origins : [];
  // A take that the backup only has at another sample rate is recovered as a file, too.
  const location = isConverted ? { original: takes.at(-1) } : { takes };
  return { ...facts, copy: key, copiedSince: since, ...location };
}
