import type { DocumentSource } from './documents/document';

/** Where the device's storage keeps what was opened through the picker, each file in a folder of its own. */
export const importsFolder = '/Imports';

/**
 * Whether the files that the program stores stay in this browser. Texts then name it, and no cloud: people must know
 * where their recordings are.
 */
export function keepsFilesInBrowser(): boolean {
  return globalThis.ombrix?.isInBrowser === true;
}

/** A folder or file as people read it. That of this browser's only user needs no name. */
export function folderText(path: string): string {
  return keepsFilesInBrowser() ? path.replace(/^\/local-device(?=\/|$)/, '~') : path;
}

/** Where a document is stored. The folder of an opened file tells people nothing. */
export function locationText({ type, path }: DocumentSource): string {
  if (path?.startsWith(`${importsFolder}/`)) return 'This browser';
  return path ? folderText(path) : type === 'local' ? 'This device' : 'Not saved';
}
