/** Bytes that this browser still has room for. Null where it does not say. */
export async function freeStorage(): Promise<number | null> {
  try {
    const { quota, usage = 0 } = await navigator.storage.estimate();
    return quota ? Math.max(0, quota - usage) : null;
  } catch {
    return null;
  }
}
