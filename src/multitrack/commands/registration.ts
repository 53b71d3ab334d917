import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { submenus } from '../../core/submenus';
import { bounceCommands } from './bounce';
import { clipMediaCommands } from './clip-media';
import { sessionClipboardCommands } from './clipboard';
import { clipCommands } from './clips';
import { editClipOriginal } from './edit-original';
import { fadeCommands } from './fades';
import { insertCommands, insertSessionMenuItems } from './insert';
import { metronomeCommands } from './metronome';
import { remixCommands } from './remix';
import { rippleCommands } from './ripple';
import { sessionSelection, sessionSelectionCommands } from './selection';
import { newSessionCommands } from './session';
import { onSession } from './session-command';
import { stretchCommands } from './stretch';
import { trackSwitches } from './track-switches';
import { trackCommands } from './tracks';
import { sessionViewCommands, sessionZoom } from './view';
import { visibilityCommands } from './visibility';

export function registerSessionCommands(app: App): void {
  submenus.insertSessionMenuItems = insertSessionMenuItems;
  app.commands.register([
    ...newSessionCommands,
    ...trackCommands,
    ...trackSwitches,
    ...visibilityCommands,
    ...metronomeCommands,
    ...insertCommands,
    ...bounceCommands,
    ...clipCommands,
    ...clipMediaCommands,
    ...stretchCommands,
    ...remixCommands,
    ...fadeCommands,
    ...rippleCommands,
    ...sessionSelectionCommands,
    ...sessionViewCommands,
  ]);
}

/** What commands that every kind of document has do while a session is in front. */
export const sessionOverrides: Record<string, Partial<Command>> = {
  ...sessionClipboardCommands,
  ...sessionSelection,
  ...sessionZoom,
  'edit.editOriginal': editClipOriginal,
  'transport.record': onSession({ run: (session, app) => app.multitrack!.toggleRecording(session) }),
};
