const tabPrefix = 'quavelle-session-';

let ownTabId: string | undefined;

/** The id of this tab, under which it stores files for recovery after a crash. */
export function getTabId(): string {
  ownTabId ??= createTabId();
  return ownTabId;
}

/** Creates a unique id of letters and digits for a tab, and publishes it until the page is gone, even if it crashes. */
export function createTabId(): string {
  const tab = Date.now().toString(36) + Math.random().toString(36).slice(2, 8);
  publishName(tabPrefix + tab);
  return tab;
}

/**
 * The ids of all open tabs, whose files no other tab may recover or delete. To find abandoned files, list the files
 * first: otherwise those of a tab that opens in between seem abandoned.
 */
export async function liveTabs(own: string): Promise<ReadonlySet<string>> {
  return new Set([own, ...(await publishedNames(tabPrefix))]);
}

/** Makes a name visible to all tabs until this page is gone, by holding a Web Lock. */
export function publishName(name: string): void {
  navigator.locks?.request(name, () => new Promise(() => {})).catch(() => {});
}

/** The names with this prefix that open tabs have published. Returned without the prefix. */
export async function publishedNames(prefix: string): Promise<string[]> {
  const { held = [] } = (await navigator.locks?.query().catch(() => null)) ?? {};
  return held.flatMap(({ name }) => (name?.startsWith(prefix) ? [name.slice(prefix.length)] : []));
}
