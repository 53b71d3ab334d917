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
const usableShare = 0.8;

/** Bytes that copies may be written to this browser's storage now. Infinite where it does not say. */
export async function usableStorage(): Promise<number> {
  return ((await freeStorage()) ?? Number.POSITIVE_INFINITY) * usableShare;
}
