import type { App } from './app';
import type { Command, CommandArguments } from './command';

/** A function of a command that gets the document as well. */
export type DocumentHandler<Document> = (document: Document, app: App, args?: CommandArguments) => unknown;

export interface DocumentHandlers<Document> {
  enabled?: DocumentHandler<Document>;
  checked?: DocumentHandler<Document>;
  run: DocumentHandler<Document>;
}

type DocumentCommand<Document> = Omit<Command, keyof DocumentHandlers<Document>> & DocumentHandlers<Document>;

/**
 * Binds the functions of a command to the document that `find` returns. Without a document, the command is disabled.
 */
export function bindToDocument<Document>(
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

/** Returns a factory of commands on the document that `find` returns. */
export function commandFactoryFor<Document>(find: (app: App) => Document | null) {
  return ({ enabled, checked, run, ...command }: DocumentCommand<Document>): Command => ({
    ...command,
    ...bindToDocument(find, { enabled, checked, run }),
  });
}
