import { openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { hasNewerFile } from '../../files/outdated-documents';
import { readCloudFile } from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { parseSession } from '../../session/format';
import { loadSession } from '../files/load';
import { findReturning, type ReturningSource } from './after-crash';
import type { BackupSounds } from './backup-sounds';
import type { BackupManifest } from './manifest';
import type { BackupStore } from './store';

/**
 * Opens a backup as a changed session. After a crash it becomes the session that it was: in its old place, unless a
 * newer one is stored there, and with the audio files that were recovered before it. The caller adds it to the App.
 *
 * After a crash, the newest sound of each source counts. It is looked for in this order:
 * 1. in the session's own media file, if that was saved after the backup,
 * 2. in the open file that autosave has recovered, unless the backup is newer,
 * 3. in the stored file that the source came from, if only that had its latest changes,
 * 4. in the session's own media file, if that had the same sound,
 * 5. in the backup.
 */
export async function restoreBackup(
  app: App,
  manifest: BackupManifest,
  { store, sounds, afterCrash }: { store: BackupStore; sounds: BackupSounds; afterCrash: boolean },
): Promise<SessionDocument> {
  const { text, name, source, media, sources = [] } = manifest;
  const isOpen = app.documents.some((document) => document.source.path === source.path);
  const isOlder = await hasNewerFile(source);
  const returns = afterCrash && source.type === 'ombrix' && !isOpen && !isOlder;
  const base = name.replace(/\.qvsx$/i, '');
  const returning = await findReturning(app, manifest, { afterCrash, returns });
  const keys = new Map(media.map(({ file, key }) => [file, key]));
  const session = await loadSession(app, {
    text,
    // The newer one may open beside it.
    name: returns ? name : app.uniqueName(isOlder ? `${base} 2` : base, '.qvsx'),
    source: returns ? source : { type: 'recovered' },
    isElsewhere: ({ id }) => !returning.get(id)?.path,
    recover: ({ id }) => returning.get(id) ?? {},
    findMedia: async ({ id, file = '' }) => {
      const { path, isNewer } = returning.get(id) ?? {};
      const key = keys.get(file);
      const known = sources.find((source) => source.id === id);
      // Its own file was saved after the sound that the backup has.
      const isInFile = known?.path && !known.isChanged && !known.isStored && known.isKept === false;
      const saved = afterCrash && isInFile && (await readCloudFile(known.path!).catch(() => null));
      if (saved) return saved;
      if (key && (isNewer || !path)) return store.readMedia(key);
      const place = path ?? known?.path;
      return place ? readCloudFile(place) : null;
    },
  });
  session.savedState = null;
  takeOver(app, session, manifest, sounds, returning);
  return session;
}

/** Sound that came back as it was in the backup is not written again for the next one, nor offered as a take. */
function takeOver(
  app: App,
  session: SessionDocument,
  { text, media, sources = [] }: BackupManifest,
  sounds: BackupSounds,
  returning: ReadonlyMap<string, ReturningSource>,
): void {
  const kept = new Map(media.map((item) => [item.file, item]));
  const known = new Map(sources.map((source) => [source.id, source]));
  for (const { id, file } of parseSession(text).sources) {
    const { channels = [], docId } = session.pool.get(id) ?? {};
    const item = kept.get(file);
    if (!item) continue;
    // Until the next backup has all of the newer sound, this one is better than none.
    sounds.follow(session, id, item);
    const { file: recovered, version } = returning.get(id) ?? {};
    const isOther = recovered || (version && version !== known.get(id)?.version);
    if (channels.length === 0 || isOther || known.get(id)?.isKept === false) continue;
    sounds.takeOver(channels, item.key);
    const document = openAudioDocuments(app).find((open) => open.id === docId);
    if (!document) continue;
    const { takes = [], copy, copiedSince = 0 } = known.get(id) ?? {};
    app.autosave?.copies.adoptCopies(takes, document);
    // The session finds it again, should this page end before it has a backup.
    if (copy && returning.has(id))
      app.autosave?.copies.registerRecovered({ key: copy, savedAt: copiedSince }, document);
  }
}
