import { resultOf } from '../core/record-store';
import { texts } from './texts';

export type StoreName = 'files' | 'kv';

/**
 * The device's own database, with a store of files and one of small values. Both are keyed by text. Browsers close it
 * while a page is in the background or when they clear what is stored; it opens anew for whoever needs it next.
 */
export class Database {
  readonly #name: string;
  ready: Promise<IDBDatabase>;

  constructor(name: string) {
    this.#name = name;
    this.ready = openDatabase(name);
  }

  async begin(store: StoreName, mode: IDBTransactionMode): Promise<IDBTransaction> {
    const known = this.ready;
    try {
      return (await known).transaction(store, mode);
    } catch {
      if (this.ready === known) this.ready = openDatabase(this.#name);
      return (await this.ready).transaction(store, mode);
    }
  }
}

function openDatabase(name: string): Promise<IDBDatabase> {
  const opening = indexedDB.open(name, 1);
  opening.onupgradeneeded = () => {
    opening.result.createObjectStore('files');
    opening.result.createObjectStore('kv');
  };
  return resultOf(opening);
}

/** Looks something up in a store. */
export async function readStore<Result>(
  database: Database,
  name: StoreName,
  ask: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  return resultOf(ask((await database.begin(name, 'readonly')).objectStore(name)));
}

/**
 * Changes a store in one transaction, which stands or falls as a whole. `change` may await nothing but
 * requests to that store; when it fails, nothing is changed.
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
  });
  // Whoever waits for the change hears of its own failure first.
  written.catch(() => {});
  try {
    const result = await change(transaction.objectStore(name));
    await written;
    return result;
  } catch (error) {
    const failure = transaction.error;
    abort(transaction);
    if (!failure) throw error;
    // After a write without room, Firefox lets the next transaction do nothing but remove.
    await database.begin(name, 'readwrite').catch(() => {});
    // That is how browsers end it which clear the storage. Nobody has cancelled anything.
    throw failure.name === 'AbortError' ? new Error(texts.writeAborted) : failure;
  }
}

function abort(transaction: IDBTransaction): void {
  try {
    transaction.abort();
  } catch {
    // It had already ended by itself.
  }
}
