import { accentColors } from '../../../core/prefs/theme-colors';
import { renderAccentColor } from '../custom/accent-color';
import { renderEditorColors } from '../custom/editor-colors';
import { checkRow, type PageContent, selectRow, sliderRow } from '../rows';

export const appearance: PageContent = {
  sections: [
    {
      title: 'Editor Colors',
      items: [
        {
          type: 'custom',
          label: 'Waveform, background, selection, playhead and marker colors',
          keywords:
            'color colour preset waveform background selection playhead marker cue subclip cart cd save delete',
          keys: ['waveColors'],
          bare: true,
          render: renderEditorColors,
        },
      ],
    },
    {
      title: 'Interface',
      items: [
        selectRow('theme', 'Theme', [
          ['system', 'Match the system'],
          ['light', 'Light'],
          ['dark', 'Dark'],
        ]),
        sliderRow('uiBrightness', 'Brightness', {
          min: -100,
          max: 100,
          step: 5,
          help: 'Lightens or darkens panels and backgrounds. The waveform background has its own color above.',
          keywords: 'darker lighter panels',
        }),
        {
          type: 'custom',
          label: 'Accent color',
          keywords: `highlight color ${accentColors.map(({ label }) => label).join(' ')}`,
          keys: ['accentColor'],
          render: renderAccentColor,
        },
        checkRow('statusBar', 'Show the status bar'),
      ],
    },
  ],
};
