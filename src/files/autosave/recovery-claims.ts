import { publishedNames, publishName } from '../../core/live-tabs';

const copyPrefix = 'quavelle-recovered-';

/** Marks an autosaved copy as recovered here, so that no other tab offers it while this page lives. */
export function claimCopy(key: string): void {
  publishName(copyPrefix + key);
}

export async function claimedCopies(): Promise<ReadonlySet<string>> {
  return new Set(await publishedNames(copyPrefix));
}

/** Runs an offer in one tab at a time. Undefined where another tab is making it. */
export async function offerAlone<Result>(offer: () => Promise<Result>): Promise<Result | undefined> {
  if (!navigator.locks) return offer();
  const result = await navigator.locks.request('quavelle-recovery', { ifAvailable: true }, (lock) =>
    lock ? offer() : undefined,
  );
  return result as Result | undefined;
}
