import type { App } from '../core/app';
import type { Command } from '../core/command';
import { keyboardMap } from '../core/keyboard-map';
import { channelCommands } from './channels';
import { documentCommands } from './documents';
import { panelCommands } from './panels';
import { playheadCommands } from './playhead';
import { rackCommands } from './rack';
import { spectralCommands } from './spectral';
import { switchCommands } from './switches';
import { trackCommands } from './tracks';
import { followEditorControls, viewCommands } from './view';

/**
 * Adds the commands by which the keyboard moves through every editor, and then gives all commands their
 * default keys. It comes last, when every feature has registered what it has.
 */
export function registerNavigation(app: App): void {
  const { commands, documentKinds, effectsRack } = app;
  commands.register([
    ...playheadCommands,
    ...channelCommands,
    ...viewCommands,
    ...documentCommands,
    ...panelCommands(app),
    ...switchCommands,
    ...(commands.get('view.spectral') ? spectralCommands : []),
    ...(documentKinds.has('session') ? [toggleEditor, ...trackCommands] : []),
    ...(effectsRack ? rackCommands : []),
  ]);
  followEditorControls(app);
  shareEditOriginal(app);
  applyKeyboardMap(app);
}

const toggleEditor: Command = {
  id: 'view.toggleEditor',
  label: 'Toggle Waveform and Multitrack Editors',
  shortcut: 'F12',
  altShortcuts: ['1'],
  run: ({ active, commands }) =>
    commands.run(active?.kind === 'session' ? 'view.waveform' : 'view.multitrack'),
};

/** In a session the original of a clip is its source file. */
function shareEditOriginal({ commands }: App): void {
  const original = commands.commands.get('edit.editOriginal');
  if (!original || !commands.commands.has('clip.editSource')) return;
  const inSession = ({ active }: App) => active?.kind === 'session';
  commands.register({
    ...original,
    enabled: (app, args) =>
      inSession(app) ? commands.isEnabled('clip.editSource', args) : (original.enabled?.(app, args) ?? true),
    run: (app, args) => (inSession(app) ? commands.run('clip.editSource', args) : original.run(app, args)),
  });
}

/** The user's own keys still win over these. */
function applyKeyboardMap({ commands }: App): void {
  for (const [id, [shortcut, ...altShortcuts]] of Object.entries(keyboardMap)) {
    const command = commands.commands.get(id);
    if (command) commands.register({ ...command, shortcut, altShortcuts });
  }
  commands.reloadShortcuts();
}
