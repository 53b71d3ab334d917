/**
 * Whether the files that the program stores stay in this browser. Texts then name it, and no cloud: people must know
 * where their recordings are.
 */
export function keepsFilesInBrowser(): boolean {
  return globalThis.ombrix?.isInBrowser === true;
}
