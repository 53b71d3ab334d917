/*
 * Puts the choice of the impulse above the remaining reverb parameters, in place of the standard
 * form. Both parts work on the same dialog context, which carries the values between them.
 */
import { buildElement } from '../../core/ui/element';
import { convolutionReverb } from '../../effects/catalogue/convolution-reverb';
import { defineEffectEditor } from '../editor';
import { paramControls } from '../form/bound-controls';
import { createImpulseChooser } from './impulse-chooser';

export const convolutionReverbEditor = defineEffectEditor(convolutionReverb, { hides: true }, (context) =>
  buildElement(
    'div.fx-column',
    createImpulseChooser(context),
    paramControls(context, ['mix', 'roomSize', 'dampLF', 'dampHF', 'preDelay', 'width', 'gain']),
  ),
);
