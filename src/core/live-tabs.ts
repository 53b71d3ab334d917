const tabPrefix = 'quavelle-session-';

let ownTabId: string | undefined;

/** This page's name among all tabs, for everything that it keeps in case of a crash. */
export function getTabId(): string {
  ownTabId ??= createTabId();
  return ownTabId;
}

/**
 * Names a page among all tabs, past and present, and marks it as alive until it is gone, however that ends. The name is
 * of letters and digits.
 */
export function createTabId(): string {
  const tab = Date.now().toString(36) + Math.random().toString(36).slice(2, 8);
  publishName(tabPrefix + tab);
  return tab;
}

/**
 * The tabs whose pages live. Nobody else may take over their files. Who looks for files that nobody needs lists them
 * before: a tab that begins in between would seem to be gone.
 */
export async function liveTabs(own: string): Promise<ReadonlySet<string>> {
  return new Set([own, ...(await publishedNames(tabPrefix))]);
}

/** Has all tabs know a name until this page is gone. */
export function publishName(name: string): void {
  navigator.locks?.request(name, () => new Promise(() => {})).catch(() => {});
}

/** The names with that beginning, which they come without, that tabs hold. */
export async function publishedNames(prefix: string): Promise<string[]> {
  const { held = [] } = (await navigator.locks?.query().catch(() => null)) ?? {};
  return held.flatMap(({ name }) => (name?.startsWith(prefix) ? [name.slice(prefix.length)] : []));
}
