import { openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { cloudParentPath, joinPath, storedVersion } from '../../files/sdk';
import { parseSession } from '../../session/format';
import { isStored, type PoolSource } from '../../session/pool';
import type { RecoveredMedia } from '../files/load-media';
import type { BackupManifest, BackupSource } from './manifest';

/**
 * Describes where the newest audio of a source can be found after a crash. `startedAt` is the start of the backup,
 * `isKept` whether it has that audio.
 */
export function describeBackupSource(
  app: App,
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
  // Autosave recovers what the backup does not have yet, such as a take, as a file, and the session finds it there.
  if (!isKept && origins.length > 0)
    return { ...common, isChanged: document.dirty, copy: origins[0], copiedSince: 0 };
  const takes = isInOrigins ? origins : [];
  return { ...common, isChanged: document.dirty, copy: key, copiedSince: since, takes };
}

/** The location of the newest audio of a source, if not in the backup. */
export interface RecoveredSource extends RecoveredMedia {
  /** The media file of the session, if the source still uses it. */
  readonly path?: string;
}

/**
 * Finds the newest audio for a session that is restored after a crash: among the files that autosave has recovered
 * before it and, if the session keeps its path, in its media folder.
 */
export async function findRecoveredMedia(
  app: App,
  { text, source, media, sources = [] }: BackupManifest,
  { afterCrash, keepsPath }: { afterCrash: boolean; keepsPath: boolean },
): Promise<ReadonlyMap<string, RecoveredSource>> {
  if (!afterCrash) return new Map();
  const files = new Map(parseSession(text).sources.map(({ id, file }) => [id, file]));
  const find = async (known: BackupSource): Promise<RecoveredSource> => {
    const { id, version = 0, isStored, isChanged, copy, copiedSince } = known;
    const path = joinPath(cloudParentPath(source.path ?? ''), files.get(id) ?? '');
    const storedNow = version > 0 ? await storedVersion(path) : undefined;
    // Audio that was saved later is newer than any copy.
    if (keepsPath && storedNow && storedNow > version) return { path, version: storedNow };
    const backedUp = media.find(({ file }) => file === files.get(id));
    // If the backup has the audio, a copy must not be older than that. Otherwise, any copy will do.
    const since = backedUp ? Math.min(copiedSince ?? 0, backedUp.heardAt ?? Number.POSITIVE_INFINITY) : 0;
    const file = copy ? app.autosave?.copies.findRecovered(app, copy, since) : undefined;
    // Two open files with the same path would overwrite each other.
    const isTaken = !file && !isStored && app.documents.some((document) => document.source.path === path);
    const usesMediaFile = storedNow === version && !isTaken;
    return usesMediaFile ? { file, path, version, isNewer: !isStored } : { file, isNewer: isChanged };
  };
  const found = sources.map(async (known) => [known.id, await find(known)] as const);
  return new Map(await Promise.all(found));
}
