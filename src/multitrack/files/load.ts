import { AudioDocument } from '../../audio/audio-document';
import { resampleChannels } from '../../audio/resample';
import type { App } from '../../core/app';
import { cancellation } from '../../core/command';
import { countOf } from '../../core/count-of';
import type { DocumentSource } from '../../core/documents/document';
import { startPacing } from '../../core/pacing';
import { workSideBySide } from '../../core/side-by-side';
import { importsFolder } from '../../core/storage-place';
import { stripAudioExtension } from '../../files/export/export-names';
import { runFileTask } from '../../files/file-task';
import type { DecodeControls } from '../../files/formats/decoded-audio';
import { type FileOpener, openAudioFile, openingDelay } from '../../files/open';
import { cloudParentPath, joinPath, readCloudFile, storedVersion } from '../../files/sdk';
import { SessionDocument } from '../../session/document';
import { parseSession, type SourceEntry } from '../../session/format';
import { originalSourceId } from '../../session/pool';
import type { Clip } from '../../session/records';
import { loadSessionVideo } from './video-media';

/** How many sources are read at a time: each takes several threads and the memory of its samples. */
const room = { jobs: 3 };

export interface StoredSession {
  readonly text: string;
  readonly name: string;
  readonly source: DocumentSource;
  /** Finds a file that the session names, by its path beside the session file. Null where there is none. */
  findMedia(entry: MediaEntry): Promise<Blob | null>;
  /** Whether a file comes from somewhere else than beside the session, so that saving has yet to put it there. */
  isElsewhere?(entry: MediaEntry): boolean;
  /** What is known of a source besides its file, where the session comes from a backup. */
  recover?(entry: SourceEntry): RecoveredMedia;
}

export interface RecoveredMedia {
  /** The open file that the source is. */
  readonly file?: AudioDocument;
  /** The version of the file beside the session that the source is stored in, or was. */
  readonly version?: number;
  /** What is found is newer than that file, which it is still to replace. */
  readonly isNewer?: boolean;
}

type MediaEntry = { readonly id: string; readonly file?: string; readonly name: string };

/**
 * Opens a session. Its media open beside it as audio files, so that they can be edited; what cannot be found is told,
 * and its clips stay, silent. The caller adds the session to the App. Shows how far it is when that takes a while; once the
 * user cancels, nothing of it is open.
 */
export async function loadSession(app: App, stored: StoredSession): Promise<SessionDocument> {
  const opened: AudioDocument[] = [];
  const session = await runFileTask(
    `Opening ${stored.name}`,
    async (report, signal) => {
      try {
        return await readSession(app, stored, { report, signal, opened });
      } finally {
        if (signal.aborted) for (const document of opened) await app.closeDocument(document, { force: true });
      }
    },
    { delay: openingDelay, detail: 'Reading its media...' },
  );
  if (!session) throw cancellation();
  return session;
}

interface Reading {
  readonly report: (fraction: number) => void;
  readonly signal: AbortSignal;
  /** Gets the files that open with the session. */
  readonly opened: AudioDocument[];
}

async function readSession(app: App, stored: StoredSession, reading: Reading): Promise<SessionDocument> {
  const { text, name, source, findMedia, isElsewhere, recover } = stored;
  const { state, sources, video, view } = parseSession(text);
  const session = new SessionDocument({ name, state, source });
  if (view) session.setView(view.start, view.end, { silent: true });
  const folder = source.type === 'ombrix' && source.path ? cloudParentPath(source.path) : null;
  const [loaded] = await Promise.all([
    openSources(app, session, sources, folder, stored, reading),
    app.multitrack!.prepare(),
  ]);
  const missing = new Set(sources.filter(({ id }) => !loaded.has(id)));
  const { modified: saved = Number.POSITIVE_INFINITY } = source;
  const isNewer = (entry: SourceEntry) =>
    recover?.(entry).file !== undefined || (loaded.get(entry.id)?.savedVersion ?? 0) > saved;
  const newer = new Set(sources.filter(isNewer).map(({ id }) => id));
  for (const id of outdatedRenders(state.clips, newer)) loaded.delete(id);
  // In the order of the file, which is that of the next one.
  for (const entry of sources) {
    const { id, name } = entry;
    const savedPath = folder ? joinPath(folder, entry.file) : undefined;
    session.addSource(loaded.get(id) ?? { id, name, channels: [], offline: true, missing: entry, savedPath });
  }
  // What was made from another source is made again, so only that one is missed.
  const known = new Set(sources.map(({ id }) => id));
  const isRendered = ({ id }: SourceEntry) =>
    state.clips.some((clip) => {
      const original = originalSourceId(clip);
      return clip.sourceId === id && original !== id && known.has(original);
    });
  const names = sources.filter((entry) => missing.has(entry) && !isRendered(entry)).map(({ name }) => name);
  const videoFolder = video && isElsewhere?.(video) ? null : folder;
  if (video && !(await loadSessionVideo(session, video, videoFolder, findMedia)))
    names.push(video.name || 'Video');
  tellMissing(app, names);
  return session;
}

