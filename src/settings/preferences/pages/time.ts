import { timeFormats } from '../../../core/ui/time-format';
import { renderTimeSignature } from '../custom/time-signature';
import { numberRow, type PageContent, selectRow } from '../rows';

export const time: PageContent = {
  sections: [
    {
      items: [
        selectRow(
          'timeFormat',
          'Time format',
          timeFormats.map(({ id, label }) => [id, label]),
        ),
        numberRow('customFps', 'Custom frame rate', {
          min: 1,
          max: 240,
          step: 1,
          unit: 'fps',
          help: 'Used by the Custom Frame Rate format.',
        }),
        numberRow('tempo', 'Tempo', {
          min: 20,
          max: 400,
          step: 0.5,
          unit: 'BPM',
          help: 'Quarter notes per minute, for Bars and Beats.',
        }),
        {
          type: 'custom',
          label: 'Time signature',
          keywords: 'meter beats per bar note',
          keys: ['beatsPerBar', 'beatNote'],
          render: renderTimeSignature,
        },
        numberRow('subdivisions', 'Subdivisions per beat', {
          min: 1,
          max: 100,
          step: 1,
          help: 'Shown after the beat and used for snapping in Bars and Beats.',
        }),
      ],
    },
  ],
};
