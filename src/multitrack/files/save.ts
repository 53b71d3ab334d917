import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { queueSave } from '../../core/documents/save-queue';
import { promptText } from '../../core/ui/dialog';
import { confirmDownload } from '../../files/confirm-download';
import { downloadBlob } from '../../files/download';
import { runFileTask } from '../../files/file-task';
import { requestPersistentStorage } from '../../files/persistent-storage';
import { retryWithFreedQuota } from '../../files/quota-error';
import { addRecentFile } from '../../files/recent';
import { reportStoredFile } from '../../files/replaced-files';
import { folderText, offerDownloadInstead, savedText } from '../../files/save';
import { confirmNewest } from '../../files/save-target';
import {
  cloudParentPath,
  findSavePlace,
  isCloudSignedIn,
  isWriteConflict,
  joinPath,
  ombrixSdk,
  type SavePlace,
  storedVersion,
  versionOf,
  writeCloudFiles,
} from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { type SerializedSession, serializeSession } from '../../session/format';
import { sessionBaseName, sessionFileName, sessionMediaFolder } from '../../session/media-names';
import { isStored } from '../../session/pool';
import { buildSessionZip } from './archive';
import {
  detachUnusedSources,
  discardStagedMedia,
  readMediaFolder,
  stageChangedMedia,
  updateStoredSources,
} from './stored-media';
import { detachDeletedVideo, saveSessionVideo } from './video-media';

export interface SaveSessionOptions {
  readonly saveAs?: boolean;
  /** Saves a copy: the document keeps its file and its unsaved changes. */
  readonly copy?: boolean;
  /** The name of a new file. Default: that of the session. */
  readonly name?: string;
}

/**
 * Saves a session and its media, or downloads both as an archive if there is no storage, or it is full. Resolves to
 * false when the user cancels. Edits during the save stay unsaved.
 */
export function saveSession(
  app: App,
  session: SessionDocument,
  options: SaveSessionOptions = {},
): Promise<boolean> {
  return queueSave(session, async (earlier) => {
    await earlier?.catch(() => {});
    if (!ombrixSdk() || !isCloudSignedIn()) return download(app, session, options);
    try {
      return await storeWithRetry(app, session, options);
    } catch (error) {
      if (isCancellation(error)) throw error;
      app.setStatus(`Could not save ${session.name}`);
      if (!(await offerDownloadInstead(session.name, error))) throw error;
      return download(app, session, options);
    }
  });
}

/** Saves a session as another file. Asks for a name if the storage has no dialog of its own. */
export async function saveSessionAs(
  app: App,
  session: SessionDocument,
  options: SaveSessionOptions,
): Promise<boolean> {
  const free = isCloudSignedIn() && (await ombrixSdk()?.ui.findSavePlace?.(sessionFileName(session.name)));
  if (!free) return saveSession(app, session, options);
  const name = await promptText({
    title: options.copy ? 'Save a Copy' : 'Save As',
    label: 'Session name:',
    value: sessionBaseName(free.name),
    confirm: 'Save',
    validate: (text) => (text.trim() ? null : 'Enter a name.'),
  });
  return name !== null && saveSession(app, session, { ...options, name: name.trim() });
}

/** Downloads a copy of the session with all its media. */
export async function downloadSession(app: App, session: SessionDocument): Promise<void> {
  await download(app, session, { copy: true });
}

/**
 * Retries if another tab has just written one of the files. The next attempt finds that file, and chooses another name
 * or asks whether to replace it.
 */
function storeWithRetry(...save: Parameters<typeof store>): Promise<boolean> {
  return store(...save).catch((error) => {
    if (!isWriteConflict(error)) throw error;
    return storeWithRetry(...save);
  });
}

