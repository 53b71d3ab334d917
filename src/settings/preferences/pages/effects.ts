import { checkRow, type PageContent, radioRow, whenOn } from '../rows';

export const effects: PageContent = {
  sections: [
    {
      items: [
        checkRow('fxOpenOnAdd', 'Open the settings of an effect when it is added to an Effects Rack'),
        checkRow('fxProcessBypassed', 'Keep processing switched-off effects during playback', {
          help: 'Their delay lines and reverb tails stay up to date, so switching one back on is seamless. Off saves processing power.',
        }),
        radioRow('fxMenuSort', 'Sort effect menus', [
          ['category', 'By category'],
          ['name', 'By name'],
        ]),
      ],
    },
    {
      title: 'Preview Editor',
      items: [
        checkRow('previewAuto', 'Show the Preview Editor automatically'),
        radioRow(
          'previewAutoMode',
          'Show it for',
          [
            ['length', 'Effects that change the length of the audio'],
            ['any', 'Any effect or Effects Rack being previewed'],
          ],
          {
            help: 'View > Show Preview Editor keeps it open regardless.',
            enabledIf: whenOn('previewAuto'),
          },
        ),
      ],
    },
  ],
};
