/** Bytes that this browser still has room for. Null where it does not say. */
export async function freeStorage(): Promise<number | null> {
  try {
    const { quota, usage = 0 } = await navigator.storage.estimate();
    return quota ? Math.max(0, quota - usage) : null;
  } catch {
    return null;
  }
}

/** How much of it copies may take that people did not ask for. */
const backupShare = 0.8;

/** Bytes that copies may be written to this browser's storage now. Infinite where it does not say. */
export async function backupQuota(): Promise<number> {
  return ((await freeStorage()) ?? Number.POSITIVE_INFINITY) * backupShare;
}

/** Rejects a copy that would exceed `backupQuota`, like the browser rejects what exceeds its quota. */
export function quotaExceededError(): Error {
  return new DOMException('The storage is nearly full.', 'QuotaExceededError');
}

/** How long a write without room tells more than what the browser says. */
const recentlyFullMs = 600_000;
let fullSince = Number.NEGATIVE_INFINITY;

export function noteFullStorage(): void {
  fullSince = performance.now();
}

/** Whether a file has lately found no room. What is left then is for those that people save. */
export function wasRecentlyFull(): boolean {
  return performance.now() - fullSince < recentlyFullMs;
}
