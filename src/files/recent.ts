import type { App } from '../core/app';
import { isRecord } from '../core/setting-validators';
import { isNotFound, ombrixSdk, statCloudPath } from './sdk';

/** A recently opened or saved file in the storage. */
export interface RecentFile {
  readonly name: string;
  readonly path: string;
  readonly time: number;
}

const maxRecentFiles = 12;

/** Newest first. */
export function recentFiles({ prefs }: App): RecentFile[] {
  return prefs
    .get('recent')
    .filter(
      (entry): entry is RecentFile =>
        isRecord(entry) && typeof entry.name === 'string' && typeof entry.path === 'string',
    );
}

/** Moves or adds a stored file to the top of File > Open Recent. */
export function addRecentFile(app: App, { name, path }: { name: string; path: string }): void {
  const others = recentFiles(app).filter((entry) => entry.path !== path);
  app.prefs.set('recent', [{ name, path, time: Date.now() }, ...others].slice(0, maxRecentFiles));
}

/** Removes the files from File > Open Recent that no longer exist in the storage. */
export async function removeDeletedRecentFiles(app: App): Promise<void> {
  if (!ombrixSdk()) return;
  const deleted = new Set<string>();
  await Promise.all(
    recentFiles(app).map(async ({ path }) => {
      if (await statCloudPath(path).then(() => false, isNotFound)) deleted.add(path);
    }),
  );
  if (deleted.size === 0) return;
  app.prefs.set(
    'recent',
    recentFiles(app).filter(({ path }) => !deleted.has(path)),
  );
}
