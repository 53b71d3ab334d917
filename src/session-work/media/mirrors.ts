import { type AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import { resampleChannels } from '../../audio/resample';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import { isSession } from '../../core/session';
import { createYielder } from '../../core/yielder';
import type { SessionDocument } from '../../session/document';
import type { PoolSource } from '../../session/pool';

/** Edits of a file at another rate are gathered, since each has all of it resampled. */
const settleMs = 300;

/** The source through which clips play an open file, at the session's rate. It is made at the first call. */
export async function sourceFromDocument(session: SessionDocument, document: AudioDocument): Promise<string> {
  const known = mirrorsOf(session, document)[0];
  const { state, name } = document;
  if (known?.stateRef === state) return known.id;
  const channels = await atSessionRate(session, state);
  // Another call may have made one meanwhile.
  let id = (known ?? mirrorsOf(session, document)[0])?.id;
  if (id) session.pool.updateFromFile(id, { name, channels, stateRef: state });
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
  const channels = await atSessionRate(session, state);
  const path = source.path ?? null;
  session.pool.relink(sourceId, { name, channels, sampleRate, docId, path, stateRef: state });
  session.fitClips(sourceId);
}

/** Has every session that plays a file follow an edit of it: at once, or when the edits have come to rest. */
export function resyncDocumentSources(app: App, document: AudioDocument): void {
  const sessions = app.documents
    .filter(isSession)
    .filter((session) => mirrorsOf(session, document).length > 0);
  const sameRate = sessions.every(({ sampleRate }) => sampleRate === document.sampleRate);
  const following = sameRate ? followDocument(sessions, document) : followAtRest(sessions, document);
  for (const session of sessions) session.addPendingWork(following);
}

async function followAtRest(sessions: readonly SessionDocument[], document: AudioDocument): Promise<void> {
  const { state } = document;
  await new Promise((resolve) => setTimeout(resolve, settleMs));
  // A later edit has its own turn.
  if (document.state === state) await followDocument(sessions, document);
}

/** Brings in what was edited in open files while nobody listened, such as during the load of a session. */
export function resyncSession(app: App, session: SessionDocument): void {
  for (const document of openAudioDocuments(app)) session.addPendingWork(followDocument([session], document));
}

const dropped = new WeakSet<AudioDocument>();

/** Keeps edits from sessions that have not arrived there yet, such as those that were dropped with their file. */
export function stopFollowing(document: AudioDocument): void {
  dropped.add(document);
}

async function followDocument(sessions: readonly SessionDocument[], document: AudioDocument): Promise<void> {
  const { state } = document;
  // A later edit has its own turn.
  const isLatest = () => document.state === state && !dropped.has(document);
  // None waits for another one: what needs no conversion has arrived when this returns.
  const follow = (session: SessionDocument) =>
    mirrorsOf(session, document).map((source) => playState(session, source, document, isLatest));
  await Promise.all(sessions.flatMap(follow));
}

/** Has a source play a file as it is, or was, unless that is no longer wanted once its sound is there. */
export async function playState(
  session: SessionDocument,
  { id, stateRef, channels: before }: PoolSource,
  { name, state }: Pick<AudioDocument, 'name' | 'state'>,
  isWanted = () => true,
): Promise<void> {
  if (stateRef === state || !isWanted()) return;
  const isSameSound = stateRef?.channels === state.channels && stateRef.sampleRate === state.sampleRate;
  let channels = before;
  if (!isSameSound) {
    const isSameRate = session.sampleRate === state.sampleRate;
    channels = isSameRate ? state.channels : await atSessionRate(session, state);
  }
  if (!isWanted()) return;
  session.pool.updateFromFile(id, { name, channels, stateRef: state });
  session.fitClips(id);
}

/** The sources through which a session plays an open file. */
export function mirrorsOf({ pool }: SessionDocument, { id }: AudioDocument): PoolSource[] {
  return [...pool.values()].filter(({ docId }) => docId === id);
}

async function atSessionRate(
  { sampleRate: wanted }: SessionDocument,
  { channels, sampleRate }: AudioState,
): Promise<PoolSource['channels']> {
  if (sampleRate === wanted) return channels;
  return resampleChannels(channels, sampleRate, wanted, createYielder());
}
