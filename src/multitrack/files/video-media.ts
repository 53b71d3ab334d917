import { fileExtension } from '../../core/file-names';
import { videoExtensions } from '../../files/formats/file-types';
import { joinPath, ombrixSdk, readCloudFile } from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { addVideoSource, type VideoEntry } from '../../session/video';
import type { StoredSession } from './load';

/** Finds the video that a session file names, at its own place or beside the session. False when it is not there. */
export async function loadSessionVideo(
  session: SessionDocument,
  entry: VideoEntry,
  folder: string | null,
  findMedia: StoredSession['findMedia'],
): Promise<boolean> {
  const path = entry.path ?? (folder && entry.file ? joinPath(folder, entry.file) : null);
  const found = await findVideo(entry, findMedia).catch(() => null);
  const blob =
    found && entry.mime && found.type !== entry.mime ? found.slice(0, found.size, entry.mime) : found;
  addVideoSource(session, { ...entry, path, blob });
  return blob !== null;
}

/** A session may name a place of its own for its video. It gets nothing but videos from there. */
async function findVideo(entry: VideoEntry, findMedia: StoredSession['findMedia']): Promise<Blob | null> {
  const { path } = entry;
  if (!path) return findMedia(entry);
  const isVideo = videoExtensions.includes(fileExtension(path)) && !path.split(/[\\/]/).includes('..');
  return isVideo && ombrixSdk() ? readCloudFile(path) : null;
}
