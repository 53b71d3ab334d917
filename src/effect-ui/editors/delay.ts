import { buildElement } from '../../core/ui/element';
import { defineEffectEditor } from '../editor';
import { fxGroup, paramControls } from '../form/bound-controls';
import { createDelayTimeUnits } from './delay-time-units';

/** A delay for each side. */
export const delayEditor = defineEffectEditor({ hides: true }, (context) => {
  const units = createDelayTimeUnits(context);
  const side = (title: string, id: string) =>
    fxGroup(title, units.rows([`${id}Delay`]), paramControls(context, [`${id}Mix`, `${id}Invert`]));
  return buildElement(
    'div.fx-column',
    side('Left Channel', 'left'),
    side('Right Channel', 'right'),
    units.select,
  );
});
