import { getTabId, liveTabs } from '../core/live-tabs';
import { resultOf } from '../core/record-store';
import { changeStore, type Database, readStore } from './database';
import type { StagedData } from './sdk';

/** Beside the data lies a note for as long as no file has them. No path begins like either key. */
const dataPrefix = 'staged-';
const notePrefix = 'waiting-';

let count = 0;

/** Stores data under a key of their own, until `claimStaged` gives them to a file. */
export async function stageData(database: Database, data: Blob): Promise<StagedData> {
  const name = `${getTabId()}-${++count}`;
  await changeStore(database, 'files', async (store) => {
    store.put(data, dataPrefix + name);
    store.put(data.size, notePrefix + name);
  });
  return {
    name,
    size: data.size,
    read: () => readStore(database, 'files', (store) => store.get(dataPrefix + name)),
    discard: () => changeStore(database, 'files', (store) => removeWaiting(store, name)),
  };
}

/** Gives staged data to a file, in the transaction that writes it. False when they are no longer there. */
export async function claimStaged(store: IDBObjectStore, name: string): Promise<boolean> {
  const isThere = (await resultOf(store.getKey(notePrefix + name))) !== undefined;
  store.delete(notePrefix + name);
  return isThere;
}

/** What a file has that was given staged data. */
export function readStaged(store: IDBObjectStore, name: string): Promise<Blob | undefined> {
  return resultOf(store.get(dataPrefix + name));
}

/** For a file that goes, or gets other data. */
export function removeStaged(store: IDBObjectStore, name: string): void {
  store.delete(dataPrefix + name);
}

/** Removes what pages have staged that ended before a file had it. */
export async function removeAbandoned(database: Database): Promise<void> {
  // Others know of this page long before it stages anything.
  const own = getTabId();
  const notes = await readStore(database, 'files', (store) =>
    store.getAllKeys(IDBKeyRange.bound(notePrefix, `${notePrefix}~`)),
  );
  if (notes.length === 0) return;
  const live = await liveTabs(own);
  const names = notes.map((note) => String(note).slice(notePrefix.length));
  const abandoned = names.filter((name) => !live.has(name.split('-')[0]));
  await changeStore(database, 'files', async (store) => {
    for (const name of abandoned) await removeWaiting(store, name);
  });
}

/** What a file has got meanwhile stays. */
async function removeWaiting(store: IDBObjectStore, name: string): Promise<void> {
  if (await claimStaged(store, name)) removeStaged(store, name);
}
