import type { App } from './app';
import type { Command, CommandArguments } from './command';

/** What a command does with the document that it is about. */
export type DocumentHandler<Document> = (document: Document, app: App, args?: CommandArguments) => unknown;

export interface DocumentHandlers<Document> {
  enabled?: DocumentHandler<Document>;
  checked?: DocumentHandler<Document>;
  run: DocumentHandler<Document>;
}

type DocumentCommand<Document> = Omit<Command, keyof DocumentHandlers<Document>> & DocumentHandlers<Document>;

/** Has a command work on the document that `find` gives. It is off while there is none. */
export function onDocument<Document>(
  find: (app: App) => Document | null,
  { enabled = () => true, checked, run }: DocumentHandlers<Document>,
): Pick<Command, keyof DocumentHandlers<Document>> {
  const withDocument = (handler: DocumentHandler<Document>) => (app: App, args?: CommandArguments) => {
    const document = find(app);
    return document && handler(document, app, args);
  };
  return {
    enabled: withDocument(enabled),
    run: withDocument(run),
    ...(checked && { checked: withDocument(checked) }),
  };
}

/** Makes commands that work on the document that `find` gives. */
export function commandsOn<Document>(find: (app: App) => Document | null) {
  return ({ enabled, checked, run, ...command }: DocumentCommand<Document>): Command => ({
    ...command,
    ...onDocument(find, { enabled, checked, run }),
  });
}
