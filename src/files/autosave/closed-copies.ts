const storageKey = 'quavelle:closed-copies';

/** Notes copies that the closing page wants no more. It has no time left to remove them itself. */
export function leaveForRemoval(keys: readonly string[]): void {
  if (keys.length === 0) return;
  try {
    localStorage.setItem(storageKey, JSON.stringify([...readKeys(), ...keys]));
  } catch {
    // They are offered for recovery, which does no harm.
  }
}

/** The copies that earlier pages have noted. Whoever asks removes them. */
export function takeLeftCopies(): string[] {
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
