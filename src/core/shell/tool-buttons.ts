import type { App } from '../app';
import { buildElement } from '../ui/element';
import { createIcon } from '../ui/icons';
import { type ButtonEntry, withShortcut } from './command-buttons';

export const toolButtons: readonly ButtonEntry[] = [
  ['tool.move', 'tool-move', 'Move Tool', 'tool.move'],
  ['tool.razor', 'tool-razor', 'Razor Tool', 'tool.razor'],
  ['tool.slip', 'tool-slip', 'Slip Tool', 'tool.slip'],
  ['tool.time', 'tool-time', 'Time Selection Tool', 'tool.time'],
  ['tool.marquee', 'tool-marquee', 'Marquee Selection Tool', 'tool.marquee'],
  ['tool.lasso', 'tool-lasso', 'Lasso Selection Tool', 'tool.lasso'],
  ['tool.brush', 'tool-brush', 'Paintbrush Selection Tool', 'tool.brush'],
  ['tool.heal', 'tool-heal', 'Spot Healing Brush Tool', 'tool.heal'],
];

export const displayButtons: readonly ButtonEntry[] = [
  ['view.spectral', 'spectral-frequency', 'Show Spectral Frequency Display', 'view.spectral'],
  ['view.spectralPitch', 'spectral-pitch', 'Show Spectral Pitch Display'],
];

const editors = [
  { kind: 'audio', name: 'Waveform', command: 'view.waveform', icon: 'mode-waveform' },
  { kind: 'session', name: 'Multitrack', command: 'view.multitrack', icon: 'mode-multitrack' },
];

/** The buttons that switch between the editors. Hidden if the program has only one. */
export function createEditorSwitch(app: App, nameOf = (editor: string) => editor) {
  const buttons = editors.map(({ name, command, icon }) =>
    buildElement(
      'button',
      { type: 'button', role: 'radio', onclick: () => app.commands.run(command) },
      createIcon(icon),
      buildElement('span', name),
    ),
  );
  const el = buildElement(
    'div.segmented.editor-switch',
    { role: 'radiogroup', 'aria-label': 'Editor' },
    buttons,
  );
  return {
    el,
    update() {
      el.hidden = !app.documentKinds.has('session');
      buttons.forEach((button, i) => {
        const { kind, name, command } = editors[i];
        button.setAttribute('aria-checked', String(app.active?.kind === kind));
        button.title = withShortcut(app, nameOf(name), command);
      });
    },
  };
}
