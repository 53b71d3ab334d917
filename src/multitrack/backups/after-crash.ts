import { openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { cloudParentPath, joinPath, storedVersion } from '../../files/sdk';
import { parseSession } from '../../session/format';
import { isStored, type PoolSource } from '../../session/pool';
import type { RecoveredMedia } from '../files/load-media';
import type { BackupManifest, BackupSource } from './manifest';

/**
 * Describes where a later page finds the newest sound of a source. `begun` is when the backup was begun, `isKept`
 * whether it has that sound.
 */
export function describeSource(app: App, source: PoolSource, begun: number, isKept: boolean): BackupSource {
  const { id, docId, path, stateRef, stored } = source;
  const known = { id, path, version: stored?.version, isStored: isStored(source), isKept };
  const document = openAudioDocuments(app).find((open) => open.id === docId);
  const copy = document && stateRef && app.autosave?.copies.locationOf(document, stateRef);
  if (!copy) return { ...known, isChanged: document?.dirty ?? false };
  const { key, since = begun, origins, isInOrigins } = copy;
  // Autosave recovers what the backup does not have yet, such as a take, as a file, and the session finds it there.
  if (!isKept && origins.length > 0)
    return { ...known, isChanged: document.dirty, copy: origins[0], copiedSince: 0 };
  const takes = isInOrigins ? origins : [];
  return { ...known, isChanged: document.dirty, copy: key, copiedSince: since, takes };
}

/** Where the newest sound of a source is, if not in the backup. */
export interface ReturningSource extends RecoveredMedia {
  /** The session's own media file, if the source still belongs there. */
  readonly path?: string;
}

/**
 * Finds the sources of a session that is restored after a crash: among the files that autosave has recovered before
 * it and, if the session returns to its place, among its own media there.
 */
export async function findReturning(
  app: App,
  { text, source, media, sources = [] }: BackupManifest,
  { afterCrash, returns }: { afterCrash: boolean; returns: boolean },
): Promise<ReadonlyMap<string, ReturningSource>> {
  if (!afterCrash) return new Map();
  const files = new Map(parseSession(text).sources.map(({ id, file }) => [id, file]));
  const find = async (known: BackupSource): Promise<ReturningSource> => {
    const { id, version = 0, isStored, isChanged, copy, copiedSince } = known;
    const path = joinPath(cloudParentPath(source.path ?? ''), files.get(id) ?? '');
    const there = version > 0 ? await storedVersion(path) : undefined;
    // What was saved since then is newer than any copy.
    if (returns && there && there > version) return { path, version: there };
    const kept = media.find(({ file }) => file === files.get(id));
    // If the backup has the sound, a copy must not be older than that. Else any copy will do.
    const since = kept ? Math.min(copiedSince ?? 0, kept.heardAt ?? Number.POSITIVE_INFINITY) : 0;
    const file = copy ? app.autosave?.copies.findRecovered(app, copy, since) : undefined;
    // Two files with one place would save over each other.
    const isTaken = !file && !isStored && app.documents.some((document) => document.source.path === path);
    const isOwn = there === version && !isTaken;
    return isOwn ? { file, path, version, isNewer: !isStored } : { file, isNewer: isChanged };
  };
  const found = sources.map(async (known) => [known.id, await find(known)] as const);
  return new Map(await Promise.all(found));
}
