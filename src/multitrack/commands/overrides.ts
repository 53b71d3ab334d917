import type { Command } from '../../core/command';
import { sessionClipboardCommands } from './clipboard';
import { editClipOriginal } from './edit-original';
import { sessionSelection } from './selection';
import { bindToSession } from './session-command';
import { sessionZoom } from './view';

/** The session versions of commands that exist for all kinds of documents. */
export const sessionOverrides: Record<string, Partial<Command>> = {
  ...sessionClipboardCommands,
  ...sessionSelection,
  ...sessionZoom,
  'edit.editOriginal': editClipOriginal,
  'transport.record': bindToSession({ run: (session, app) => app.multitrack!.toggleRecording(session) }),
};
