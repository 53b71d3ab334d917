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

/** The bytes that automatic backups may use, including `written` ones. Infinity: the browser reports no quota. */
export async function backupQuota(written = 0): Promise<number> {
  return (written + ((await freeStorage()) ?? Number.POSITIVE_INFINITY)) * backupShare;
}

/** The error for a backup that would exceed `backupQuota`, which is the one that browsers throw for their quota. */
export function quotaExceededError(): Error {
  return new DOMException('The storage is nearly full.', 'QuotaExceededError');
}

/** The time after a failed write in which the quota that the browser reports is not trusted. */
const recentlyFullMs = 600_000;
let fullSince = Number.NEGATIVE_INFINITY;
/** The size of the write that has exceeded the quota, in bytes. 0: a later one of that size has succeeded. */
let rejectedBytes = 0;

export function rememberFullStorage(bytes: number): void {
  fullSince = performance.now();
  rejectedBytes = bytes;
}

/**
 * Reports a successful write that began at `startedAt`, in `performance.now()` milliseconds. If a write was rejected
 * before, and this one is as large, storage has been freed since.
 */
export function reportWrite(bytes: number, startedAt: number): void {
  if (startedAt >= fullSince && bytes >= rejectedBytes) rejectedBytes = 0;
}

/** Whether a write has recently exceeded the quota. The disk may still be full: later writes can use what was freed. */
export function wasRecentlyFull(): boolean {
  return performance.now() - fullSince < recentlyFullMs;
}

/**
 * Whether a write has recently exceeded the quota, and none of its size has succeeded since. The rest of the storage is
 * then left for files that users save.
 */
export function isStorageFull(): boolean {
  return rejectedBytes > 0 && wasRecentlyFull();
}
