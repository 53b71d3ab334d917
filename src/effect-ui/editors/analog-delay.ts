/*
 * Lays out an analog delay's controls in one column, in place of the standard form. The delay time
 * comes from the shared unit helper, and the unit choice that governs it stands last.
 */
import { buildElement } from '../../core/ui/element';
import { analogDelay } from '../../effects/catalogue/analog-delay';
import { defineEffectEditor } from '../editor';
import { paramControls } from '../form/bound-controls';
import { createDelayTimeUnits } from './delay-time-units';

export const analogDelayEditor = defineEffectEditor(analogDelay, { hides: true }, (context) => {
  const units = createDelayTimeUnits(context);
  return buildElement(
    'div.fx-column',
    paramControls(context, ['mode', 'dry', 'wet']),
    units.rows(['delay']),
    paramControls(context, ['feedback', 'trash', 'spread', 'lowCut', 'highCut']),
    units.select,
  );
});
