const lockPrefix = 'quavelle-session-';
const copyPrefix = 'quavelle-recovered-';

let ownTab: string | undefined;

/** This page's name among all tabs, for everything that it keeps in case of a crash. */
export function getTab(): string {
  ownTab ??= claimTab();
  return ownTab;
}

/**
 * Names a page among all tabs, past and present, and marks it as alive until it is gone, however that ends. The name is
 * of letters and digits.
 */
export function claimTab(): string {
  const tab = Date.now().toString(36) + Math.random().toString(36).slice(2, 8);
  navigator.locks?.request(lockPrefix + tab, () => new Promise(() => {})).catch(() => {});
  return tab;
}

/** The tabs whose pages live. Nobody else may take over their files. */
export async function liveTabs(own: string): Promise<ReadonlySet<string>> {
  return new Set([own, ...(await heldNames(lockPrefix))]);
}

/** Marks an autosaved copy as recovered here, so that no other tab offers it while this page lives. */
export function claimCopy(key: string): void {
  navigator.locks?.request(copyPrefix + key, () => new Promise(() => {})).catch(() => {});
}

export async function claimedCopies(): Promise<ReadonlySet<string>> {
  return new Set(await heldNames(copyPrefix));
}

/** Runs an offer in one tab at a time. Undefined where another tab is making it. */
export async function offerAlone<Result>(offer: () => Promise<Result>): Promise<Result | undefined> {
  if (!navigator.locks) return offer();
  const result = await navigator.locks.request('quavelle-recovery', { ifAvailable: true }, (lock) =>
    lock ? offer() : undefined,
  );
  return result as Result | undefined;
}

async function heldNames(prefix: string): Promise<string[]> {
  const { held = [] } = (await navigator.locks?.query().catch(() => null)) ?? {};
  return held.flatMap(({ name }) => (name?.startsWith(prefix) ? [name.slice(prefix.length)] : []));
}
