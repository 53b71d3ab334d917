import { AudioDocument, openAudioDocuments } from '../audio/audio-document';
import { resampleChannels } from '../audio/resample';
import type { App } from '../core/app';
import { stripExtension } from '../core/file-names';
import { startPacing } from '../core/pacing';
import { isSession } from '../core/session';
import type { SessionDocument } from './document';
import { isOwnCopy, type PoolSource } from './pool';

/** Edits of a file at another rate are gathered, since each has all of it resampled. */
const settleMs = 300;

/** The source through which clips play an open file, at the session's rate. It is made at the first call. */
export async function sourceFromDocument(session: SessionDocument, document: AudioDocument): Promise<string> {
  const known = mirrorsOf(session, document)[0];
  const { state, name } = document;
  if (known?.stateRef === state) return known.id;
  const channels = await atSessionRate(session, document);
  // Another call may have made one meanwhile.
  let id = (known ?? mirrorsOf(session, document)[0])?.id;
  if (id) session.updateSource(id, { channels, stateRef: state, name });
  else {
    const { id: docId, sampleRate, source } = document;
    const path = source.path ?? null;
    id = session.addSource({ name, channels, sampleRate, docId, path, stateRef: state });
  }
  // Until it was there, it followed no edits.
  await followDocument([session], document);
  return id;
}

/** Has a source play an open file from now on, such as one whose own media could not be found. */
export async function linkSource(
  session: SessionDocument,
  sourceId: string,
  document: AudioDocument,
): Promise<void> {
  const { id: docId, name, sampleRate, source, state } = document;
  const channels = await atSessionRate(session, document);
  const path = source.path ?? null;
  session.updateSource(sourceId, {
    name,
    channels,
    sampleRate,
    docId,
    path,
    stateRef: state,
    offline: false,
    // What could not be read there may be the only one of its kind, and the link is still to be saved.
    savedPath: undefined,
    savedRef: [],
  });
  session.fitClips(sourceId);
}

/** A session's own media that are open can be saved as files, too: what it plays is stored then. */
export function followSavedFile(app: App, document: AudioDocument): void {
  const { path, modified: savedVersion } = document.source;
  if (document.dirty || !path) return;
  for (const session of app.documents.filter(isSession)) {
    for (const source of mirrorsOf(session, document)) {
      if (source.savedPath !== path || source.stateRef !== document.state) continue;
      session.updateSource(source.id, { savedRef: source.channels, savedVersion });
    }
  }
}

/** Has sources play the session's own media again that were closed as files and are open anew. */
export function relinkMedia(app: App, session: SessionDocument): void {
  const open = new Set(app.documents.map(({ id }) => id));
  const files = openAudioDocuments(app).filter(({ source }) => source.path);
  for (const source of session.pool.values()) {
    const { id, docId, path, channels, savedRef, savedVersion } = source;
    if (!isOwnCopy(source) || savedRef !== channels || (docId && open.has(docId))) continue;
    const file = files.find((document) => document.source.path === path);
    const isSame = file?.source.modified === savedVersion && file?.sampleRate === session.sampleRate;
    if (!file || file.dirty || !isSame) continue;
    const { state } = file;
    session.updateSource(id, {
      docId: file.id,
      stateRef: state,
      channels: state.channels,
      savedRef: state.channels,
    });
  }
}

/** The open file that a source mirrors. One that was closed opens as it was; what had none becomes one. */
export function openSource(app: App, session: SessionDocument, source: PoolSource): AudioDocument {
  const open = openAudioDocuments(app).find(({ id }) => id === source.docId);
  if (open) return open;
  const { sampleRate } = session;
  const { channels, path, savedRef, savedVersion: modified, stateRef } = source;
  const isStored = isOwnCopy(source) && !app.documents.some((document) => document.source.path === path);
  const document = new AudioDocument({
    ...(stateRef?.sampleRate === sampleRate && { markers: stateRef.markers, meta: stateRef.meta }),
    name: app.uniqueName(stripExtension(source.name), '.wav'),
    sampleRate,
    channels,
    source: isStored ? { type: 'ombrix', path: path!, modified } : { type: 'new' },
  });
  if (isStored && savedRef !== channels) document.savedState = null;
  app.addDocument(document, { activate: false });
  session.updateSource(source.id, { docId: document.id, stateRef: document.state, sampleRate });
  return document;
}

/** Has every session that plays a file follow an edit of it: at once, or when the edits have come to rest. */
export function resyncDocumentSources(app: App, document: AudioDocument): void {
  const sessions = app.documents
    .filter(isSession)
    .filter((session) => mirrorsOf(session, document).length > 0);
  const sameRate = sessions.every(({ sampleRate }) => sampleRate === document.sampleRate);
  const following = sameRate ? followDocument(sessions, document) : followAtRest(sessions, document);
  for (const session of sessions) session.awaitSound(following);
}

async function followAtRest(sessions: readonly SessionDocument[], document: AudioDocument): Promise<void> {
  const { state } = document;
  await new Promise((resolve) => setTimeout(resolve, settleMs));
  // A later edit has its own turn.
  if (document.state === state) await followDocument(sessions, document);
}

/** Brings in what was edited in open files while nobody listened, such as during the load of a session. */
export function resyncSession(app: App, session: SessionDocument): void {
  for (const document of openAudioDocuments(app)) session.awaitSound(followDocument([session], document));
}

async function followDocument(sessions: readonly SessionDocument[], document: AudioDocument): Promise<void> {
  const { state, name } = document;
  for (const session of sessions) {
    for (const { id, stateRef } of mirrorsOf(session, document)) {
      if (stateRef === state) continue;
      const same = session.sampleRate === document.sampleRate;
      const channels = same ? state.channels : await atSessionRate(session, document);
      // A later edit has its own turn.
      if (document.state !== state) return;
      session.updateSource(id, { channels, stateRef: state, name });
      session.fitClips(id);
    }
  }
}

function mirrorsOf({ pool }: SessionDocument, { id }: AudioDocument): PoolSource[] {
  return [...pool.values()].filter(({ docId }) => docId === id);
}

async function atSessionRate(
  { sampleRate }: SessionDocument,
  document: AudioDocument,
): Promise<PoolSource['channels']> {
  const { channels } = document.state;
  if (document.sampleRate === sampleRate) return channels;
  return resampleChannels(channels, document.sampleRate, sampleRate, startPacing());
}
