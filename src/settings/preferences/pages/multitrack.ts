import { checkRow, numbers, type PageContent, radioRow, selectRow } from '../rows';

export const multitrack: PageContent = {
  sections: [
    {
      items: [
        radioRow('panLaw', 'Panning', [
          ['balance', 'Balance: the far side fades out, center at full level'],
          ['equalPower', 'Equal power: loudness stays even across the pan range'],
        ]),
        selectRow('panLawDb', 'Level at center (equal power)', numbers('dB', -1.5, -2.5, -3, -4.5, -6), {
          enabledIf: (prefs) => prefs.get('panLaw') === 'equalPower',
        }),
        radioRow('soloExclusive', 'Track solo', [
          [false, 'Non-exclusive: several tracks can be soloed'],
          [true, 'Exclusive: soloing a track unsolos the others'],
        ]),
        checkRow('loopToLastClip', 'When looping without a selection, loop at the end of the last clip', {
          help: 'When off, the loop runs to the end of the bar the last clip ends in.',
        }),
        checkRow(
          'avoidOverlap',
          'Avoid overlapping clips when inserting or pasting (use the next free track)',
        ),
        checkRow('randomTrackColor', 'Give new tracks a random color'),
      ],
    },
  ],
};
