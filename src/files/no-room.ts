import type { App } from '../core/app';
import { noteFullStorage } from '../core/free-storage';
import { formatFileSize } from '../core/ui/byte-size';

/** For a file that the browser could not keep. Its own errors have no words for it, or the wrong ones. */
export class NoRoomError extends Error {
  constructor(bytes: number) {
    super(`The browser has no room for a file of ${formatFileSize(bytes)}.`);
  }
}

/**
 * What a write into the storage fails with that finds no room. A full disk is a `DataError` in Chromium, or an
 * `UnknownError` where even its notes have no room, as always in WebKit.
 */
const fullNames = ['QuotaExceededError', 'DataError', 'UnknownError'];

/** What to tell of a write of that many bytes that has failed. */
export function explainFailedWrite(error: Error, bytes: number): Error {
  return fullNames.includes(error.name) ? new NoRoomError(bytes) : error;
}

/**
 * Does work that fills the storage. Where that has no room, older backups of sessions make some, and it is done once more:
 * browsers promise room that the disk does not have.
 */
export async function withFreedRoom<Result>(app: App, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof NoRoomError)) throw error;
    noteFullStorage();
    if (!(await app.sessionBackup?.makeRoom())) throw error;
    return work();
  }
}
