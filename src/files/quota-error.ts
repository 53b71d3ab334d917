import { backupQuota, rememberFullStorage } from '../core/free-storage';
import { formatFileSize } from '../core/ui/byte-size';
import type { SessionBackup } from '../multitrack/backups/session-backup';

/**
 * The storage quota is exceeded or the disk is full. Replaces browser errors, whose messages are missing or misleading.
 */
export class QuotaError extends Error {
  constructor(readonly bytes: number) {
    super(`The browser has no room for a file of ${formatFileSize(bytes)}.`);
  }
}

/**
 * Names of the errors for a full storage. A full disk is a `DataError` in Chromium, or an `UnknownError` if not even
 * its metadata fits. In WebKit it always is an `UnknownError`.
 */
const quotaErrorNames = ['QuotaExceededError', 'DataError', 'UnknownError'];

/**
 * Converts the error of a failed write of `bytes` to a `QuotaError` if the storage is full. Returns others unchanged.
 */
export function toQuotaError(error: Error, bytes: number): Error {
  if (!quotaErrorNames.includes(error.name)) return error;
  rememberFullStorage(bytes);
  return new QuotaError(bytes);
}

export function isQuotaError(error: unknown): boolean {
  return error instanceof QuotaError || quotaErrorNames.includes((error as Error).name);
}

type App = { readonly sessionBackup?: Pick<SessionBackup, 'freeQuota'> };

/**
 * Runs work that writes to the storage. If the quota is exceeded, deletes session backups that are no longer needed,
 * and retries. Only a failed write reveals a full disk: browsers report more free storage than the disk has.
 */
export async function retryWithFreedQuota<Result>(
  { sessionBackup }: App,
  work: () => Promise<Result>,
): Promise<Result> {
  for (;;) {
    try {
      return await work();
    } catch (error) {
      const bytes = error instanceof QuotaError ? error.bytes : undefined;
      if (!isQuotaError(error) || !(await sessionBackup?.freeQuota(bytes))) throw error;
    }
  }
}

/** Returns `backupQuota`. If that is less than `bytes`, deletes session backups that are no longer needed first. */
export async function freeStorageFor({ sessionBackup }: App, bytes: number): Promise<number> {
  let available = await backupQuota();
  while (available < bytes && (await sessionBackup?.freeQuota(bytes - available)))
    available = await backupQuota();
  return available;
}
