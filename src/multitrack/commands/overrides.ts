import type { Command } from '../../core/command';
import { sessionClipboardCommands } from './clipboard';
import { editClipOriginal } from './edit-original';
import { sessionSelection } from './selection';
import { bindToSession } from './session-command';
import { sessionZoom } from './view';

/** What commands that every kind of document has do while a session is in front. */
export const sessionOverrides: Record<string, Partial<Command>> = {
  ...sessionClipboardCommands,
  ...sessionSelection,
  ...sessionZoom,
  'edit.editOriginal': editClipOriginal,
  'transport.record': bindToSession({ run: (session, app) => app.multitrack!.toggleRecording(session) }),
};
