import type { DocumentSource } from './documents/document';

/** The folder for files that were opened through the picker, each in a subfolder of its own. */
export const importsFolder = '/Imports';

/** Files in this folder are also written to the folder that the user has chosen in the Android app. */
export const hostFolder = '/AndroidExport';

/**
 * Whether files are stored in this browser and not in a cloud. All texts must name the right one, so that users know
 * where their recordings are.
 */
export function keepsFilesInBrowser(): boolean {
  return globalThis.ombrix?.isInBrowser === true;
}

/** Formats a path for users. Without a cloud, the home folder is "~". */
export function displayPath(path: string): string {
  if (!keepsFilesInBrowser()) return path;
  return isInHostFolder(path)
    ? path.replace(hostFolder, 'Android folder')
    : path.replace(/^\/local-device(?=\/|$)/, '~');
}

/** Whether the files of a folder are also outside of this browser, on the device itself. */
export function isInHostFolder(path: string): boolean {
  return `${path}/`.startsWith(`${hostFolder}/`);
}

/** Describes the location of a document for users. The internal folder of an imported file is not shown. */
export function displayLocation({ type, path }: DocumentSource): string {
  if (path?.startsWith(`${importsFolder}/`)) return 'This browser';
  return path ? displayPath(path) : type === 'local' ? 'This device' : 'Not saved';
}
