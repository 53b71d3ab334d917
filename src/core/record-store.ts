/** What a request to a database answers. */
export function resultOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/**
 * Records of one kind, in a database of their own. It is open for one transaction at a time, since another tab may want
 * to change it.
 */
export class RecordStore {
  readonly #database: string;
  readonly #name: string;
  readonly #key: string;

  /** `key` is the field by which records are told apart. */
  constructor(database: string, name: string, key: string) {
    this.#database = database;
    this.#name = name;
    this.#key = key;
  }

  /** What `work` changes is written once this resolves. It may await nothing but requests to the store. */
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
