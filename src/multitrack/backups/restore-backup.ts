import { openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { hasNewerFile } from '../../files/outdated-documents';
import { readCloudFile } from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { parseSession } from '../../session/parse-session';
import { loadSession } from '../files/load';
import type { BackupAudio } from './backup-audio';
import { type BackupManifest, convertedKey } from './manifest';
import { findRecoveredMedia, type RecoveredSource } from './recovered-media';
import type { BackupStore } from './store';

/**
 * Opens a backup as an unsaved session. After a crash, it keeps its path, unless a newer version is stored there, and
 * is linked to the audio files that were recovered before it. The caller adds it to the App.
 *
 * After a crash, each source gets its newest audio. It is searched for in this order:
 * 1. in the session's media folder, if it was saved there after the backup,
 * 2. in the open file that autosave has recovered, unless the backup is newer,
 * 3. in the stored file of the source, if only that had the latest changes,
 * 4. in the session's media folder, if it had the same audio,
 * 5. in the backup.
 */
export async function restoreBackup(
  app: App,
  manifest: BackupManifest,
  { store, audio, afterCrash }: { store: BackupStore; audio: BackupAudio; afterCrash: boolean },
): Promise<SessionDocument> {
  const { text, name, source, media, sources = [] } = manifest;
  const isOpen = app.documents.some((document) => document.source.path === source.path);
  const isOlder = await hasNewerFile(source);
  const keepsPath = afterCrash && source.type === 'ombrix' && !isOpen && !isOlder;
  const base = name.replace(/\.qvsx$/i, '');
  const recoveredSources = await findRecoveredMedia(app, manifest, { afterCrash, keepsPath });
  const keys = new Map(media.map(({ file, key }) => [file, key]));
  const session = await loadSession(app, {
    text,
    // The newer version may be opened, too.
    name: keepsPath ? name : app.uniqueName(isOlder ? `${base} 2` : base, '.qvsx'),
    source: keepsPath ? source : { type: 'recovered' },
    isElsewhere: ({ id }) => !recoveredSources.get(id)?.path,
    recover: ({ id }) => recoveredSources.get(id) ?? {},
    findMedia: async ({ id, file = '' }) => {
      const { path, isNewer } = recoveredSources.get(id) ?? {};
      const key = keys.get(file);
      const known = sources.find((source) => source.id === id);
      // Whether only the stored file of the source had its latest audio.
      const isInFile = known?.path && !known.isChanged && !known.isStored && known.isKept === false;
      const saved = afterCrash && isInFile && (await readCloudFile(known.path!).catch(() => null));
      if (saved) return saved;
      if (key && (isNewer || !path)) return store.readMedia(key);
      const storedPath = path ?? known?.path;
      return storedPath ? readCloudFile(storedPath) : null;
    },
  });
  session.savedState = null;
  adoptBackupMedia(app, session, manifest, audio, recoveredSources);
  return session;
}

/** Registers restored audio, so that it is neither written again for the next backup nor offered as a take. */
function adoptBackupMedia(
  app: App,
  session: SessionDocument,
  { text, media, sources = [] }: BackupManifest,
  audio: BackupAudio,
  recoveredSources: ReadonlyMap<string, RecoveredSource>,
): void {
  const backedUpMedia = new Map(media.map((item) => [item.file, item]));
  const backupSources = new Map(sources.map((source) => [source.id, source]));
  for (const { id, file } of parseSession(text).sources) {
    const { channels = [], docId } = session.pool.get(id) ?? {};
    const item = backedUpMedia.get(file);
    if (!item) continue;
    // Keeps the earlier audio in use until the next backup has the newer one.
    audio.adoptMedia(session, id, item);
    const { file: recovered, version } = recoveredSources.get(id) ?? {};
    const isOther = recovered || (version && version !== backupSources.get(id)?.version);
    if (channels.length === 0 || isOther || backupSources.get(id)?.isKept === false) continue;
    audio.adoptKey(channels, item.key);
    const document = openAudioDocuments(app).find((open) => open.id === docId);
    if (!document) continue;
    const { takes = [], copy, copiedSince = 0, isConverted } = backupSources.get(id) ?? {};
    app.autosave?.copies.adoptCopies(takes, document);
    if (!copy || !recoveredSources.has(id)) continue;
    // Makes the copy available again if this page crashes before it has made a backup.
    const key = isConverted === false ? copy : convertedKey(copy, session.sampleRate);
    app.autosave?.copies.registerRecovered({ key, savedAt: copiedSince }, document);
  }
}
