import type { DocumentSource } from './documents/document';

/** Where the device's storage keeps what was opened through the picker, each file in a folder of its own. */
export const importsFolder = '/Imports';

/** What is written below here goes to the folder that the user chose in the Android app, too. */
export const hostFolder = '/AndroidExport';

/**
 * Whether the files that the program stores stay in this browser. Texts then name it, and no cloud: people must know
 * where their recordings are.
 */
export function keepsFilesInBrowser(): boolean {
  return globalThis.ombrix?.isInBrowser === true;
}

/** A folder or file as people read it. That of this browser's only user needs no name. */
export function displayPath(path: string): string {
  if (!keepsFilesInBrowser()) return path;
  return isInHostFolder(path)
    ? path.replace(hostFolder, 'Android folder')
    : path.replace(/^\/local-device(?=\/|$)/, '~');
}

/** Whether a folder lies on the device itself, and not only in this browser. */
export function isInHostFolder(path: string): boolean {
  return `${path}/`.startsWith(`${hostFolder}/`);
}

/** Where a document is stored. The folder of an opened file tells people nothing. */
export function displayLocation({ type, path }: DocumentSource): string {
  if (path?.startsWith(`${importsFolder}/`)) return 'This browser';
  return path ? displayPath(path) : type === 'local' ? 'This device' : 'Not saved';
}
