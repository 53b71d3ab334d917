import { type AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import { resampleChannels } from '../../audio/resample';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import { isSession } from '../../core/session';
import { createYielder } from '../../core/yielder';
import type { SessionDocument } from '../../session/document';
import type { PoolSource } from '../../session/pool';

/** The debounce time for edits of a file at another sample rate, since each update resamples all of it. */
const debounceMs = 300;

/**
 * Returns the source that is linked to an open file, and adds it if there is none yet. Its audio is converted to the
 * session's sample rate.
 */
export async function sourceFromDocument(session: SessionDocument, document: AudioDocument): Promise<string> {
  const existing = linkedSources(session, document)[0];
  const { state, name } = document;
  if (existing?.stateRef === state) return existing.id;
  const channels = await convertToSessionRate(session, state);
  // Another call may have added one in the meantime.
  let id = (existing ?? linkedSources(session, document)[0])?.id;
  if (id) session.pool.updateFromFile(id, { name, channels, stateRef: state });
  else {
    const { id: docId, sampleRate, source } = document;
    const path = source.path ?? null;
    id = session.addSource({ name, channels, sampleRate, docId, path, stateRef: state });
  }
  // Edits that were made during the conversion did not reach the source.
  await syncSources([session], document);
  return id;
}

/** Links a source to an open file, such as one whose own media could not be found. */
export async function linkSource(
  session: SessionDocument,
  sourceId: string,
  document: AudioDocument,
): Promise<void> {
  const { id: docId, name, sampleRate, source, state } = document;
  const channels = await convertToSessionRate(session, state);
  const path = source.path ?? null;
  session.pool.relink(sourceId, { name, channels, sampleRate, docId, path, stateRef: state });
  session.fitClips(sourceId);
}

/** Updates all sessions that play a file after an edit of it: immediately or, at another sample rate, debounced. */
export function resyncDocumentSources(app: App, document: AudioDocument): void {
  const sessions = app.documents
    .filter(isSession)
    .filter((session) => linkedSources(session, document).length > 0);
  const sameRate = sessions.every(({ sampleRate }) => sampleRate === document.sampleRate);
  const syncing = sameRate ? syncSources(sessions, document) : syncDebounced(sessions, document);
  for (const session of sessions) session.addPendingWork(syncing);
}

async function syncDebounced(sessions: readonly SessionDocument[], document: AudioDocument): Promise<void> {
  const { state } = document;
  await new Promise((resolve) => setTimeout(resolve, debounceMs));
  // A later edit starts its own update.
  if (document.state === state) await syncSources(sessions, document);
}

/** Updates a session after edits of open files that it has missed, such as while it was loading. */
export function resyncSession(app: App, session: SessionDocument): void {
  for (const document of openAudioDocuments(app)) session.addPendingWork(syncSources([session], document));
}

const stopped = new WeakSet<AudioDocument>();

/** Stops updating sessions from a file, including updates under way, since its unsaved edits were discarded. */
export function stopSyncing(document: AudioDocument): void {
  stopped.add(document);
}

async function syncSources(sessions: readonly SessionDocument[], document: AudioDocument): Promise<void> {
  const { state } = document;
  // A later edit starts its own update.
  const isLatest = () => document.state === state && !stopped.has(document);
  // All sources are updated in parallel. Those that need no conversion are up to date when this returns.
  const updateSession = (session: SessionDocument) =>
    linkedSources(session, document).map((source) => updateSource(session, source, document, isLatest));
  await Promise.all(sessions.flatMap(updateSession));
}

/** Updates a source to a state of a file, unless `isCurrent` returns false after the conversion. */
export async function updateSource(
  session: SessionDocument,
  { id, stateRef, stored, channels: before }: PoolSource,
  { name, state }: Pick<AudioDocument, 'name' | 'state'>,
  isCurrent = () => true,
): Promise<void> {
  if (stateRef === state || !isCurrent()) return;
  const isSameSound = (other?: AudioState) =>
    other?.channels === state.channels && other.sampleRate === state.sampleRate;
  let channels = before;
  // Another conversion of the same sound would count as unsaved.
  if (stored?.channels && isSameSound(stored.stateRef)) channels = stored.channels;
  else if (!isSameSound(stateRef)) {
    const isSameRate = session.sampleRate === state.sampleRate;
    channels = isSameRate ? state.channels : await convertToSessionRate(session, state);
  }
  if (!isCurrent()) return;
  session.pool.updateFromFile(id, { name, channels, stateRef: state });
  session.fitClips(id);
}

/** The sources of a session that are linked to an open file. */
export function linkedSources({ pool }: SessionDocument, { id }: AudioDocument): PoolSource[] {
  return [...pool.values()].filter(({ docId }) => docId === id);
}

async function convertToSessionRate(
  { sampleRate: wanted }: SessionDocument,
  { channels, sampleRate }: AudioState,
): Promise<PoolSource['channels']> {
  if (sampleRate === wanted) return channels;
  return resampleChannels(channels, sampleRate, wanted, createYielder());
}
