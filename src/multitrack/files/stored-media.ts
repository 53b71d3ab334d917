import { type AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { headerBytes } from '../../files/autosave/record';
import { usableStorage } from '../../files/autosave/storage-budget';
import { reportStoredFile } from '../../files/replaced-files';
import { nameMissingFields } from '../../files/save-notices';
import {
  isNotThere,
  joinPath,
  listCloudFolder,
  ombrixSdk,
  readCloudFile,
  versionOf,
  writeCloudFile,
} from '../../files/sdk';
import { largestFileBytes } from '../../host/file-store';
import type { CloudItem } from '../../host/sdk';
import { texts } from '../../host/texts';
import type { SessionDocument } from '../../session/document';
import type { SessionMedia } from '../../session/format';
import { isOwnCopy, type PoolSource } from '../../session/pool';
import { encodeMedia } from './media-file';

/** A session's media folder as it is now: other sessions, other tabs and people may have changed it. */
export interface MediaFolder {
  /** The paths of the files that hold what the session has put there or read from there, and nothing newer. */
  readonly own: ReadonlySet<string>;
  /** The names of all others, in lower case. */
  readonly taken: readonly string[];
}

export async function readMediaFolder(sources: Iterable<PoolSource>, folder: string): Promise<MediaFolder> {
  const items = await listCloudFolder(folder).catch((error) => {
    if (isNotThere(error)) return [];
    throw error;
  });
  const versions = new Map(items.map((item) => [joinPath(folder, item.name), versionOf(item)]));
  const own = new Set<string>();
  for (const { savedPath = '', savedVersion } of sources) {
    if (versions.has(savedPath) && versions.get(savedPath) === savedVersion) own.add(savedPath);
  }
  const others = items.filter(({ name }) => !own.has(joinPath(folder, name)));
  return { own, taken: others.map(({ name }) => name.toLowerCase()) };
}

export interface StoredMedia extends SessionMedia {
  readonly path: string;
  readonly version: number | undefined;
  /** What the file held until then. Not known where it would have to be fetched from afar. */
  readonly replaced: Blob | null;
}

/** Writes the media whose sound or place is not what the storage has, and lists each as soon as it is there. */
export async function writeMedia(
  app: App,
  { pool }: SessionDocument,
  media: readonly SessionMedia[],
  { folder, own, written }: { folder: string; own: MediaFolder['own']; written: StoredMedia[] },
): Promise<void> {
  const isThere = ({ id, file, channels }: SessionMedia) =>
    own.has(joinPath(folder, file)) && pool.get(id)?.savedRef === channels;
  const due = media.filter((item) => item.channels.length > 0 && !isThere(item));
  due.forEach(checkSize);
  for (const item of due) {
    const path = joinPath(folder, item.file);
    app.setStatus(`Saving media ${written.length + 1}...`);
    const replaced = own.has(path) && ombrixSdk()!.isInBrowser ? await readCloudFile(path) : null;
    const stored = await writeStored(app, path, await encodeMedia(item));
    written.push({ ...item, path, version: versionOf(stored), replaced });
  }
}

/** Says before anything is written that a file will not fit: encoding one that is hours long takes minutes. */
function checkSize({ channels }: SessionMedia): void {
  const bytes = headerBytes + channels[0].length * channels.length * 4;
  if (ombrixSdk()?.isInBrowser && bytes > largestFileBytes) throw new Error(texts.fileTooLarge);
}

/** Puts back what was replaced before a save has failed: the stored session still goes with that. */
export async function putBackMedia(
  app: App,
  session: SessionDocument,
  written: readonly StoredMedia[],
): Promise<void> {
  const left: StoredMedia[] = [];
  for (const media of written) {
    const { id, path, replaced } = media;
    const stored = replaced && (await writeCloudFile(path, replaced).catch(() => null));
    if (stored) {
      const modified = versionOf(stored);
      const file = findOwnFile(app, session.pool.get(id)!);
      if (file) file.source = { ...file.source, modified };
      session.updateSource(id, { savedVersion: modified });
    } else left.push(media);
  }
  followMedia(app, session, left);
}

/** Writes a file, if need be into the room that older backups of sessions take. */
export async function writeStored(app: App, path: string, data: Blob): Promise<CloudItem> {
  try {
    return await writeCloudFile(path, data);
  } catch (error) {
    const isFull = data.size > (await usableStorage());
    if (!isFull || !(await app.sessionBackup?.makeRoom())) throw error;
    return writeCloudFile(path, data);
  }
}

/**
 * Has the session's sources know where they were written. Open files that are its own copies go along, and those that
 * were nowhere yet, such as takes, are there now.
 */
export function followMedia(app: App, session: SessionDocument, written: readonly StoredMedia[]): void {
  for (const { id, channels, fileState, path: savedPath, version: savedVersion } of written) {
    const source = session.pool.get(id)!;
    const file = findOwnFile(app, source) ?? (fileState && findNewFile(app, source));
    const path = file || isOwnCopy(source) ? savedPath : source.path;
    session.updateSource(id, { savedPath, savedRef: channels, savedVersion, path });
    if (file) file.source = { type: 'ombrix', path: savedPath, modified: savedVersion };
    if (file && fileState) {
      file.markSaved(fileState);
      nameMissingFields(app, file, { format: 'wav', meta: true });
    }
    reportStoredFile(app, savedPath, file ?? null);
  }
}

/** The open file behind a source, where it was never stored. */
function findNewFile(app: App, { docId }: PoolSource): AudioDocument | undefined {
  return openAudioDocuments(app).find(({ id, source }) => id === docId && source.type === 'new');
}

/** The open file that a session's own copy of a source is. */
function findOwnFile(app: App, source: PoolSource): AudioDocument | undefined {
  if (!isOwnCopy(source)) return undefined;
  return openAudioDocuments(app).find(
    ({ id, source: { path } }) => id === source.docId && path === source.path,
  );
}
