let asked = false;

/** Asks the browser, once a page, never to clear what is stored here to make room. Some browsers ask the user in turn. */
export function keepStorage(): void {
  if (asked) return;
  asked = true;
  navigator.storage?.persist?.().catch(() => {});
}
