import { AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import { stripExtension } from '../../core/file-names';
import { memoize } from '../../core/memoize';
import { isSession } from '../../core/session';
import { openAudioFile } from '../../files/open';
import { readCloudFile, storedVersion } from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { isInMediaFolder, isStored, type PoolSource } from '../../session/pool';
import { linkedSources, stopSyncing, updateSource } from './linked-sources';

/** Marks sources as stored when their media file was saved as a file on its own. */
export function markSavedMedia(app: App, document: AudioDocument): void {
  const { path, modified: version } = document.source;
  if (document.dirty || !path) return;
  for (const session of app.documents.filter(isSession)) {
    for (const source of linkedSources(session, document)) {
      if (source.stored?.path === path && source.stateRef === document.state)
        session.pool.markStored(source.id, { version });
    }
  }
}

/**
 * Updates sessions after another tab has stored their media. A source that is linked to an open file is updated with
 * that, once `reloading` settles.
 */
export function reloadStoredMedia(app: App, path: string, reloading = Promise.resolve()): void {
  const file = app.documents.find(({ source }) => source.path === path);
  for (const session of app.documents.filter(isSession)) {
    for (const source of session.pool.values()) {
      if (source.stored?.path !== path || !isStored(source)) continue;
      const isLinked = file !== undefined && source.docId === file.id;
      session.addPendingWork(isLinked ? reloading : loadNewerVersion(session, source, path));
    }
  }
}

async function loadNewerVersion(session: SessionDocument, source: PoolSource, path: string): Promise<void> {
  const { id, name, stored: { version: known = 0 } = {} } = source;
  const version = await storedVersion(path);
  if (known <= 0 || !version || version <= known) return;
  const state = await readState(path, name, version);
  if (!state) return;
  await updateSource(session, source, { name, state }, () => session.pool.get(id) === source);
  if (session.pool.get(id)?.stateRef === state) session.pool.unlinkFromFile(id, version);
}

/**
 * Reverts sources to what was saved last, with the file or with the session, when their file was closed without saving.
 * A source that was never stored keeps its audio.
 */
export function revertUnsavedEdits(app: App, document: AudioDocument): void {
  if (!document.dirty) return;
  const sessions = app.documents.filter(isSession);
  const revert = () => {
    stopSyncing(document);
    for (const session of sessions) {
      for (const source of linkedSources(session, document))
        session.addPendingWork(revertSource(session, source, document));
    }
  };
  // A save in progress stores the edits, even if it still waits for their conversion.
  const saves = sessions.flatMap(({ saving }) => saving ?? []);
  if (saves.length > 0) void Promise.allSettled(saves).then(revert);
  else revert();
}

/**
 * Frees the audio of a closed file whose sample rate differs from that of a session, which plays a converted copy. Waits
 * until unsaved edits are reverted.
 */
export async function releaseConvertedAudio(app: App, document: AudioDocument): Promise<void> {
  for (const session of app.documents.filter(isSession)) {
    if (linkedSources(session, document).length > 0) {
      await Promise.allSettled([session.saving]);
      await session.whenSettled();
    }
    for (const { id, stateRef } of linkedSources(session, document)) {
      if (stateRef && stateRef.sampleRate !== session.sampleRate) session.pool.forgetFileState(id);
    }
  }
}

async function revertSource(
  session: SessionDocument,
  source: PoolSource,
  file: AudioDocument,
): Promise<void> {
  const { id, name, stored } = source;
  const { path, version = 0 } = stored ?? {};
  const isSessionNewer = session.savedAt >= file.savedAt;
  // The source itself may still be waiting for the conversion of the file's last edits.
  const isUnchanged = [stored?.channels, stored?.stateRef?.channels].includes(file.state.channels);
  const isKept = stored?.channels && (isSessionNewer || isUnchanged);
  // After a crash, the audio that was saved with the session is not in memory. It may be newer than the file.
  const isUnread = stored?.channels === null && isSessionNewer && version > (file.source.modified ?? 0);
  const reading = isKept ? null : isUnread ? readState(path!, name, version) : storedState(file);
  // Without a promise, this takes effect synchronously. If the audio can't be read, the source keeps what it has.
  const state = reading instanceof Promise ? await reading.catch(() => null) : reading;
  if (state) {
    await updateSource(session, source, { name, state });
    if (path && path === file.source.path && !file.isFileMissing) session.pool.markStored(id);
  } else if (stored?.channels) {
    session.pool.revertToStored(id);
    session.fitClips(id);
  }
  // Another tab may have stored a newer version in the meantime.
  if (path && isStored(session.pool.get(id)!)) await loadNewerVersion(session, session.pool.get(id)!, path);
}

/**
 * The stored state of a closed file. Recovered files have never had it in memory, so it is read, once for all sessions.
 */
const storedState = memoize(({ savedState, source, name }: AudioDocument) => {
  if (savedState) return source.type === 'new' ? null : savedState;
  const { path, modified } = source;
  return path ? readState(path, name, modified) : null;
});

/** Null: the stored file has another version by now. */
async function readState(path: string, name: string, version?: number): Promise<AudioState | null> {
  if ((await storedVersion(path)) !== version) return null;
  return (await openAudioFile(await readCloudFile(path), name)).state;
}

/** Links sources to open files again, if their media file was closed and opened again. */
export function relinkMedia(app: App, session: SessionDocument): void {
  const open = new Set(app.documents.map(({ id }) => id));
  const files = openAudioDocuments(app).filter(({ source }) => source.path);
  for (const source of session.pool.values()) {
    const { id, docId, path, stored } = source;
    if (!isInMediaFolder(source) || !isStored(source) || (docId && open.has(docId))) continue;
    const file = files.find((document) => document.source.path === path);
    const isSame = file?.source.modified === stored?.version && file?.sampleRate === session.sampleRate;
    if (!file || file.dirty || !isSame) continue;
    session.pool.linkToFile(id, file);
  }
}

/** Returns the file that is linked to a source, and opens one if there is none. */
export function openSource(app: App, session: SessionDocument, source: PoolSource): AudioDocument {
  const open = openAudioDocuments(app).find(({ id }) => id === source.docId);
  if (open) return open;
  const { sampleRate } = session;
  const { channels, path, stored, stateRef } = source;
  const keepsPath =
    isInMediaFolder(source) && !app.documents.some((document) => document.source.path === path);
  const document = new AudioDocument({
    ...(stateRef?.sampleRate === sampleRate && { markers: stateRef.markers, meta: stateRef.meta }),
    name: app.uniqueName(stripExtension(source.name), '.wav'),
    sampleRate,
    channels,
    source: keepsPath ? { type: 'ombrix', path: path!, modified: stored?.version } : { type: 'new' },
  });
  if (keepsPath && !isStored(source)) document.savedState = null;
  app.addDocument(document, { activate: false });
  session.pool.linkToFile(source.id, document);
  return document;
}
