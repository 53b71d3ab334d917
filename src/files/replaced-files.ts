import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { TimelineDocument } from '../core/documents/timeline-document';
import { warnOfPrivateWindow } from './private-window';
import { isNotThere, ombrixSdk, statCloudPath } from './sdk';

declare module '../core/services' {
  interface AppEvents {
    /** A file was written into the storage, here or in another tab. */
    'file-stored': [path: string];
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
    markReplaced(app, String(data));
    app.emit('file-stored', String(data));
  });
}

/**
 * Says that a stored file was written. Whatever else is open from it, here and in other tabs, has lost its place and
 * counts as changed. `owner` is the document that the file now holds.
 */
export function reportStoredFile(app: App, path: string, owner: AppDocument | null): void {
  markReplaced(app, path, owner);
  app.emit('file-stored', path);
  channel?.postMessage(path);
  void warnOfPrivateWindow(app);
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

function markReplaced(app: App, path: string, owner: AppDocument | null = null): void {
  for (const document of storedDocuments(app)) {
    if (document !== owner && document.source.path === path) document.markSaved(null);
  }
}

/** Audio files and sessions. */
function storedDocuments({ documents }: App) {
  return documents.filter((document) => document instanceof TimelineDocument);
}
