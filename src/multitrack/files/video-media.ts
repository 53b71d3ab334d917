import type { App } from '../../core/app';
import { failureText } from '../../core/failure-text';
import { fileExtension } from '../../core/file-names';
import { videoExtensions } from '../../files/formats/file-types';
import { withFreedRoom } from '../../files/no-room';
import { joinPath, ombrixSdk, readCloudFile, writeCloudFile } from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { addVideoSource, type VideoEntry, type VideoMedia, videoSources } from '../../session/video';
import type { MediaPlaces } from './load-media';

/** Finds the video that a session file names, at its own place or beside the session. False when it is not there. */
export async function loadSessionVideo(
  session: SessionDocument,
  entry: VideoEntry,
  folder: string | null,
  findMedia: MediaPlaces['findMedia'],
): Promise<boolean> {
  const path = entry.path ?? (folder && entry.file ? joinPath(folder, entry.file) : null);
  const found = await findVideo(entry, findMedia).catch(() => null);
  const blob =
    found && entry.mime && found.type !== entry.mime ? found.slice(0, found.size, entry.mime) : found;
  addVideoSource(session, { ...entry, path, blob });
  return blob !== null;
}

/** A session may name a place of its own for its video. It gets nothing but videos from there. */
async function findVideo(entry: VideoEntry, findMedia: MediaPlaces['findMedia']): Promise<Blob | null> {
  const { path } = entry;
  if (!path) return findMedia(entry);
  const isVideo = videoExtensions.includes(fileExtension(path)) && !path.split(/[\\/]/).includes('..');
  return isVideo && ombrixSdk() ? readCloudFile(path) : null;
}

/** Puts a session's video beside its sounds. One that is too large for the storage must not keep the rest from it. */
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
    await withFreedRoom(app, () => writeCloudFile(path, blob));
  } catch (error) {
    const text = `The session is saved, but not its video "${source.name}". Keep that file to insert it again.`;
    app.notify(`${text} ${failureText(error)}`, { error: true });
    return;
  }
  if (!copy) addVideoSource(session, { ...source, path });
}