/** Opens the files behind sources, a few at a time. Those that cannot be found or read are left out. */
async function openSources(
  app: App,
  session: SessionDocument,
  sources: readonly SourceEntry[],
  folder: string | null,
  { findMedia, isElsewhere, recover }: StoredSession,
  { report, signal, opened }: Reading,
): Promise<Map<string, LoadedSource>> {
  const loaded = new Map<string, LoadedSource>();
  const read = new Map<string, Promise<AudioDocument>>();
  /** The files come into the App in the order of the session, whichever is read first. */
  let earlier: Promise<unknown> = Promise.resolve();
  const shares = new Map<SourceEntry, number>();
  const reportShare = (entry: SourceEntry, fraction: number) => {
    shares.set(entry, fraction);
    report([...shares.values()].reduce((sum, share) => sum + share, 0) / sources.length);
  };
  const open = async (entry: SourceEntry) => {
    const path = folder && !isElsewhere?.(entry) ? joinPath(folder, entry.file) : null;
    const { file, version, isNewer } = recover?.(entry) ?? {};
    const source: DocumentSource = { type: recover ? 'recovered' : 'local' };
    const controls = { signal, onProgress: (fraction: number) => reportShare(entry, fraction) };
    const media = { path, source, findMedia, earlier, read, isNewer, opened, controls };
    const opening = file ?? openMedia(app, entry, media);
    earlier = Promise.allSettled([earlier, opening]);
    loaded.set(entry.id, await describeSource(session, entry, { path, version }, await opening));
  };
  const tryToOpen = async (entry: SourceEntry) => {
    await open(entry).catch((error) => {
      signal.throwIfAborted();
      console.error('[session]', entry.name, error);
    });
    reportShare(entry, 1);
  };
  await workSideBySide(sources, tryToOpen, { room, signal });
  signal.throwIfAborted();
  return loaded;
}

/** What clips play that was made of a file which has been edited since. It is made again. */
function outdatedRenders(clips: readonly Clip[], edited: ReadonlySet<string>): string[] {
  return clips
    .filter((clip) => originalSourceId(clip) !== clip.sourceId && edited.has(originalSourceId(clip)))
    .map(({ sourceId }) => sourceId);
}

type LoadedSource = Parameters<SessionDocument['addSource']>[0];

async function describeSource(
  { sampleRate }: SessionDocument,
  entry: SourceEntry,
  { path, version }: { path: string | null; version?: number },
  document: AudioDocument,
): Promise<LoadedSource> {
  const { state, source } = document;
  const channels =
    document.sampleRate === sampleRate
      ? state.channels
      : await resampleChannels(state.channels, document.sampleRate, sampleRate, startPacing());
  return {
    id: entry.id,
    name: document.name,
    channels,
    sampleRate: document.sampleRate,
    docId: document.id,
    path: source.path ?? null,
    stateRef: state,
    // What is open with changes is not what the session has stored.
    savedRef: document.dirty ? [] : channels,
    ...(path && { savedPath: path, savedVersion: version ?? source.modified }),
  };
}

