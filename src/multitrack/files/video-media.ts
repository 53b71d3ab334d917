import type { App } from '../../core/app';
import { failureText } from '../../core/failure-text';
import { fileExtension } from '../../core/file-names';
import { videoExtensions } from '../../files/formats/file-types';
import { retryWithFreedQuota } from '../../files/quota-error';
import {
  isNotFound,
  joinPath,
  ombrixSdk,
  readCloudFile,
  statCloudPath,
  writeCloudFile,
} from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import {
  activeVideoSource,
  addVideoSource,
  type VideoEntry,
  type VideoMedia,
  videoSources,
} from '../../session/video';
import type { MediaLocator } from './load-media';

/**
 * Loads the video of a session from its own path or from the session's folder. Resolves to false if it is not found.
 */
export async function loadSessionVideo(
  session: SessionDocument,
  entry: VideoEntry,
  folder: string | null,
  findMedia: MediaLocator['findMedia'],
): Promise<boolean> {
  const path = entry.path ?? (folder && entry.file ? joinPath(folder, entry.file) : null);
  const found = await findVideo(entry, findMedia).catch(() => null);
  const blob =
    found && entry.mime && found.type !== entry.mime ? found.slice(0, found.size, entry.mime) : found;
  addVideoSource(session, { ...entry, path, blob });
  return blob !== null;
}

/** A session file can contain any path for its video, so only videos are read from there. */
async function findVideo(entry: VideoEntry, findMedia: MediaLocator['findMedia']): Promise<Blob | null> {
  const { path } = entry;
  if (!path) return findMedia(entry);
  const isVideo = videoExtensions.includes(fileExtension(path)) && !path.split(/[\\/]/).includes('..');
  return isVideo && ombrixSdk() ? readCloudFile(path) : null;
}

/** Detaches the video of a session from a stored file that was deleted, so that the next save stores it again. */
export async function detachDeletedVideo(session: SessionDocument): Promise<void> {
  const source = activeVideoSource(session);
  if (!source?.blob || !source.path) return;
  const isDeleted = await statCloudPath(source.path).then(() => false, isNotFound);
  if (isDeleted) addVideoSource(session, { ...source, path: null });
}

/** Saves a session's video next to its media. If it is too large for the storage, the rest is saved nevertheless. */
export async function saveSessionVideo(
  app: App,
  session: SessionDocument,
  { id, file, blob }: VideoMedia,
  folder: string,
  copy?: boolean,
): Promise<void> {
  const source = videoSources(session).get(id);
  if (!blob || !source) return;
  app.setStatus('Saving video...');
  const path = joinPath(folder, file);
  try {
    await retryWithFreedQuota(app, () => writeCloudFile(path, blob));
  } catch (error) {
    const text = `The session is saved, but not its video "${source.name}". Keep that file to insert it again.`;
    app.notify(`${text} ${failureText(error)}`, { error: true });
    return;
  }
  if (!copy) addVideoSource(session, { ...source, path });
}
