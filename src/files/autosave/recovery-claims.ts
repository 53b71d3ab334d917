import { publishedNames, publishName } from '../../core/live-tabs';

const copyPrefix = 'quavelle-recovered-';

/** Marks an autosaved copy as recovered by this page. Other tabs don't offer it while the page is open. */
export function claimCopy(key: string): void {
  publishName(copyPrefix + key);
}

export async function claimedCopies(): Promise<ReadonlySet<string>> {
  return new Set(await publishedNames(copyPrefix));
}

/** Runs a recovery dialog in one tab at a time. Undefined: another tab is showing one. */
export async function withRecoveryLock<Result>(offer: () => Promise<Result>): Promise<Result | undefined> {
  if (!navigator.locks) return offer();
  const result = await navigator.locks.request('quavelle-recovery', { ifAvailable: true }, (lock) =>
    lock ? offer() : undefined,
  );
  return result as Result | undefined;
}
