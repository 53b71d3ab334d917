import { checkRow, type PageContent, sliderRow } from '../rows';

export const data: PageContent = {
  sections: [
    {
      title: 'Smoothing',
      items: [
        {
          type: 'checkNumber',
          key: 'smoothDelete',
          numKey: 'smoothDeleteMs',
          label: 'Crossfade the join when deleting or cutting audio over',
          help: 'Blends the audio on both sides of the cut so it does not click.',
          min: 0.5,
          max: 100,
          step: 0.5,
          unit: 'ms',
        },
        {
          type: 'checkNumber',
          key: 'smoothEdits',
          numKey: 'smoothEditsMs',
          label: 'Crossfade the edges of processed audio over',
          help: 'Applies to effects, the Effects Rack and the amplitude HUD when they process part of a file.',
          min: 0.5,
          max: 200,
          step: 0.5,
          unit: 'ms',
        },
      ],
    },
    {
      title: 'Sample Rate Conversion',
      items: [
        sliderRow('srcQuality', 'Quality', {
          min: 0,
          max: 100,
          step: 1,
          unit: '%',
          help: 'Higher quality uses a longer filter: cleaner conversion, slower processing. Used by Convert Sample Type, exports, recording and inserting files at another rate.',
          keywords: 'resample resampling src filter length',
        }),
        checkRow('srcFilter', 'Pre/post filter', {
          help: 'Rolls off the top of the band just below the new Nyquist frequency so nothing folds back. Off keeps a little more treble but lets some of it alias.',
          keywords: 'resample anti-alias aliasing imaging lowpass',
        }),
      ],
    },
  ],
};
