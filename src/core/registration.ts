import type { App } from './app';
import { maximizePanel } from './dock/panel-commands';
import { clearOutdatedStatus, documentCommands } from './documents/commands';
import { repeatCommands } from './repeat-commands';
import { applyEditorControls, shellCommands } from './shell/commands';
import { registerShuttle } from './shuttle';
import { timeFormatCommands } from './time-format-commands';
import { transportCommands } from './transport-commands';

/** Attaches the commands on open documents, playback, panels and the window, which every editor shares. */
export function registerCore(app: App): void {
  app.commands.register([
    ...documentCommands,
    ...repeatCommands,
    ...transportCommands,
    ...timeFormatCommands,
    maximizePanel,
    ...shellCommands,
  ]);
  clearOutdatedStatus(app);
  registerShuttle(app);
  applyEditorControls(app);
}
