import { renderMetadataButtons } from '../custom/buttons';
import { checkRow, type PageContent } from '../rows';

export const markers: PageContent = {
  sections: [
    {
      items: [
        checkRow(
          'exportMarkers',
          'Include markers and metadata when saving as or exporting (can be changed per file)',
        ),
        checkRow('markerLock', 'Lock markers to the timeline', {
          help: 'Markers keep their times when audio before them is deleted or inserted, instead of moving with the audio.',
        }),
        checkRow('markerUndo', 'Add marker changes to the undo history', {
          help: 'When off, adding, moving and deleting markers does not create undo steps.',
        }),
        checkRow('markersWithClipboard', 'Include markers when cutting, copying and pasting audio'),
        checkRow('showMarkerLines', 'Show marker lines across the waveform'),
        checkRow('markersInMixdowns', 'Copy session markers into multitrack mixdowns and recorded takes'),
        {
          type: 'custom',
          label: 'Show metadata in',
          keywords: 'metadata files panel',
          keys: [],
          render: renderMetadataButtons,
        },
        {
          type: 'text',
          key: 'markerName',
          label: 'Name for new markers',
          maxLength: 40,
          help: 'New markers are numbered after it, for example "Marker 01".',
        },
      ],
    },
  ],
};
