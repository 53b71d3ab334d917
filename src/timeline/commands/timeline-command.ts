import type { App } from '../../core/app';
import type { Command, CommandArguments } from '../../core/command';
import { TimelineDocument, type TimelineState } from '../../core/documents/timeline-document';

type Handler = (document: TimelineDocument<TimelineState>, app: App, args?: CommandArguments) => unknown;

interface TimelineCommand extends Omit<Command, 'enabled' | 'run'> {
  enabled?: Handler;
  run: Handler;
}

/** A command on the document in front, whatever it holds over time. Off while there is none. */
export function timelineCommand({ enabled, run, ...command }: TimelineCommand): Command {
  const withDocument = (handler: Handler) => (app: App, args?: CommandArguments) => {
    const { active } = app;
    return active instanceof TimelineDocument && handler(active, app, args);
  };
  return { ...command, enabled: withDocument(enabled ?? (() => true)), run: withDocument(run) };
}
