import { freeStorage } from '../../core/free-storage';

/** How much of the free storage copies may take. */
const usableShare = 0.8;

/** Bytes that may be written to this browser's storage now. Infinite where it does not say. */
export async function usableStorage(): Promise<number> {
  const free = (await freeStorage()) ?? Number.POSITIVE_INFINITY;
  return free * usableShare;
}
