import type { App } from '../app';
import { keepsFilesInBrowser } from '../storage-place';
import { buildButton } from '../ui/button';
import { showDialog } from '../ui/dialog';
import { buildElement } from '../ui/element';
import { createIcon } from '../ui/icons';
import { isTouchOnly } from '../ui/touch-only';
import './getting-started.css';

interface Topic {
  title: string;
  icon: string;
  /** Instructions, each with the command whose shortcut follows it. */
  steps: readonly [text: string, command?: string][];
}

const topics: readonly Topic[] = [
  {
    title: 'Edit a single file',
    icon: 'mode-waveform',
    steps: [
      [`Choose File > Open${isTouchOnly() ? '' : ', or drop files on the window'}.`, 'file.open'],
      [
        'Drag over the waveform to select time. Drag near the top or bottom edge of a channel to select it alone.',
      ],
      [
        'Cut, copy, paste and delete work on the selection. Every step can be undone in the History panel.',
        'edit.undo',
      ],
      [
        keepsFilesInBrowser()
          ? 'File > Save keeps the file in this browser; File > Export makes another format or a download.'
          : 'File > Save writes back to your Ombrix cloud; File > Export makes another format.',
        'file.save',
      ],
    ],
  },
  {
    title: 'Mix several tracks',
    icon: 'mode-multitrack',
    steps: [
      ['Choose File > New > Multitrack Session.', 'file.newSession'],
      ['Drag files from the Files or Media Browser panel onto tracks.'],
      [
        'Arrange clips with the Move tool, split them with the Razor tool, drag their corners to fade them.',
        'tool.move',
      ],
      [
        'Balance the tracks in the Mixer, then choose Multitrack > Mixdown Session to New File.',
        'window.mixer',
      ],
    ],
  },
  {
    title: 'Clean up and enhance',
    icon: 'sparkles',
    steps: [
      [
        'Pick the kind of audio in the Sound Assistant panel to repair and level it in one go.',
        'window.assistant',
      ],
      [
        'Select a moment of nothing but noise and capture its noise print. Then select all and run Noise Reduction.',
        'fx.captureNoisePrint',
      ],
      ['Stack effects in the Effects Rack and hear them live.', 'window.effects'],
      ['Show the spectral display to see clicks, hum and other sounds, and paint them out.', 'view.spectral'],
    ],
  },
  {
    title: 'Record',
    icon: 'mic',
    steps: [
      [
        'Press the red Record button. In a session, first choose the tracks to record on by their R buttons.',
        'transport.record',
      ],
      ['Choose the input in Edit > Preferences > Audio Hardware.', 'edit.preferences'],
      [
        'Turn on View > Metering > Meter Input Signal to check the level before you record.',
        'transport.meterInput',
      ],
    ],
  },
];

/** Shows the first steps with each feature that this build contains. */
export function showGettingStarted(app: App): Promise<unknown> {
  const { commands, documentKinds } = app;
  const possible = topics.filter(({ steps: [[, first]] }) => first && commands.isEnabled(first));
  const hasShortcuts = commands.get('help.shortcuts') !== undefined;
  const shortcuts = buildButton('Keyboard Shortcuts', () => commands.run('help.shortcuts'));
  return showDialog({
    title: 'Getting Started',
    wide: true,
    body: buildElement('div.getting-started', [
      documentKinds.has('session') &&
        buildElement(
          'p',
          'There are two editors. The Waveform editor changes one file, sample by sample. The Multitrack ' +
            'editor arranges and mixes many clips and leaves their files as they are. The buttons at the ' +
            'top left switch between them.',
        ),
      buildElement(
        'div.getting-started-topics',
        possible.map((topic) => createTopic(app, topic)),
      ),
      // Phones have no search box.
      app.layoutMode !== 'phone' &&
        buildElement(
          'p',
          `Search commands with the box in the toolbar${
            hasShortcuts ? ', and see every shortcut in Help > Keyboard Shortcuts' : ''
          }.`,
        ),
    ]),
    footerStart: hasShortcuts ? shortcuts : undefined,
    buttons: [{ label: 'Close', value: null, primary: true }],
  });
}

function createTopic({ commands }: App, { title, icon, steps }: Topic): HTMLElement {
  return buildElement('section', [
    buildElement('h3', createIcon(icon), title),
    buildElement(
      'ol',
      steps.map(([text, command]) => {
        const key = command && !isTouchOnly() && commands.get(command) && commands.shortcutLabel(command);
        return buildElement('li', text, key && [' ', buildElement('kbd', key)]);
      }),
    ),
  ]);
}