/** A file that is open already is not opened a second time: the two would save over each other. */
function findOpen(app: App, path: string | null): AudioDocument | undefined {
  const open = path && app.documents.find(({ source }) => source.path === path);
  return open instanceof AudioDocument ? open : undefined;
}

interface MediaContext extends Pick<StoredSession, 'findMedia'> {
  /** Where the file is in the storage. */
  readonly path: string | null;
  /** What a file from elsewhere is. */
  readonly source: DocumentSource;
  /** What has to be in the App first. */
  readonly earlier: Promise<unknown>;
  readonly isNewer?: boolean;
  /** What is read for the session from elsewhere, by file. */
  readonly read: Map<string, Promise<AudioDocument>>;
  readonly opened: AudioDocument[];
  readonly controls: DecodeControls;
}

async function openMedia(
  app: App,
  entry: SourceEntry,
  { path, source: elsewhere, findMedia, earlier, read, isNewer, opened, controls }: MediaContext,
): Promise<AudioDocument> {
  const open = findOpen(app, path);
  if (open) return open;
  // Before the data: what is written in between then counts as newer than what is open.
  const modified = path ? await storedVersion(path) : undefined;
  const source: DocumentSource = path ? { type: 'ombrix', path, modified } : elsewhere;
  const known = path ? undefined : read.get(entry.file);
  const reading =
    known?.then((document) => copyOf(document, entry)) ?? readMedia(app, entry, findMedia, source, controls);
  if (!path) read.set(entry.file, reading);
  const document = await reading;
  await earlier;
  // Another call may have opened it meanwhile.
  const other = findOpen(app, path);
  if (other) return other;
  if (isNewer) document.savedState = null;
  // Beside the session, a name is that of a file. What comes from elsewhere must not pass for another one.
  if (!path) {
    const stem = stripAudioExtension(document.name);
    document.name = app.uniqueName(stem, document.name.slice(stem.length));
  }
  controls.signal?.throwIfAborted();
  opened.push(document);
  return app.addDocument(document, { activate: false });
}

async function readMedia(
  app: App,
  entry: SourceEntry,
  findMedia: StoredSession['findMedia'],
  source: DocumentSource,
  controls: DecodeControls,
): Promise<AudioDocument> {
  const data = await findMedia(entry);
  if (!data) throw new Error('The file is not there.');
  const onFlaw = (text: string) => app.notify(`"${entry.name}" ${text}`);
  return openAudioFile(data, entry.name, source, { onFlaw, ...controls });
}

/** Sources that share a file, such as the tracks of a take, are edited apart, but have one sound in the memory. */
function copyOf({ state, info, source }: AudioDocument, { name }: SourceEntry): AudioDocument {
  return new AudioDocument({ ...state, name, info, source });
}

function tellMissing(app: App, names: readonly string[]): void {
  if (names.length === 0) return;
  const shown = names.slice(0, 3).join(', ') + (names.length > 3 ? '...' : '');
  const files = countOf(names.length, 'media file');
  app.notify(`${files} could not be found: ${shown}. Those clips are offline.`, { error: true });
}

/**
 * Opens a session file. Its media are among the files that were chosen with it on the device, which are stored apart from
 * each other, or beside it.
 */
export const openSessionFile: FileOpener = async (app, file, name, source, { items, consumed }) => {
  const folder = source.type === 'ombrix' && source.path ? cloudParentPath(source.path) : null;
  const fromDevice = items.filter(
    (item) => item instanceof File || item.path.startsWith(`${importsFolder}/`),
  );
  const chosen = ({ file: wanted }: MediaEntry) =>
    fromDevice.find((item) => item.name === wanted?.split('/').at(-1));
  return loadSession(app, {
    text: await file.text(),
    name,
    source,
    isElsewhere: (entry) => chosen(entry) !== undefined,
    async findMedia(entry) {
      const item = chosen(entry);
      if (item) {
        consumed.add(item);
        return item instanceof File ? item : readCloudFile(item.path);
      }
      return folder && entry.file ? readCloudFile(joinPath(folder, entry.file)) : null;
    },
  });
};
