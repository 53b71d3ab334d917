import type { App } from '../../core/app';
import { cloudParentPath, joinPath, storedVersion } from '../../files/sdk';
import { parseSession } from '../../session/format';
import type { RecoveredMedia } from '../files/load-media';
import type { BackupManifest } from './manifest';

/** Where the newest sound of a source is, if not in the backup. */
export interface ReturningSource extends RecoveredMedia {
  /** The session's own file, where it still is the one that the session knew. */
  readonly path?: string;
}

/**
 * Looks for the sources of a session that comes back after a crash: among the files that came back before it and, where
 * the session returns to its place, among its own media there.
 */
export async function findReturning(
  app: App,
  { text, source, sources = [] }: BackupManifest,
  { afterCrash, returns }: { afterCrash: boolean; returns: boolean },
): Promise<ReadonlyMap<string, ReturningSource>> {
  if (!afterCrash) return new Map();
  const files = new Map(parseSession(text).sources.map(({ id, file }) => [id, file]));
  // Saving asks before it replaces a session that is newer, and then replaces its media, too.
  const replaces = returns && (await storedVersion(source.path!)) !== source.modified;
  const found = sources.map(async ({ id, version, isStored, isChanged, copy, copiedSince }) => {
    const file = copy ? app.autosave?.copies.findRecovered(app, copy, copiedSince) : undefined;
    const path = joinPath(cloudParentPath(source.path ?? ''), files.get(id) ?? '');
    const there = returns && version !== undefined ? await storedVersion(path) : undefined;
    const isNewer = !isStored || there !== version;
    // Two files with one place would save over each other.
    const isTaken = !file && isNewer && app.documents.some((document) => document.source.path === path);
    const isOwn = there !== undefined && !isTaken && (there === version || replaces);
    return [id, isOwn ? { file, path, version: there, isNewer } : { file, isNewer: isChanged }] as const;
  });
  return new Map(await Promise.all(found));
}
