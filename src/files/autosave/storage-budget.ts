/** How much of the free storage copies may take. */
const usableShare = 0.8;

/** Bytes that may be written to this browser's storage now. Infinite where it does not say. */
export async function usableStorage(): Promise<number> {
  try {
    const { quota, usage = 0 } = await navigator.storage.estimate();
    if (quota) return Math.max(0, quota - usage) * usableShare;
  } catch {
    // It does not say.
  }
  return Number.POSITIVE_INFINITY;
}
