import { avoidDeviceName, normalizeForSearch, truncateName } from '../core/file-names';
import { sanitizeFileName } from '../files/export/export-names';

export const sessionExtension = 'qvsx';

/** A session's name without its extension. Other dots are part of the name: "Ep.1" stays "Ep.1". */
export function sessionBaseName(name: string): string {
  return name.replace(/\.qvsx$/i, '') || 'Untitled Session';
}

/** The file name of a session, without characters that file names can't have: "Show 24/12" would be a folder. */
export function sessionFileName(name: string): string {
  const [extension] = /\.qvsx$/i.exec(name) ?? [`.${sessionExtension}`];
  return (sanitizeFileName(sessionBaseName(name)) || 'Untitled Session') + extension;
}

/** The folder beside a session file that holds its media. */
export function sessionMediaFolder(name: string): string {
  return `${sanitizeMediaName(sessionBaseName(name))}_Media`;
}

/** A name that is valid on all file systems, without its extension. */
export function sanitizeMediaName(name = 'Audio'): string {
  const safe = name
    .normalize()
    .replace(/\.[a-z0-9]{1,5}$/i, '')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are removed
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, '_')
    .trim();
  return avoidDeviceName(truncateName(safe, 80)) || 'Audio';
}

/**
 * Returns the name with the first number that is free, and adds it to `taken`, normalized by `normalizeForSearch`:
 * names that differ only in case or Unicode normalization can collide.
 */
export function reserveMediaName(base: string, extension: string, taken: Set<string>): string {
  let name = `${base}.${extension}`;
  for (let number = 2; taken.has(normalizeForSearch(name)); number++) name = `${base} ${number}.${extension}`;
  taken.add(normalizeForSearch(name));
  return name;
}
