import type { App } from '../core/app';
import { isRecord } from '../core/setting-validators';

/** A stored file that was opened or saved lately. */
export interface RecentFile {
  readonly name: string;
  readonly path: string;
  readonly time: number;
}

const longestList = 12;

/** Newest first. */
export function recentFiles({ prefs }: App): RecentFile[] {
  return prefs
    .get('recent')
    .filter(
      (entry): entry is RecentFile =>
        isRecord(entry) && typeof entry.name === 'string' && typeof entry.path === 'string',
    );
}

/** Puts a stored file first in File > Open Recent. */
export function addRecentFile(app: App, { name, path }: { name: string; path: string }): void {
  const others = recentFiles(app).filter((entry) => entry.path !== path);
  app.prefs.set('recent', [{ name, path, time: Date.now() }, ...others].slice(0, longestList));
}
