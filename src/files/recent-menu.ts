import type { App } from '../core/app';
import type { Command } from '../core/command';
import { isSessionFileName } from '../core/session';
import { displayPath, importsFolder } from '../core/storage-place';
import type { MenuItem } from '../core/ui/menu-items';
import { openItems } from './open';
import { type RecentFile, recentFiles, removeDeletedRecentFiles } from './recent';
import { cloudParentPath, ensureSignedIn, ombrixSdk } from './sdk';

/** The items of File > Open Recent. */
export function recentMenuItems(app: App): MenuItem[] {
  const files = recentFiles(app);
  if (files.length === 0) return [{ type: 'cmd', label: 'No Recent Files', enabled: false }];
  /** Adds the folder if several files have the same name. */
  const labelOf = (file: RecentFile) =>
    files.some((other) => other.name === file.name && other.path !== file.path)
      ? `${file.name} (${describeLocation(file)})`
      : file.name;
  return [
    ...files.map(
      (file): MenuItem => ({
        type: 'cmd',
        label: labelOf(file),
        translate: 'no',
        run: () => openRecent(app, file),
      }),
    ),
    { type: 'sep' },
    { type: 'cmd', label: 'Clear Recent Files', run: () => app.prefs.set('recent', []) },
  ];
}

/** Imported files have meaningless folder names, so the time of opening distinguishes them. */
function describeLocation({ path, time }: RecentFile): string {
  return path.startsWith(`${importsFolder}/`)
    ? new Date(time).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })
    : displayPath(cloudParentPath(path));
}

export const recentCommands: Command[] = [
  latestCommand('file.openRecentFile', 'Open Most Recent File', (name) => !isSessionFileName(name)),
  latestCommand('file.openRecentSession', 'Open Most Recent Session', isSessionFileName),
];

function latestCommand(id: string, label: string, matches: (name: string) => boolean): Command {
  const latest = (app: App) => recentFiles(app).find(({ name }) => matches(name));
  return { id, label, enabled: latest, run: (app) => openRecent(app, latest(app)!) };
}

async function openRecent(app: App, { name, path }: RecentFile): Promise<void> {
  if (ombrixSdk() && !(await ensureSignedIn())) return;
  const opened = await openItems(app, [{ name, path }]);
  if (opened.length === 0) await removeDeletedRecentFiles(app);
}
