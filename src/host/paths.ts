import type { CloudItem } from './sdk';
import { texts } from './texts';

/** Normalizes a path or the path of an item: "/" for the root, "/folder/name" below it. Throws if it contains "..". */
export function normalizePath(given: string | Partial<CloudItem> | null | undefined): string {
  const text = typeof given === 'object' ? given?.path : given;
  const parts = (text ?? '').replaceAll('\\', '/').split('/').filter(Boolean);
  if (parts.some((part) => part === '..' || part.includes('\0'))) throw new Error(texts.invalidPath);
  return `/${parts.filter((part) => part !== '.').join('/')}`;
}

export function parentPath(path: string): string {
  return path.slice(0, path.lastIndexOf('/')) || '/';
}

export function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}

export function pathInside(folder: string, name: string): string {
  return folder === '/' ? `/${name}` : `${folder}/${name}`;
}

/** Returns all ancestors of a path and the path itself: "/a", "/a/b" and so on. */
export function pathWithAncestors(path: string): string[] {
  const parts = path.split('/').filter(Boolean);
  return parts.map((_, index) => `/${parts.slice(0, index + 1).join('/')}`);
}

/** Appends a number to the name, such as "take (1).wav". A leading dot doesn't begin an extension: ".hidden (1)". */
export function numberedPath(path: string, number: number): string {
  const dot = path.lastIndexOf('.');
  const end = dot > path.lastIndexOf('/') + 1 ? dot : path.length;
  return `${path.slice(0, end)} (${number})${path.slice(end)}`;
}
