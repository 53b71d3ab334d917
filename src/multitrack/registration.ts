import type { App } from '../core/app';
import { trackCommands } from './commands/tracks';
import { sessionKind } from './session-kind';

/** Makes sessions a kind of document, with everything that acts on them. */
export function registerMultitrack(app: App): void {
  app.registerDocumentKind('session', sessionKind);
  app.commands.register(trackCommands);
}
