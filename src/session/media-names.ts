import { avoidDeviceName, normalizeForSearch, truncateName } from '../core/file-names';
import { sanitizeFileName } from '../files/export/export-names';

export const sessionExtension = 'qvsx';

/** A session's name without its extension. Other dots are part of the name: "Ep.1" stays "Ep.1". */
export function sessionBaseName(name: string): string {
  return name.replace(/\.qvsx$/i, '') || 'Untitled Session';
}

/** What a session of that name is called among files: "Show 24/12" would lie in a folder otherwise. */
export function sessionFileName(name: string): string {
  const [extension] = /\.qvsx$/i.exec(name) ?? [`.${sessionExtension}`];
  return (sanitizeFileName(sessionBaseName(name)) || 'Untitled Session') + extension;
}

/** The folder beside a session file that holds its media. */
export function sessionMediaFolder(name: string): string {
  return `${sanitizeMediaName(sessionBaseName(name))}_Media`;
}

/** A name that every file system takes, without its extension. */
export function sanitizeMediaName(name = 'Audio'): string {
  const safe = name
    .normalize()
    .replace(/\.[a-z0-9]{1,5}$/i, '')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it takes out
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, '_')
    .trim();
  return avoidDeviceName(truncateName(safe, 80)) || 'Audio';
}

/**
 * The name with the first number that is free, and takes it as `normalizeForSearch` returns it: neither letter case nor the way an accent
 * is written tells two files apart.
 */
export function takeMediaName(base: string, extension: string, taken: Set<string>): string {
  let name = `${base}.${extension}`;
  for (let number = 2; taken.has(normalizeForSearch(name)); number++) name = `${base} ${number}.${extension}`;
  taken.add(normalizeForSearch(name));
  return name;
}
