import type { App } from '../app';
import { buildElement } from '../ui/element';
import { createIcon } from '../ui/icons';
import { type ButtonEntry, showKey } from './command-buttons';

export const toolButtons: readonly ButtonEntry[] = [
  ['tool.move', 'tool-move', 'Move Tool (V)'],
  ['tool.razor', 'tool-razor', 'Razor Tool (R)'],
  ['tool.slip', 'tool-slip', 'Slip Tool (Y)'],
  ['tool.time', 'tool-time', 'Time Selection Tool (T)'],
  ['tool.marquee', 'tool-marquee', 'Marquee Selection Tool (E)'],
  ['tool.lasso', 'tool-lasso', 'Lasso Selection Tool (D)'],
  ['tool.brush', 'tool-brush', 'Paintbrush Selection Tool (P)'],
  ['tool.heal', 'tool-heal', 'Spot Healing Brush Tool (B)'],
];

export const displayButtons: readonly ButtonEntry[] = [
  ['view.spectral', 'spectral-frequency', 'Show Spectral Frequency Display (Shift+D)'],
  ['view.spectralPitch', 'spectral-pitch', 'Show Spectral Pitch Display'],
];

const editors = [
  { kind: 'audio', name: 'Waveform', key: '9', command: 'view.waveform', icon: 'mode-waveform' },
  { kind: 'session', name: 'Multitrack', key: '0', command: 'view.multitrack', icon: 'mode-multitrack' },
];

/** Switches between the editors. With only one editor in the program there is nothing to switch. */
export function createEditorSwitch(app: App, tooltip = (name: string, key: string) => `${name} (${key})`) {
  const buttons = editors.map(({ name, key, command, icon }) => {
    const title = tooltip(name, key);
    const onclick = () => app.commands.run(command);
    return buildElement(
      'button',
      { type: 'button', role: 'radio', title, dataset: { tooltip: title }, onclick },
      createIcon(icon),
      buildElement('span', name),
    );
  });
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
        button.setAttribute('aria-checked', String(app.active?.kind === editors[i].kind));
        showKey(app, button);
      });
    },
  };
}
