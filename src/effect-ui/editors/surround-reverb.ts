import { buildElement } from '../../core/ui/element';
import { surroundReverb } from '../../effects/catalogue/convolution-reverb';
import type { ParamId } from '../../effects/params';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { fxFaders, fxGroup, paramControls, paramFader } from '../form/bound-controls';
import { createImpulseChooser } from './impulse-chooser';
import './surround-reverb.css';

type Values = typeof surroundReverb.defaults;

/** The inputs of the reverb, its room, and the output levels. */
export const createSurroundReverbEditor = defineEffectEditor(
  surroundReverb,
  { hides: true, dialogClass: 'fx-wide' },
  (context) =>
    buildElement(
      'div.fx-column',
      buildElement(
        'div.surround-reverb',
        createFaders(context, 'Input', ['centerSend', 'Center'], ['lfeSend', 'LFE']),
        fxGroup(
          'Reverb Settings',
          createImpulseChooser(context),
          paramControls(context, ['roomSize', 'dampLF', 'dampHF', 'preDelay', 'width', 'surroundWidth']),
        ),
        createFaders(
          context,
          'Output',
          ['centerWet', 'C Wet'],
          ['balance', 'L/R Bal'],
          ['fbBalance', 'F/B Bal'],
          ['mix', 'Mix'],
          ['gain', 'Gain'],
        ),
      ),
      buildElement(
        'p.note',
        'On 5.1 tracks and a 5.1 master the reverb fills all six speakers. On stereo, moving F/B toward the back blends in the delayed rear reverb; the LFE send needs 5.1.',
      ),
    ),
);

function createFaders(
  context: EffectDialogContext<Values>,
  title: string,
  ...faders: readonly (readonly [id: ParamId<Values>, label: string])[]
): HTMLElement {
  return fxGroup(title, fxFaders(...faders.map(([id, label]) => paramFader(context, id, { label }))));
}
