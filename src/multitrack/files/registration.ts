import type { Command } from '../../core/command';
import { activeSession } from '../../core/session';
import { fileOpeners } from '../../files/open';
import { extraOpenExtensions } from '../../files/pick-files';
import type { SaveSessionOptions } from './save';

/** Lets session files and archives be opened like any other file. */
export function registerSessionOpeners(): void {
  fileOpeners.set('qvsx', async (...file) => (await import('./load')).openSessionFile(...file));
  fileOpeners.set('zip', async (...file) => (await import('./archive')).openSessionArchive(...file));
  for (const extension of ['.qvsx', '.zip']) extraOpenExtensions.add(extension);
}

/** What saving means while a session is in front. */
export const sessionFileCommands: Record<string, Partial<Command>> = {
  'file.save': saveCommand({}),
  'file.saveAs': saveCommand({ saveAs: true }),
  'file.saveCopy': saveCommand({ copy: true }),
  'file.download': {
    label: 'Download Session (ZIP)',
    enabled: activeSession,
    run: async (app) => (await import('./save')).downloadSession(app, activeSession(app)!),
  },
};

function saveCommand(options: SaveSessionOptions): Partial<Command> {
  return {
    enabled: activeSession,
    run: async (app) => (await import('./save')).saveSession(app, activeSession(app)!, options),
  };
}

/** Ways to hand a session to others. */
export const sessionExportCommands: Command[] = [
  {
    id: 'file.exportSession',
    label: 'Session...',
    enabled: activeSession,
    run: async (app) =>
      (await import('./save')).saveSession(app, activeSession(app)!, { saveAs: true, copy: true }),
  },
  {
    id: 'file.exportInterchange',
    label: 'Interchange XML...',
    enabled: (app) => (activeSession(app)?.state.clips.length ?? 0) > 0,
    run: async (app) => (await import('./interchange')).exportInterchange(app),
  },
];
