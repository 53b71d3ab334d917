const lockPrefix = 'quavelle-session-';

/**
 * Names this page among all tabs, past and present, and marks it as alive until it is gone, however that ends. The
 * name is of letters and digits.
 */
export function claimTab(): string {
  const tab = Date.now().toString(36) + Math.random().toString(36).slice(2, 8);
  navigator.locks?.request(lockPrefix + tab, () => new Promise(() => {})).catch(() => {});
  return tab;
}

/** The tabs whose pages live. Nobody else may take over their files. */
export async function liveTabs(own: string): Promise<ReadonlySet<string>> {
  const { held = [] } = (await navigator.locks?.query().catch(() => null)) ?? {};
  const names = held.flatMap(({ name }) =>
    name?.startsWith(lockPrefix) ? [name.slice(lockPrefix.length)] : [],
  );
  return new Set([own, ...names]);
}
