import { backupQuota, noteFullStorage } from '../core/free-storage';
import { formatFileSize } from '../core/ui/byte-size';
import type { SessionBackup } from '../multitrack/backups/session-backup';

/** For a file that the browser could not keep. Its own errors have no words for it, or the wrong ones. */
export class NoRoomError extends Error {
  constructor(readonly bytes: number) {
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
  if (!fullNames.includes(error.name)) return error;
  noteFullStorage();
  return new NoRoomError(bytes);
}

export function isFullStorage(error: unknown): boolean {
  return error instanceof NoRoomError || fullNames.includes((error as Error).name);
}

type App = { readonly sessionBackup?: Pick<SessionBackup, 'makeRoom'> };

/**
 * Runs work that writes to the storage. If there is no room, session backups that nobody needs are deleted, and it runs again.
 * Browsers report free storage that the disk does not have, so only a failed write tells.
 */
export async function withFreedRoom<Result>(
  { sessionBackup }: App,
  work: () => Promise<Result>,
): Promise<Result> {
  for (;;) {
    try {
      return await work();
    } catch (error) {
      const bytes = error instanceof NoRoomError ? error.bytes : undefined;
      if (!isFullStorage(error) || !(await sessionBackup?.makeRoom(bytes))) throw error;
    }
  }
}

/** Returns `backupQuota`. If that is less than `bytes`, session backups that nobody needs are deleted first. */
export async function freeStorageFor({ sessionBackup }: App, bytes: number): Promise<number> {
  let usable = await backupQuota();
  while (usable < bytes && (await sessionBackup?.makeRoom(bytes - usable))) usable = await backupQuota();
  return usable;
}
