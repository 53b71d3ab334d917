/*
 * Builds the echo dialog from one group for each channel, the equalizer section and a bar of
 * shared options. Both channels get their delay rows from the same units object.
 */
import { buildElement } from '../../core/ui/element';
import { echo } from '../../effects/catalogue/echo';
import { defineEffectEditor } from '../editor';
import {
  fxBar,
  fxColumns,
  fxGroup,
  paramCheckbox,
  paramControls,
  paramSections,
} from '../form/bound-controls';
import { createDelayTimeUnits } from './delay-time-units';

/** The delays of both channels, and the equalizer in their feedback loop. */
export const createEchoEditor = defineEffectEditor(
  echo,
  { hides: true, dialogClass: 'fx-wide' },
  (context) => {
    // Created once for the dialog, so that the one select in the bar governs the delay rows of
    // both channels.
    const units = createDelayTimeUnits(context);
    // The id is the prefix of the parameter names: 'left' gives `leftDelay`, `leftFeedback` and
    // `leftLevel`.
    const side = (title: string, id: 'left' | 'right') =>
      fxGroup(title, units.rows([`${id}Delay`]), paramControls(context, [`${id}Feedback`, `${id}Level`]));
    return buildElement(
      'div.fx-column',
      fxColumns(
        [side('Left Channel', 'left'), side('Right Channel', 'right')],
        paramSections(context, ['Successive Echo Equalizer']),
      ),
      fxBar(
        units.select,
        paramCheckbox(context, 'lock', { label: 'Lock Left & Right' }),
        paramCheckbox(context, 'bounce'),
      ),
      paramControls(context, ['dry']),
    );
  },
);
