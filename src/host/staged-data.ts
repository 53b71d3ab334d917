import { getTabId, liveTabs } from '../core/live-tabs';
import { resultOf } from '../core/record-store';
import { changeStore, type Database, readStore } from './database';
import type { StagedData } from './sdk';

/** Staged data has two entries: the data, and a marker until a file claims it. No path begins with these prefixes. */
const dataPrefix = 'staged-';
const unclaimedPrefix = 'waiting-';

let stagedCount = 0;

/** Stores data for a file that is created later, with `claimStaged`. */
export async function stageData(database: Database, data: Blob): Promise<StagedData> {
  const name = `${getTabId()}-${++stagedCount}`;
  await changeStore(database, 'files', async (store) => {
    store.put(data, dataPrefix + name);
    store.put(data.size, unclaimedPrefix + name);
  });
  return {
    name,
    size: data.size,
    read: () => readStore(database, 'files', (store) => store.get(dataPrefix + name)),
    discard: () => changeStore(database, 'files', (store) => removeUnclaimed(store, name)),
  };
}

/**
 * Assigns staged data to a file, in the transaction that writes the file. Returns false if the data no longer exists.
 */
export async function claimStaged(store: IDBObjectStore, name: string): Promise<boolean> {
  const isStaged = (await resultOf(store.getKey(unclaimedPrefix + name))) !== undefined;
  store.delete(unclaimedPrefix + name);
  return isStaged;
}

/** Reads the data of a file that was created from staged data. */
export function readStaged(store: IDBObjectStore, name: string): Promise<Blob | undefined> {
  return resultOf(store.get(dataPrefix + name));
}

/** Deletes the data of a file that is deleted or replaced. */
export function removeStaged(store: IDBObjectStore, name: string): void {
  store.delete(dataPrefix + name);
}

/** Deletes staged data of closed pages that no file has claimed. */
export async function removeAbandoned(database: Database): Promise<void> {
  // Publishes the ID of this tab before it stages anything, so that other tabs keep its data.
  const own = getTabId();
  const unclaimedKeys = await readStore(database, 'files', (store) =>
    store.getAllKeys(IDBKeyRange.bound(unclaimedPrefix, `${unclaimedPrefix}~`)),
  );
  if (unclaimedKeys.length === 0) return;
  const live = await liveTabs(own);
  const names = unclaimedKeys.map((key) => String(key).slice(unclaimedPrefix.length));
  const abandoned = names.filter((name) => !live.has(name.split('-')[0]));
  await changeStore(database, 'files', async (store) => {
    for (const name of abandoned) await removeUnclaimed(store, name);
  });
}

/** Deletes staged data unless a file has claimed it. */
async function removeUnclaimed(store: IDBObjectStore, name: string): Promise<void> {
  if (await claimStaged(store, name)) removeStaged(store, name);
}
