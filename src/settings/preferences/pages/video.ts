import { renderTimecodePosition } from '../custom/timecode-position';
import { checkRow, type PageContent, selectRow, sliderRow, whenOn } from '../rows';

export const video: PageContent = {
  sections: [
    {
      title: 'Video Display',
      items: [
        selectRow('videoZoom', 'Scaling', [
          ['fit', 'Best Fit'],
          ['25', '25%'],
          ['50', '50%'],
          ['100', '100%'],
          ['200', '200%'],
        ]),
        checkRow('videoFullscreen', 'Double-click the video to show it full screen'),
      ],
    },
    {
      title: 'Timecode Overlay',
      items: [
        checkRow('videoTimecode', 'Show the time over the video'),
        sliderRow('videoTcSize', 'Size', {
          min: 10,
          max: 100,
          step: 5,
          unit: '%',
          enabledIf: whenOn('videoTimecode'),
        }),
        sliderRow('videoTcOpacity', 'Background opacity', {
          min: 0,
          max: 100,
          step: 5,
          unit: '%',
          enabledIf: whenOn('videoTimecode'),
        }),
        {
          type: 'custom',
          label: 'Position',
          keywords: 'corner top bottom left right center',
          keys: ['videoTcPosition'],
          enabledIf: whenOn('videoTimecode'),
          render: renderTimecodePosition,
        },
        selectRow(
          'videoTcReference',
          'Time shown',
          [
            ['session', 'Session time'],
            ['source', 'Time in the video file'],
          ],
          { enabledIf: whenOn('videoTimecode') },
        ),
      ],
    },
  ],
};
