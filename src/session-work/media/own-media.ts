import { AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import { stripExtension } from '../../core/file-names';
import { isSession } from '../../core/session';
import { openAudioFile } from '../../files/open';
import { readCloudFile, storedVersion } from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { isOwnCopy, isStored, type PoolSource } from '../../session/pool';
import { mirrorsOf, playState, stopFollowing } from './mirrors';

/** A session's own media that are open can be saved as files, too: what it plays is stored then. */
export function followSavedFile(app: App, document: AudioDocument): void {
  const { path, modified: version } = document.source;
  if (document.dirty || !path) return;
  for (const session of app.documents.filter(isSession)) {
    for (const source of mirrorsOf(session, document)) {
      if (source.stored?.path === path && source.stateRef === document.state)
        session.pool.markStored(source.id, { version });
    }
  }
}

/**
 * Has sessions play what another tab has stored in the place of their own media. Where that is open as a file, they follow
 * it, once it has what is `reloading`.
 */
export function followStoredMedia(app: App, path: string, reloading = Promise.resolve()): void {
  const file = app.documents.find(({ source }) => source.path === path);
  for (const session of app.documents.filter(isSession)) {
    for (const source of session.pool.values()) {
      if (source.stored?.path !== path || !isStored(source)) continue;
      const followsFile = file !== undefined && source.docId === file.id;
      session.addPendingWork(followsFile ? reloading : playNewer(session, source, path));
    }
  }
}

async function playNewer(session: SessionDocument, source: PoolSource, path: string): Promise<void> {
  const { id, name, stored: { version: known = 0 } = {} } = source;
  const version = await storedVersion(path);
  if (known <= 0 || !version || version <= known) return;
  const state = await readState(path, name, version);
  if (!state) return;
  await playState(session, source, { name, state }, () => session.pool.get(id) === source);
  if (session.pool.get(id)?.stateRef === state) session.pool.unlinkFromFile(id, version);
}

/**
 * A file that was closed without saving is again what is stored, for sessions too. What was stored nowhere but with a
 * session is as that has it, and what was nowhere at all stays as it was heard last.
 */
export function dropUnsavedEdits(app: App, document: AudioDocument): void {
  if (!document.dirty) return;
  stopFollowing(document);
  const stored = storedState(document);
  for (const session of app.documents.filter(isSession)) {
    for (const source of mirrorsOf(session, document))
      session.addPendingWork(playStored(session, source, stored));
  }
}

async function playStored(
  session: SessionDocument,
  source: PoolSource,
  stored: AudioState | null | Promise<AudioState | null>,
): Promise<void> {
  const { id, name } = source;
  // What is there already is heard at once.
  const state = stored instanceof Promise ? await stored : stored;
  if (state) {
    await playState(session, source, { name, state });
    if (isOwnCopy(source)) session.pool.markStored(id);
  } else if (source.stored?.channels) {
    session.pool.revertToStored(id);
    session.fitClips(id);
  }
  // Another tab may have stored something newer while it was edited here.
  const path = source.stored?.path;
  if (path && isStored(session.pool.get(id)!)) await playNewer(session, session.pool.get(id)!, path);
}

/** What a file's place holds. Files that came back after a crash have never been as they are there. */
function storedState({ savedState, source, name }: AudioDocument) {
  if (savedState) return source.type === 'new' ? null : savedState;
  const { path, modified } = source;
  return path ? readState(path, name, modified).catch(() => null) : null;
}

/** Null where the file has become another one. */
async function readState(path: string, name: string, version?: number): Promise<AudioState | null> {
  if ((await storedVersion(path)) !== version) return null;
  return (await openAudioFile(await readCloudFile(path), name)).state;
}

/** Has sources play the session's own media again that were closed as files and are open anew. */
export function relinkMedia(app: App, session: SessionDocument): void {
  const open = new Set(app.documents.map(({ id }) => id));
  const files = openAudioDocuments(app).filter(({ source }) => source.path);
  for (const source of session.pool.values()) {
    const { id, docId, path, stored } = source;
    if (!isOwnCopy(source) || !isStored(source) || (docId && open.has(docId))) continue;
    const file = files.find((document) => document.source.path === path);
    const isSame = file?.source.modified === stored?.version && file?.sampleRate === session.sampleRate;
    if (!file || file.dirty || !isSame) continue;
    session.pool.linkToFile(id, file);
  }
}

/** The open file that a source mirrors. One that was closed opens as it was; what had none becomes one. */
export function openSource(app: App, session: SessionDocument, source: PoolSource): AudioDocument {
  const open = openAudioDocuments(app).find(({ id }) => id === source.docId);
  if (open) return open;
  const { sampleRate } = session;
  const { channels, path, stored, stateRef } = source;
  const hasPlace = isOwnCopy(source) && !app.documents.some((document) => document.source.path === path);
  const document = new AudioDocument({
    ...(stateRef?.sampleRate === sampleRate && { markers: stateRef.markers, meta: stateRef.meta }),
    name: app.uniqueName(stripExtension(source.name), '.wav'),
    sampleRate,
    channels,
    source: hasPlace ? { type: 'ombrix', path: path!, modified: stored?.version } : { type: 'new' },
  });
  if (hasPlace && !isStored(source)) document.savedState = null;
  app.addDocument(document, { activate: false });
  session.pool.linkToFile(source.id, document);
  return document;
}
