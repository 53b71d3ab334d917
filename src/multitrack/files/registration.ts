import { type Command, nullIfCancelled } from '../../core/command';
import { fileOpeners } from '../../files/open';
import { extraOpenExtensions } from '../../files/pick-files';
import { bindToSession, sessionCommand } from '../commands/session-command';
import type { SaveSessionOptions } from './save';

/** Registers the openers of session files and archives. */
export function registerSessionOpeners(): void {
  fileOpeners.set('qvsx', async (...file) => (await import('./load')).openSessionFile(...file));
  fileOpeners.set('zip', async (...file) => (await import('./archive')).openSessionArchive(...file));
  for (const extension of ['.qvsx', '.zip']) extraOpenExtensions.add(extension);
}

const load = () => import('./save');

// Commands get the session that was active when they were run: another one may be once the script is loaded.

/** The file commands for an active session. */
export const sessionFileCommands: Record<string, Partial<Command>> = {
  'file.save': bindToSession({ run: async (session, app) => (await load()).saveSession(app, session) }),
  'file.saveAs': saveAsCommand({ saveAs: true }),
  'file.saveCopy': saveAsCommand({ copy: true }),
  'file.download': {
    label: 'Download Session (ZIP)',
    ...bindToSession({
      run: async (session, app) => nullIfCancelled((await load()).downloadSession(app, session)),
    }),
  },
};

function saveAsCommand(options: SaveSessionOptions): Partial<Command> {
  return bindToSession({ run: async (session, app) => (await load()).saveSessionAs(app, session, options) });
}

/** The export commands of sessions. */
export const sessionExportCommands: Command[] = [
  sessionCommand({
    id: 'file.exportSession',
    label: 'Session...',
    run: async (session, app) => (await load()).saveSessionAs(app, session, { copy: true }),
  }),
  sessionCommand({
    id: 'file.exportInterchange',
    label: 'Interchange XML...',
    enabled: ({ state }) => state.clips.length > 0,
    run: async (session, app) =>
      nullIfCancelled((await import('./interchange')).exportInterchange(app, session)),
  }),
];
