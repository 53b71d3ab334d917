import { type AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { normalizeForSearch } from '../../core/file-names';
import { runConcurrently } from '../../core/run-concurrently';
import type { EncodeControls } from '../../files/export/encode-audio';
import { reportStoredFile } from '../../files/replaced-files';
import { warnOfUnsupportedFields } from '../../files/save-notices';
import {
  discardData,
  type FileData,
  isNotFound,
  joinPath,
  listCloudFolder,
  stageCloudData,
  versionOf,
} from '../../files/sdk';
import type { CloudItem, WriteOptions } from '../../host/sdk';
import type { SessionDocument } from '../../session/document';
import type { SessionMedia } from '../../session/format';
import { isInMediaFolder, isStored, type PoolSource } from '../../session/pool';
import { encodeMedia } from './media-file';

/** The limit of concurrent encoding. Each file waits for its thread to start and for the page. */
const limits = { jobs: 3 };

/** The current contents of a session's media folder, which other sessions, tabs and people can change. */
export interface MediaFolder {
  /** Files that the session can overwrite, since it has written or read their current version: the versions by path. */
  readonly writable: ReadonlyMap<string, number | undefined>;
  /** The names of all other files, normalized by `normalizeForSearch`. */
  readonly taken: readonly string[];
}

export async function readMediaFolder(sources: Iterable<PoolSource>, folder: string): Promise<MediaFolder> {
  const items = await listCloudFolder(folder).catch((error) => {
    if (isNotFound(error)) return [];
    throw error;
  });
  const versions = new Map(items.map((item) => [joinPath(folder, item.name), versionOf(item)]));
  const writable = new Map<string, number | undefined>();
  for (const { stored: { path = '', version } = {} } of sources) {
    if (versions.has(path) && versions.get(path) === version) writable.set(path, version);
  }
  const others = items.filter(({ name }) => !writable.has(joinPath(folder, name)));
  return { writable, taken: others.map(({ name }) => normalizeForSearch(name)) };
}

/** Media that is not stored yet, or has changed since, with the file to write. */
export interface ChangedMedia extends SessionMedia {
  readonly path: string;
  readonly data: FileData;
  readonly options: WriteOptions;
}

/** Encoding as a fraction of the progress of a file. */
const encodedShare = 0.6;

/** Encodes and stages changed media. No stored file changes before `writeCloudFiles`. */
export async function stageChangedMedia(
  app: App,
  { pool }: SessionDocument,
  media: readonly SessionMedia[],
  { folder, writable }: { folder: string; writable: MediaFolder['writable'] },
  { onProgress, signal }: Required<EncodeControls>,
): Promise<ChangedMedia[]> {
  const isUpToDate = ({ id, file, channels }: SessionMedia) =>
    writable.has(joinPath(folder, file)) && isStored(pool.get(id)!, channels);
  const pending = media.filter((item) => item.channels.length > 0 && !isUpToDate(item));
  const samplesOf = ({ channels }: SessionMedia) => channels[0].length * channels.length;
  const totalSamples = pending.reduce((sum, item) => sum + samplesOf(item), 0);
  let done = 0;
  const changed: ChangedMedia[] = [];
  const failure = new AbortController();
  const anySignal = AbortSignal.any([signal, failure.signal]);
  const stage = async (item: SessionMedia, index: number) => {
    app.setStatus(`Saving media ${index + 1}...`, { temporary: true });
    let reported = 0;
    const report = (fraction: number) => {
      done += (fraction - reported) * samplesOf(item);
      reported = fraction;
      onProgress(done / totalSamples);
    };
    try {
      const encoded = await encodeMedia(item, {
        onProgress: (fraction) => report(encodedShare * fraction),
        signal: anySignal,
      });
      const path = joinPath(folder, item.file);
      const data = await stageCloudData(encoded);
      changed[index] = { ...item, path, data, options: { replaces: writable.get(path) } };
      report(1);
    } catch (error) {
      // The first failure cancels the others.
      failure.abort();
      throw error;
    }
  };
  try {
    await runConcurrently(pending, stage, { limits, signal });
    signal.throwIfAborted();
    return changed;
  } catch (error) {
    discardStagedMedia(Object.values(changed));
    throw error;
  }
}

/** Deletes staged data that was not written. */
export function discardStagedMedia(changed: readonly ChangedMedia[]): void {
  for (const { data } of changed) discardData(data);
}

/**
 * Updates the sources of a session after its media were written. Open documents that are their media files, or were not
 * stored before, such as takes, get the new paths.
 */
export function updateStoredSources(
  app: App,
  session: SessionDocument,
  written: readonly ChangedMedia[],
  items: readonly CloudItem[],
): void {
  for (const [index, { id, channels, fileState, path }] of written.entries()) {
    const version = versionOf(items[index]);
    const source = session.pool.get(id)!;
    const file = findOwnFile(app, source) ?? (fileState && findNewFile(app, source));
    const filePath = file || isInMediaFolder(source) ? path : source.path;
    session.pool.markStored(id, { path, version, channels }, filePath);
    if (file) file.source = { type: 'ombrix', path, modified: version };
    if (file && fileState) {
      file.markSaved(fileState);
      warnOfUnsupportedFields(app, file, { format: 'wav', meta: true });
    }
    reportStoredFile(app, path, file ?? null);
  }
}

/** After Save As, detaches unused sources from their stored files, which belong to the previous session. */
export function detachUnusedSources(session: SessionDocument, written: readonly ChangedMedia[]): void {
  const paths = new Set(written.map(({ path }) => path));
  for (const { id, channels, stored } of session.pool.values()) {
    if (channels.length > 0 && stored?.path && !paths.has(stored.path)) session.pool.forgetStored(id);
  }
}

/** The open document of a source that was never stored. */
function findNewFile(app: App, { docId }: PoolSource): AudioDocument | undefined {
  return openAudioDocuments(app).find(
    ({ id, source }) => id === docId && (source.type === 'new' || source.type === 'recovered'),
  );
}

/** The open document of a source's media file. */
function findOwnFile(app: App, source: PoolSource): AudioDocument | undefined {
  if (!isInMediaFolder(source)) return undefined;
  return openAudioDocuments(app).find(
    ({ id, source: { path } }) => id === source.docId && path === source.path,
  );
}
