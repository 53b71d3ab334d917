import { resultOf } from '../core/record-store';
import { texts } from './texts';

export type StoreName = 'files' | 'kv';

/**
 * The key of the database's creation time, to detect when the browser has deleted and replaced it. It can't be a path.
 */
const creationKey = 'made';

/**
 * The delay before the database is opened again after the browser has closed it, since it may still be clearing the
 * storage.
 */
const clearingMs = 1000;

/** The time after a failed request in which its transaction must have ended. */
const abortTimeoutMs = 10_000;

/**
 * A wrapper for IndexedDB with a store for files and a key-value store. It opens the database again if the browser has
 * closed it, which happens in background pages and when the storage is cleared.
 */
export class Database {
  /** Called when the browser has cleared the storage, as some do while the page is open if the disk is full. */
  onCleared = () => {};
  ready: Promise<IDBDatabase>;
  readonly #name: string;
  #creation: { at: unknown } | undefined;

  constructor(name: string) {
    this.#name = name;
    this.ready = this.#open();
  }

  async begin(store: StoreName, mode: IDBTransactionMode): Promise<IDBTransaction> {
    const current = this.ready;
    // Without strict durability, Chromium reports success before the data is on the disk: a power failure could then
    // destroy both the old and the new version.
    const options = { durability: 'strict' } as const;
    try {
      return (await current).transaction(store, mode, options);
    } catch {
      if (this.ready === current) this.ready = this.#open();
      return (await this.ready).transaction(store, mode, options);
    }
  }

  async #open(): Promise<IDBDatabase> {
    const opening = indexedDB.open(this.#name, 1);
    opening.onupgradeneeded = () => {
      opening.result.createObjectStore('files').put(Date.now(), creationKey);
      opening.result.createObjectStore('kv');
    };
    const opened = await resultOf(opening);
    opened.onclose = () => setTimeout(() => this.begin('files', 'readonly').catch(() => {}), clearingMs);
    const at = await resultOf(opened.transaction('files').objectStore('files').get(creationKey));
    if (this.#creation && this.#creation.at !== at) this.onCleared();
    this.#creation = { at };
    return opened;
  }
}

/** Reads from a store in a transaction of its own. */
export async function readStore<Result>(
  database: Database,
  name: StoreName,
  request: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  return resultOf(request((await database.begin(name, 'readonly')).objectStore(name)));
}

/**
 * Changes a store in one atomic transaction, which is rolled back if `change` fails. `change` must not await anything
 * but requests to the store, since the transaction would end otherwise.
 */
export async function changeStore<Result>(
  database: Database,
  name: StoreName,
  change: (store: IDBObjectStore) => Promise<Result>,
): Promise<Result> {
  const transaction = await database.begin(name, 'readwrite');
  const written = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error ?? new Error(texts.writeAborted));
    // Chromium may send no abort event if it clears the storage meanwhile.
    transaction.onerror = () => setTimeout(reject, abortTimeoutMs, new Error(texts.writeAborted));
  });
  // Prevents an unhandled rejection: if `change` fails, its own error is thrown.
  written.catch(() => {});
  try {
    const result = await change(transaction.objectStore(name));
    await written;
    return result;
  } catch (error) {
    const failure = transaction.error;
    abort(transaction);
    if (!failure) throw error;
    // After exceeding the quota, Firefox only permits deletions in the next transaction, so an empty one is started.
    await database.begin(name, 'readwrite').catch(() => {});
    // Browsers abort transactions when they clear the storage. An AbortError would look like a cancellation by the
    // user.
    throw failure.name === 'AbortError' ? new Error(texts.writeAborted) : failure;
  }
}

function abort(transaction: IDBTransaction): void {
  try {
    transaction.abort();
  } catch {
    // The transaction had already ended.
  }
}
