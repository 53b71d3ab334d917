import { type AudioDocument, openAudioDocuments } from '../audio/audio-document';
import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { TimelineDocument } from '../core/documents/timeline-document';
import { openAudioFile } from './open';
import { removeDeletedRecentFiles } from './recent';
import { isNotFound, ombrixSdk, readCloudFile, statCloudPath, storedVersion } from './sdk';
import { warnOfStorageLifetime } from './storage-lifetime';

declare module '../core/services' {
  interface AppEvents {
    /**
     * A stored file was written or deleted, in this tab or another. `reloading` resolves when an open document has
     * loaded the new version.
     */
    'stored-file-change': [path: string, reloading?: Promise<void>];
  }
}

let channel: BroadcastChannel | null = null;

/** Updates documents when other tabs write or delete their stored files. */
export function watchReplacedFiles(app: App): void {
  try {
    channel = new BroadcastChannel('quavelle-stored-files');
  } catch {
    // Browsers throw here if they deny storage to the page. Then no tab has stored files.
    return;
  }
  channel.addEventListener('message', ({ data }) => {
    if (data?.deleted) return handleDeletion(app, data.deleted);
    const path = String(data);
    const unchanged = openAudioDocuments(app).find(({ source, dirty }) => source.path === path && !dirty);
    markReplaced(app, path, unchanged);
    app.emit('stored-file-change', path, unchanged && reloadStoredFile(unchanged, path));
  });
}

/**
 * Loads the version that another tab has saved into a document without unsaved changes. Otherwise, sessions that use it
 * would store the old audio again.
 */
async function reloadStoredFile(document: AudioDocument, path: string): Promise<void> {
  const modified = await storedVersion(path);
  const stored = await readCloudFile(path)
    .then((file) => openAudioFile(file, document.name))
    .catch(() => null);
  const { path: currentPath, modified: currentVersion = 0 } = document.source;
  // The document may have been saved elsewhere meanwhile, or a concurrent call may have loaded an even newer version.
  if (currentPath !== path || (modified && modified <= currentVersion)) return;
  // Never overwrites unsaved changes.
  if (!stored || document.dirty || document.saving) return document.markSaved(null);
  document.record('Save in Another Tab', { ...stored.state, bitDepth: stored.info.bitDepth });
  document.source = { ...document.source, modified };
  document.markSaved();
}

/**
 * Reports to all tabs that a stored file was written. `owner` is the document that it contains. Other documents with
 * the same path become unsaved.
 */
export function reportStoredFile(app: App, path: string, owner: AppDocument | null): void {
  markReplaced(app, path, owner);
  app.emit('stored-file-change', path);
  channel?.postMessage(path);
  void warnOfStorageLifetime(app);
}

/**
 * Reports to all tabs that a stored file or folder was deleted. Documents that were opened from there become unsaved,
 * and File > Open Recent no longer lists the deleted files.
 */
export function reportDeletedFile(app: App, path: string): void {
  handleDeletion(app, path);
  void removeDeletedRecentFiles(app);
  channel?.postMessage({ deleted: path });
}

function handleDeletion(app: App, path: string): void {
  void markMissingFiles(app);
  app.emit('stored-file-change', path);
}

/**
 * Marks documents as unsaved whose stored file no longer exists. Browsers evict stored files when the disk is nearly
 * full.
 */
export async function markMissingFiles(app: App): Promise<void> {
  for (const document of storedDocuments(app)) {
    const { path } = document.source;
    // Also checks documents with unsaved changes, since Undo would make them clean again.
    if (!path || !document.savedState || document.isFileMissing || !ombrixSdk()) continue;
    const isMissing = await statCloudPath(path).then(() => false, isNotFound);
    if (isMissing && document.source.path === path) document.markFileMissing();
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