async function store(
  app: App,
  session: SessionDocument,
  { saveAs, copy, name: given = session.name }: SaveSessionOptions,
): Promise<boolean> {
  requestPersistentStorage();
  const { source } = session;
  const name = sessionFileName(given);
  if (!saveAs && !copy && source.type === 'ombrix' && /\.qvsx$/i.test(source.path ?? '')) {
    const path = source.path!;
    const replaces = await storedVersion(path);
    if (!(await confirmNewest(session))) return false;
    const isSaved = await write(app, session, { path, name }, { replaces });
    app.setStatus(isSaved ? savedText(name, path) : 'Cancelled');
    return isSaved;
  }
  const place = await findSavePlace(name, () => jsonFile(serializeSession(session, { name })));
  if (!place) return false;
  const isSaved = await write(app, session, place, { copy });
  const folder = cloudParentPath(place.path);
  app.setStatus(isSaved ? `Saved ${place.name} to ${folderText(folder)}` : 'Cancelled');
  return isSaved;
}

/**
 * Writes the session file and all changed media in one transaction: until it is complete, the stored session stays as
 * it was. Resolves to false when the user cancels.
 */
async function write(
  app: App,
  session: SessionDocument,
  place: SavePlace,
  { copy, replaces }: { copy?: boolean; replaces?: number },
): Promise<boolean> {
  const { path, name, isFree } = place;
  const folder = cloudParentPath(path);
  const mediaFolder = mediaFolderOf(place);
  return withFolderLock(mediaFolder, async () => {
    await session.whenSettled();
    // Two versions of a session can share a media folder. Edits in one don't affect the other.
    const isOther = path !== session.source.path;
    const sources = isOther ? [] : session.pool.values();
    const { writable, taken } = await readMediaFolder(sources, mediaFolder);
    await detachDeletedVideo(session);
    const { state } = session;
    const serialized = serializeSession(session, { name, folder, writable, taken });
    if (serialized.video) await saveSessionVideo(app, session, serialized.video, folder, copy);
    // Another tab may have created the file meanwhile.
    const file = { path, data: jsonFile(serialized), options: { overwrite: !isFree, replaces } };
    const changed = await runFileTask(
      `Saving ${name}`,
      (onProgress, signal) =>
        retryWithFreedQuota(app, () =>
          stageChangedMedia(app, session, serialized.media, { folder, writable }, { onProgress, signal }),
        ),
      { allowsSave: true },
    );
    if (!changed) return false;
    const items = await retryWithFreedQuota(app, () => writeCloudFiles([...changed, file])).catch((error) => {
      discardStagedMedia(changed);
      throw error;
    });
    reportStoredFile(app, path, copy ? null : session);
    if (copy) return true;
    session.source = { type: 'ombrix', path, modified: versionOf(items.at(-1)) };
    updateStoredSources(app, session, changed, items);
    if (isOther) detachUnusedSources(session, changed);
    if (session.name !== name) session.rename(name);
    session.markSaved(state);
    addRecentFile(app, { name, path });
    return true;
  });
}

function mediaFolderOf({ path, name }: SavePlace): string {
  return joinPath(cloudParentPath(path), sessionMediaFolder(name));
}

/**
 * Holds a lock on the media folder, so that sessions that share it choose their file names one after the other, also in
 * other tabs.
 */
export async function withFolderLock<Result>(
  mediaFolder: string,
  work: () => Promise<Result>,
): Promise<Result> {
  return navigator.locks ? await navigator.locks.request(`quavelle-media ${mediaFolder}`, work) : work();
}

function jsonFile({ text }: SerializedSession): Blob {
  return new Blob([text], { type: 'application/json' });
}

async function download(
  app: App,
  session: SessionDocument,
  { copy, name = session.name }: SaveSessionOptions,
): Promise<boolean> {
  await session.whenSettled();
  const { state } = session;
  const sources = [...session.pool.values()];
  const fileName = `${sessionBaseName(name)}.zip`;
  const archive = await runFileTask(
    `Saving ${session.name}`,
    (onProgress, signal) => buildSessionZip(session, { onProgress, signal }),
    { allowsSave: true },
  );
  if (!archive) return false;
  await downloadBlob(archive, fileName);
  if (!copy) {
    if (!(await confirmDownload(app, session, fileName))) return false;
    for (const source of sources) {
      const { id, channels } = source;
      if (channels.length > 0 && !isStored(source)) session.pool.markDownloaded(id, channels);
    }
    session.markSaved(state);
  }
  app.setStatus(`Downloaded ${fileName}`);
  return true;
}
