import type { App } from '../core/app';
import { SessionDocument } from '../session/document';
import { type InsertPlace, insertDocs, insertFiles } from '../session/insert';
import { trackCommands } from './commands/tracks';
import { registerSessionOpeners } from './files/registration';
import { followApp } from './followers';
import { sessionKind } from './session-kind';

/** Makes sessions a kind of document, with everything that acts on them. */
export function registerMultitrack(app: App): void {
  app.registerDocumentKind('session', sessionKind);
  app.multitrack = {
    insertDocs: (session, documents, place) => insertDocs(app, session, documents, place),
    insertFiles: (session, items, place) => insertFiles(app, session, items, place),
  };
  app.commands.register([
    ...trackCommands,
    {
      id: 'file.newSession',
      label: 'Multitrack Session...',
      run: () => app.addDocument(new SessionDocument({ name: app.uniqueName('Untitled Session', '.qvsx') })),
    },
  ]);
  registerSessionOpeners();
  followApp(app);
}

/** What other rooms ask of sessions. */
export interface MultitrackService {
  insertDocs(
    session: SessionDocument,
    documents: Parameters<typeof insertDocs>[2],
    place?: InsertPlace,
  ): Promise<string[]>;
  insertFiles(
    session: SessionDocument,
    items: Parameters<typeof insertFiles>[2],
    place?: InsertPlace,
  ): Promise<string[]>;
}

declare module '../core/services' {
  interface AppServices {
    multitrack?: MultitrackService;
  }
}
