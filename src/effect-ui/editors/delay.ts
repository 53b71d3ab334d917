/*
 * Shows the same group of controls for the left and the right channel, with one choice of the time
 * unit for both.
 */
import { buildElement } from '../../core/ui/element';
import { delay } from '../../effects/catalogue/delay';
import { defineEffectEditor } from '../editor';
import { fxGroup, paramControls } from '../form/bound-controls';
import { createDelayTimeUnits } from './delay-time-units';

/** Separate delays for both channels. */
export const delayEditor = defineEffectEditor(delay, { hides: true }, (context) => {
  const units = createDelayTimeUnits(context);
  // The parameter ids are made from the side, for example `leftDelay`, `leftMix` and `leftInvert`.
  const side = (title: string, id: 'left' | 'right') =>
    fxGroup(title, units.rows([`${id}Delay`]), paramControls(context, [`${id}Mix`, `${id}Invert`]));
  return buildElement(
    'div.fx-column',
    side('Left Channel', 'left'),
    side('Right Channel', 'right'),
    units.select,
  );
});
