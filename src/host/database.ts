import { texts } from './texts';

export type StoreName = 'files' | 'kv';

/** The device's own database, with a store of files and one of small values. Both are keyed by text. */
export function openDatabase(name: string): Promise<IDBDatabase> {
  const opening = indexedDB.open(name, 1);
  opening.onupgradeneeded = () => {
    opening.result.createObjectStore('files');
    opening.result.createObjectStore('kv');
  };
  return resultOf(opening);
}

export function resultOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** Looks something up in a store. */
export async function readStore<Result>(
  database: Promise<IDBDatabase>,
  name: StoreName,
  ask: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  return resultOf(ask((await database).transaction(name).objectStore(name)));
}

/**
 * Changes a store in one transaction, which stands or falls as a whole. `change` may await nothing but
 * requests to that store; when it fails, nothing is changed.
 */
export async function changeStore<Result>(
  database: Promise<IDBDatabase>,
  name: StoreName,
  change: (store: IDBObjectStore) => Promise<Result>,
): Promise<Result> {
  const transaction = (await database).transaction(name, 'readwrite');
  const written = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error ?? new Error(texts.writeAborted));
  });
  // Whoever waits for the change hears of its own failure first.
  written.catch(() => {});
  try {
    const result = await change(transaction.objectStore(name));
    await written;
    return result;
  } catch (error) {
    abort(transaction);
    throw error;
  }
}

function abort(transaction: IDBTransaction): void {
  try {
    transaction.abort();
  } catch {
    // It had already ended by itself.
  }
}
