import type { App } from '../app';
import { keepsFilesInBrowser } from '../storage-place';
import { buildElement } from '../ui/element';
import { createAppIcon, createIcon } from '../ui/icons';
import { isTouchOnly } from '../ui/touch-only';
import type { ButtonEntry } from './command-buttons';
import './empty-stage.css';

const startButtons: readonly ButtonEntry[] = [
  ['file.open', 'folder-open', 'Open'],
  ['file.newAudio', 'file-plus', 'New Audio File'],
  ['file.newSession', 'mode-multitrack', 'New Multitrack Session'],
  ['transport.record', 'mic', 'Record'],
];

/** The start page of the editor while no document is open. */
export function createEmptyStage(app: App): HTMLElement {
  const inBrowser = keepsFilesInBrowser();
  const known = startButtons.filter(([command]) => app.commands.get(command));
  return buildElement('div.empty-stage', [
    createAppIcon(72),
    buildElement('h2', 'No file open'),
    buildElement(
      'p',
      `Open audio from ${inBrowser ? '' : 'your Ombrix files or '}this device, record something new, or start a ` +
        `multitrack session.${isTouchOnly() ? '' : ' You can also drop audio files anywhere in the window.'}`,
    ),
    buildElement(
      'p',
      inBrowser && 'What you save is kept in this browser. Nothing is uploaded. ',
      `Find ${inBrowser ? 'it' : 'what you save'} again in File\u00a0>\u00a0Open\u00a0Recent or in the Media Browser.`,
    ),
    buildElement(
      'div.empty-stage-ways',
      known.map(([command, icon, label], index) =>
        buildElement(
          index === 0 ? 'button.button.primary' : 'button.button',
          { type: 'button', onclick: () => app.commands.run(command) },
          createIcon(icon),
          label,
        ),
      ),
    ),
  ]);
}
