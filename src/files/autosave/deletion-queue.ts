const storageKey = 'quavelle:closed-copies';

/** Queues copies for deletion by the next page, since a closing page has no time to delete them. */
export function queueForDeletion(keys: readonly string[]): void {
  if (keys.length === 0) return;
  try {
    localStorage.setItem(storageKey, JSON.stringify([...readKeys(), ...keys]));
  } catch {
    // Harmless: they are offered for recovery.
  }
}

/** Returns and clears the queue. The caller deletes the copies. */
export function takeDeletionQueue(): string[] {
  const keys = readKeys();
  if (keys.length > 0) localStorage.removeItem(storageKey);
  return keys;
}

function readKeys(): string[] {
  try {
    const keys: unknown = JSON.parse(localStorage.getItem(storageKey) ?? '[]');
    return Array.isArray(keys) ? keys.filter((key) => /^[a-z\d-]+$/i.test(String(key))) : [];
  } catch {
    return [];
  }
}
