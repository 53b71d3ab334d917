import { resultOf } from '../core/record-store';
import { texts } from './texts';

export type StoreName = 'files' | 'kv';

/** When the database was made. No path is like this key. */
const madeKey = 'made';

/** How long a browser may still be clearing what is stored after it has closed the database for that. */
const clearingMs = 1000;

/**
 * The device's own database, with a store of files and one of small values. Both are keyed by text. Browsers close it
 * while a page is in the background or when they clear what is stored; it opens anew for whoever needs it next.
 */
export class Database {
  /** Called when the browser has cleared all that was stored, as some do for room while the page is open. */
  onCleared = () => {};
  ready: Promise<IDBDatabase>;
  readonly #name: string;
  #made: { at: unknown } | undefined;

  constructor(name: string) {
    this.#name = name;
    this.ready = this.#open();
  }

  async begin(store: StoreName, mode: IDBTransactionMode): Promise<IDBTransaction> {
    const known = this.ready;
    // Otherwise Chromium says that a file is there before the disk has it: should the power fail, old and new are lost.
    const options = { durability: 'strict' } as const;
    try {
      return (await known).transaction(store, mode, options);
    } catch {
      if (this.ready === known) this.ready = this.#open();
      return (await this.ready).transaction(store, mode, options);
    }
  }

  async #open(): Promise<IDBDatabase> {
    const opening = indexedDB.open(this.#name, 1);
    opening.onupgradeneeded = () => {
      opening.result.createObjectStore('files').put(Date.now(), madeKey);
      opening.result.createObjectStore('kv');
    };
    const opened = await resultOf(opening);
    opened.onclose = () => setTimeout(() => this.begin('files', 'readonly').catch(() => {}), clearingMs);
    const at = await resultOf(opened.transaction('files').objectStore('files').get(madeKey));
    if (this.#made && this.#made.at !== at) this.onCleared();
    this.#made = { at };
    return opened;
  }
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
