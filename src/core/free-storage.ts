/** The remaining quota in bytes. Null: the browser doesn't report it. */
export async function freeStorage(): Promise<number | null> {
  try {
    const { quota, usage = 0 } = await navigator.storage.estimate();
    return quota ? Math.max(0, quota - usage) : null;
  } catch {
    return null;
  }
}

/** The share of the remaining quota that automatic backups may use. */
const backupShare = 0.8;

/** The bytes that automatic backups may still use. Infinity: the browser reports no quota. */
export async function backupQuota(): Promise<number> {
  return ((await freeStorage()) ?? Number.POSITIVE_INFINITY) * backupShare;
}

/** The error for a backup that would exceed `backupQuota`, which is the one that browsers throw for their quota. */
export function quotaExceededError(): Error {
  return new DOMException('The storage is nearly full.', 'QuotaExceededError');
}

/** The time after a failed write in which the quota that the browser reports is not trusted. */
const recentlyFullMs = 600_000;
let fullSince = Number.NEGATIVE_INFINITY;

export function rememberFullStorage(): void {
  fullSince = performance.now();
}

/** Whether a write has recently exceeded the quota. The rest of the storage is then left for files that users save. */
export function wasRecentlyFull(): boolean {
  return performance.now() - fullSince < recentlyFullMs;
}
