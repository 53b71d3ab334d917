import { type AudioDocument, openAudioDocuments } from '../audio/audio-document';
import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { TimelineDocument } from '../core/documents/timeline-document';
import { openAudioFile } from './open';
import { warnOfPrivateWindow } from './private-window';
import { removeDeletedRecentFiles } from './recent';
import { isNotThere, ombrixSdk, readCloudFile, statCloudPath, storedVersion } from './sdk';

declare module '../core/services' {
  interface AppEvents {
    /**
     * A stored file was written or deleted, here or in another tab. An open file that becomes it may still be `arriving`.
     */
    'file-stored': [path: string, arriving?: Promise<void>];
  }
}

let channel: BroadcastChannel | null = null;

/** Lets documents follow what other tabs do to their stored files. */
export function watchReplacedFiles(app: App): void {
  try {
    channel = new BroadcastChannel('quavelle-stored-files');
  } catch {
    // A browser that lets the page store nothing refuses it, and then no tab has stored files.
    return;
  }
  channel.addEventListener('message', ({ data }) => {
    if (data?.deleted) return followDeletion(app, data.deleted);
    const path = String(data);
    const unchanged = openAudioDocuments(app).find(({ source, dirty }) => source.path === path && !dirty);
    markReplaced(app, path, unchanged);
    app.emit('file-stored', path, unchanged && takeNewerSound(unchanged, path));
  });
}

/**
 * A file without changes becomes what another tab has stored, and the sessions that play it follow: they would store the
 * older sound again.
 */
async function takeNewerSound(document: AudioDocument, path: string): Promise<void> {
  const modified = await storedVersion(path);
  const stored = await readCloudFile(path)
    .then((file) => openAudioFile(file, document.name))
    .catch(() => null);
  const { path: place, modified: known = 0 } = document.source;
  // It may have got another place meanwhile, and another call may have brought an even newer one.
  if (place !== path || (modified && modified <= known)) return;
  // What was edited or is being saved here is never overwritten.
  if (!stored || document.dirty || document.saving) return document.markSaved(null);
  document.record('Save in Another Tab', { ...stored.state, bitDepth: stored.info.bitDepth });
  document.source = { ...document.source, modified };
  document.markSaved();
}

/**
 * Says that a stored file was written, here and to other tabs. Whatever else is open from it here has lost its place and
 * counts as changed. `owner` is the document that the file now holds.
 */
export function reportStoredFile(app: App, path: string, owner: AppDocument | null): void {
  markReplaced(app, path, owner);
  app.emit('file-stored', path);
  channel?.postMessage(path);
  void warnOfPrivateWindow(app);
}

/**
 * Reports to all tabs that a stored file or folder was deleted. Documents that were opened from there become unsaved, and
 * File > Open Recent no longer lists the deleted files.
 */
export function reportDeletedFile(app: App, path: string): void {
  followDeletion(app, path);
  void removeDeletedRecentFiles(app);
  channel?.postMessage({ deleted: path });
}

function followDeletion(app: App, path: string): void {
  void markLostFiles(app);
  app.emit('file-stored', path);
}

/** Counts documents as changed whose stored file has gone: browsers that run out of room clear what pages have stored. */
export async function markLostFiles(app: App): Promise<void> {
  for (const document of storedDocuments(app)) {
    const { path } = document.source;
    if (!path || document.dirty || !ombrixSdk()) continue;
    const isLost = await statCloudPath(path).then(() => false, isNotThere);
    if (isLost && document.source.path === path) document.markSaved(null);
  }
}

function markReplaced(app: App, path: string, owner?: AppDocument | null): void {
  for (const document of storedDocuments(app)) {
    if (document !== owner && document.source.path === path) document.markSaved(null);
  }
}

/** Audio files and sessions. */
function storedDocuments({ documents }: App) {
  return documents.filter((document) => document instanceof TimelineDocument);
}
