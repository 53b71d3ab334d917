import type { App } from '../core/app';
import type { Command, CommandArguments } from '../core/command';
import { type AudioDocument, activeAudioDocument } from './audio-document';

type Handler = (document: AudioDocument, app: App, args?: CommandArguments) => unknown;

interface AudioCommand extends Omit<Command, 'enabled' | 'run'> {
  enabled?: Handler;
  run: Handler;
}

/** A command on the active audio document, off while there is none. */
export function audioCommand({ enabled, run, ...command }: AudioCommand): Command {
  const withDocument = (handler: Handler) => (app: App, args?: CommandArguments) => {
    const document = activeAudioDocument(app);
    return document && handler(document, app, args);
  };
  return { ...command, enabled: withDocument(enabled ?? (() => true)), run: withDocument(run) };
}

/** For commands that take a while: during a recording into the file, it never stays as they have found it. */
export function holdsStill(document: AudioDocument, { recorder }: App): boolean {
  return recorder?.document !== document;
}

/** For commands that need a selection. */
export function hasSelection({ hasSelection }: AudioDocument): boolean {
  return hasSelection;
}
