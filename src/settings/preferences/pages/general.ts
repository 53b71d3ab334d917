import { renderNoticesReset } from '../custom/buttons';
import { checkRow, numberRow, numbers, type PageContent, radioRow, selectRow, whenOn } from '../rows';

export const general: PageContent = {
  sections: [
    {
      title: 'Zoom',
      items: [
        numberRow('zoomStep', 'Zoom in/out step (time)', {
          min: 5,
          max: 90,
          step: 5,
          unit: '%',
          help: 'How much of the view each Zoom In or Zoom Out command adds or removes.',
        }),
        selectRow('wheelZoomFactor', 'Mouse wheel zoom speed', [
          [0.5, 'Slow'],
          [1, 'Normal'],
          [2, 'Fast'],
          [4, 'Very fast'],
        ]),
        radioRow('wheelZoomAnchor', 'Wheel zoom keeps in place', [
          ['mouse', 'The time under the pointer'],
          ['playhead', 'The playhead (when it is in view)'],
        ]),
      ],
    },
    {
      title: 'Editing',
      items: [
        radioRow('rightClick', 'Right-click in the editors', [
          ['menu', 'Opens the context menu (Shift+click extends the selection)'],
          ['extend', 'Extends the selection (Shift+right-click opens the menu)'],
        ]),
        selectRow(
          'defaultFadeCurve',
          'Curve for new fades',
          [
            ['linear', 'Linear'],
            ['log', 'Logarithmic'],
            ['cosine', 'Cosine (S-curve)'],
          ],
          { help: 'Used when you drag a fade handle on a file or a clip without a fade.' },
        ),
        checkRow('hud', 'Show the amplitude HUD over the waveform'),
        checkRow('hudSelectionOnly', 'Show the HUD only while part of the file is selected', {
          enabledIf: whenOn('hud'),
        }),
        checkRow('syncFiles', 'Keep selection, zoom and playhead in step across open audio files', {
          help: 'Switching to another file shows the same range (as far as that file reaches).',
        }),
        selectRow('historyLimit', 'Undo history steps', numbers('', 50, 100, 200, 500)),
        {
          type: 'custom',
          label: 'Warning dialogs',
          keywords: "reset warnings don't show again alerts notices",
          keys: ['dismissedNotices'],
          render: renderNoticesReset,
        },
      ],
    },
    {
      title: 'New Files',
      items: [
        selectRow(
          'defaultRate',
          'Sample rate',
          numbers('Hz', 8000, 16000, 22050, 32000, 44100, 48000, 88200, 96000, 192000),
        ),
        selectRow('defaultChannels', 'Channels', [
          [1, 'Mono'],
          [2, 'Stereo'],
        ]),
      ],
    },
  ],
};
