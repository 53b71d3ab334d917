import { checkRow, type PageContent, radioRow } from '../rows';

export const clips: PageContent = {
  sections: [
    {
      items: [
        checkRow('autoCrossfade', 'Crossfade overlapping clips automatically in new sessions'),
        checkRow('clipsToFront', 'Bring clips to the front when selecting them'),
        checkRow('clipGainWaveform', 'Scale the clip waveform with the clip gain'),
        checkRow('clipFadeHandles', 'Show fade handles'),
        checkRow('clipVolumeEnvelopes', 'Show clip volume envelopes'),
        checkRow('clipPanEnvelopes', 'Show clip pan envelopes'),
      ],
    },
    {
      title: 'Inserting Several Files',
      items: [
        radioRow('insertMultiple', 'When inserting several files', [
          ['tracks', 'Place each file on its own track'],
          ['same', 'Place them one after another on the same track'],
        ]),
      ],
    },
    {
      title: 'Clip Stretching',
      items: [
        radioRow('clipStretchMode', 'Mode for newly stretched clips', [
          ['realtime', 'Realtime: stretched while playing, quick to change'],
          ['rendered', 'Rendered: higher quality, processed in the background'],
        ]),
      ],
    },
  ],
};
