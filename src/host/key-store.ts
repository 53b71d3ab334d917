import { resultOf } from '../core/record-store';
import { changeStore, type Database, readStore } from './database';

interface KeyRow {
  key: string;
  value: unknown;
}

/** A key-value store for small values. */
export class KeyStore {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  readonly get = async (key: unknown): Promise<unknown> => {
    const row = await readStore<KeyRow | undefined>(this.#database, 'kv', (store) => store.get(String(key)));
    return row?.value ?? null;
  };

  readonly set = async <Value>(key: unknown, value: Value): Promise<Value> => {
    await changeStore(this.#database, 'kv', async (store) => putValue(store, String(key), value));
    return value;
  };

  readonly del = async (key: unknown): Promise<void> => {
    await changeStore(this.#database, 'kv', async (store) => store.delete(String(key)));
  };

  /** Returns the entries whose key begins with `pattern`, which may end in "*". */
  readonly list = async (pattern: string | { pattern?: string } = '*'): Promise<KeyRow[]> => {
    const text = typeof pattern === 'string' ? pattern : (pattern.pattern ?? '*');
    const prefix = text.replace(/\*$/, '');
    const rows = await readStore<KeyRow[]>(this.#database, 'kv', (store) => store.getAll());
    return rows.filter(({ key }) => key.startsWith(prefix));
  };

  /** Adds to a stored number, atomically. Missing values count as 0. */
  readonly add = (key: unknown, amount = 1): Promise<number> => {
    return changeStore(this.#database, 'kv', async (store) => {
      const row = await resultOf<KeyRow | undefined>(store.get(String(key)));
      return putValue(store, String(key), Number(row?.value ?? 0) + amount);
    });
  };
}

function putValue<Value>(store: IDBObjectStore, key: string, value: Value): Value {
  store.put({ key, value }, key);
  return value;
}
