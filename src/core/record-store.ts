/** Converts an IndexedDB request to a promise. */
export function resultOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/**
 * An IndexedDB database with a single object store. It is open only during a transaction, since it would otherwise
 * block other tabs that upgrade or delete it.
 */
export class RecordStore {
  readonly #database: string;
  readonly #name: string;
  readonly #key: string;

  /** `key` is the field that identifies a record. */
  constructor(database: string, name: string, key: string) {
    this.#database = database;
    this.#name = name;
    this.#key = key;
  }

  /**
   * Runs `work` in a transaction, and resolves once its changes are written. `work` may await nothing but requests to
   * the store, or the transaction ends early.
   */
  async transaction<Result>(
    mode: IDBTransactionMode,
    work: (store: IDBObjectStore) => Promise<Result>,
  ): Promise<Result> {
    const opening = indexedDB.open(this.#database, 1);
    opening.onupgradeneeded = () => opening.result.createObjectStore(this.#name, { keyPath: this.#key });
    const database = await resultOf(opening);
    try {
      const transaction = database.transaction(this.#name, mode);
      const written = new Promise<void>((resolve, reject) => {
        transaction.oncomplete = () => resolve();
        transaction.onabort = () => reject(transaction.error);
      });
      const [result] = await Promise.all([work(transaction.objectStore(this.#name)), written]);
      return result;
    } finally {
      database.close();
    }
  }
}
