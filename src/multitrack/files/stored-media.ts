import { type AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { searchForm } from '../../core/file-names';
import { workSideBySide } from '../../core/side-by-side';
import type { EncodeControls } from '../../files/export/encode-audio';
import { reportStoredFile } from '../../files/replaced-files';
import { nameMissingFields } from '../../files/save-notices';
import {
  dropData,
  type FileData,
  isNotThere,
  joinPath,
  listCloudFolder,
  stageCloudData,
  versionOf,
} from '../../files/sdk';
import type { CloudItem, WriteOptions } from '../../host/sdk';
import type { SessionDocument } from '../../session/document';
import type { SessionMedia } from '../../session/format';
import { isOwnCopy, isStored, type PoolSource } from '../../session/pool';
import { encodeMedia } from './media-file';

/** How many media are encoded at a time: each waits for its thread to start and for the page. */
const room = { jobs: 3 };

/** A session's media folder as it is now: other sessions, other tabs and people may have changed it. */
export interface MediaFolder {
  /** The files that hold what the session has put there or read from there, and nothing newer: their versions by path. */
  readonly own: ReadonlyMap<string, number | undefined>;
  /** The names of all others, in their `searchForm`. */
  readonly taken: readonly string[];
}

export async function readMediaFolder(sources: Iterable<PoolSource>, folder: string): Promise<MediaFolder> {
  const items = await listCloudFolder(folder).catch((error) => {
    if (isNotThere(error)) return [];
    throw error;
  });
  const versions = new Map(items.map((item) => [joinPath(folder, item.name), versionOf(item)]));
  const own = new Map<string, number | undefined>();
  for (const { stored: { path = '', version } = {} } of sources) {
    if (versions.has(path) && versions.get(path) === version) own.set(path, version);
  }
  const others = items.filter(({ name }) => !own.has(joinPath(folder, name)));
  return { own, taken: others.map(({ name }) => searchForm(name)) };
}

/** Sound that the storage does not have yet, or no longer as it is played, as the file that belongs there. */
export interface ChangedMedia extends SessionMedia {
  readonly path: string;
  readonly data: FileData;
  readonly options: WriteOptions;
}

/** The share of the work on a sound that is done once it is encoded. */
const encodedShare = 0.6;

/** Brings what has changed into the storage, without touching what is there: `writeCloudFiles` puts it in its place. */
export async function stageChangedMedia(
  app: App,
  { pool }: SessionDocument,
  media: readonly SessionMedia[],
  { folder, own }: { folder: string; own: MediaFolder['own'] },
  { onProgress, signal }: Required<EncodeControls>,
): Promise<ChangedMedia[]> {
  const isThere = ({ id, file, channels }: SessionMedia) =>
    own.has(joinPath(folder, file)) && isStored(pool.get(id)!, channels);
  const due = media.filter((item) => item.channels.length > 0 && !isThere(item));
  const samplesOf = ({ channels }: SessionMedia) => channels[0].length * channels.length;
  const all = due.reduce((sum, item) => sum + samplesOf(item), 0);
  let done = 0;
  const changed: ChangedMedia[] = [];
  const failing = new AbortController();
  const ending = AbortSignal.any([signal, failing.signal]);
  const stage = async (item: SessionMedia, index: number) => {
    app.setStatus(`Saving media ${index + 1}...`, { passing: true });
    let reported = 0;
    const report = (fraction: number) => {
      done += (fraction - reported) * samplesOf(item);
      reported = fraction;
      onProgress(done / all);
    };
    try {
      const encoded = await encodeMedia(item, {
        onProgress: (fraction) => report(encodedShare * fraction),
        signal: ending,
      });
      const path = joinPath(folder, item.file);
      const data = await stageCloudData(encoded);
      changed[index] = { ...item, path, data, options: { replaces: own.get(path) } };
      report(1);
    } catch (error) {
      // The first failure ends the others, too.
      failing.abort();
      throw error;
    }
  };
  try {
    await workSideBySide(due, stage, { room, signal });
    signal.throwIfAborted();
    return changed;
  } catch (error) {
    dropMedia(Object.values(changed));
    throw error;
  }
}

/** Frees the room of what was not put in its place. */
export function dropMedia(changed: readonly ChangedMedia[]): void {
  for (const { data } of changed) dropData(data);
}

/**
 * Has the session's sources know where they were written. Open files that are its own copies go along, and those that
 * were nowhere yet, such as takes, are there now.
 */
export function followMedia(
  app: App,
  session: SessionDocument,
  written: readonly ChangedMedia[],
  items: readonly CloudItem[],
): void {
  for (const [index, { id, channels, fileState, path }] of written.entries()) {
    const version = versionOf(items[index]);
    const source = session.pool.get(id)!;
    const file = findOwnFile(app, source) ?? (fileState && findNewFile(app, source));
    const filePath = file || isOwnCopy(source) ? path : source.path;
    session.pool.noteStored(id, { path, version, channels }, filePath);
    if (file) file.source = { type: 'ombrix', path, modified: version };
    if (file && fileState) {
      file.markSaved(fileState);
      nameMissingFields(app, file, { format: 'wav', meta: true });
    }
    reportStoredFile(app, path, file ?? null);
  }
}

/** What a session does not play stays with the version that it was, once it is saved as another one. */
export function leaveMediaBehind(session: SessionDocument, written: readonly ChangedMedia[]): void {
  const paths = new Set(written.map(({ path }) => path));
  for (const { id, channels, stored } of session.pool.values()) {
    if (channels.length > 0 && stored?.path && !paths.has(stored.path)) session.pool.forgetStored(id);
  }
}

/** The open file behind a source, where it was never stored. */
function findNewFile(app: App, { docId }: PoolSource): AudioDocument | undefined {
  return openAudioDocuments(app).find(
    ({ id, source }) => id === docId && (source.type === 'new' || source.type === 'recovered'),
  );
}

/** The open file that a session's own copy of a source is. */
function findOwnFile(app: App, source: PoolSource): AudioDocument | undefined {
  if (!isOwnCopy(source)) return undefined;
  return openAudioDocuments(app).find(
    ({ id, source: { path } }) => id === source.docId && path === source.path,
  );
}
