import type { App } from '../../core/app';
import { cloudParentPath, joinPath, storedVersion } from '../../files/sdk';
import { parseSession } from '../../session/parse-session';
import type { RecoveredMedia } from '../files/load-media';
import { type BackupManifest, type BackupSource, convertedKey } from './manifest';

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
  const session = parseSession(text);
  const { sampleRate } = session.state;
  const files = new Map(session.sources.map(({ id, file }) => [id, file]));
  const find = async (known: BackupSource): Promise<RecoveredSource> => {
    const { id, version = 0, isStored, isChanged, copy, copiedSince, original } = known;
    const path = joinPath(cloudParentPath(source.path ?? ''), files.get(id) ?? '');
    const storedNow = version > 0 ? await storedVersion(path) : undefined;
    // Audio that was saved later is newer than any copy.
    if (keepsPath && storedNow && storedNow > version) return { path, version: storedNow };
    const backedUp = media.find(({ file }) => file === files.get(id));
    // If the backup has the audio, a copy must not be older than that. Otherwise, any copy will do.
    const since = backedUp ? Math.min(copiedSince ?? 0, backedUp.heardAt ?? Number.POSITIVE_INFINITY) : 0;
    const findFile = (key?: string, writtenSince = since) =>
      key ? app.autosave?.copies.findRecovered(app, key, writtenSince) : undefined;
    const take = findFile(original, 0);
    // The file of a take can have additional audio at its start, which would shift the clips.
    const isExact = take && Math.round((take.length * sampleRate) / take.sampleRate) === backedUp?.frames;
    const converted = findFile(copy && convertedKey(copy, sampleRate));
    const file = converted ?? findFile(copy) ?? (isExact ? take : undefined);
    // Two open files with the same path would overwrite each other.
    const isOpen = app.documents.some((document) => document !== file && document.source.path === path);
    const isTaken = isOpen && (file !== undefined || !isStored);
    const usesMediaFile = storedNow === version && !isTaken;
    return usesMediaFile ? { file, path, version, isNewer: !isStored } : { file, isNewer: isChanged };
  };
  const found = sources.map(async (known) => [known.id, await find(known)] as const);
  return new Map(await Promise.all(found));
}
