/*
 * Collects the command lists of the multitrack modules and registers them with the app in a single
 * call. It also connects the menu of open sessions to the shared submenus object.
 */
import type { App } from '../../core/app';
import { submenus } from '../../core/submenus';
import { bounceCommands } from './bounce';
import { clipMediaCommands } from './clip-media';
import { clipCommands } from './clips';
import { fadeCommands } from './fades';
import { insertCommands, insertSessionMenuItems } from './insert';
import { metronomeCommands } from './metronome';
import { remixCommands } from './remix';
import { rippleCommands } from './ripple';
import { sessionSelectionCommands } from './selection';
import { newSessionCommands } from './session';
import { stretchCommands } from './stretch';
import { trackSwitches } from './track-switches';
import { trackCommands } from './tracks';
import { sessionViewCommands } from './view';
import { visibilityCommands } from './visibility';

export function registerSessionCommands(app: App): void {
  // The builder itself is assigned, not its result, so the items can be made from the sessions
  // that are open when the menu is needed.
  submenus.insertSessionMenuItems = insertSessionMenuItems;
  // A new list of session commands has to be spread in here, or its ids stay unknown to menus and
  // to commands.run.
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
