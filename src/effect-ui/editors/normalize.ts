/*
 * Builds the normalize dialog, in which two independent checkboxes enable the other controls.
 * Switching off normalization disables the level, its unit and the equal option, while the DC
 * amount depends only on its own checkbox.
 */
import { buildElement } from '../../core/ui/element';
import { normalize } from '../../effects/catalogue/normalize';
import { defineEffectEditor } from '../editor';
import {
  enableWhen,
  fxBar,
  paramCheckbox,
  paramHotNumber,
  paramRadios,
  showWhen,
} from '../form/bound-controls';

/** Each switch with the controls that it enables. */
export const createNormalizeEditor = defineEffectEditor(normalize, { hides: true }, (context) => {
  // Both level fields are built, and the unit decides which one is visible: 1 shows the percentage
  // and 0 shows dB.
  const target = (id: 'targetPercent' | 'targetDb', unit: number) =>
    showWhen(context, paramHotNumber(context, id), (values) => values.unit === unit);
  const whileNormalizing = (...controls: HTMLElement[]) =>
    enableWhen(context, fxBar(...controls), ({ normalizeTo }) => normalizeTo);
  return buildElement(
    'div.fx-column',
    fxBar(
      paramCheckbox(context, 'normalizeTo', { label: 'Normalize To:' }),
      whileNormalizing(
        target('targetPercent', 1),
        target('targetDb', 0),
        paramRadios(context, 'unit', { label: null }),
      ),
    ),
    whileNormalizing(paramCheckbox(context, 'equal')),
    fxBar(
      paramCheckbox(context, 'removeDc', { label: 'DC Bias Adjust:' }),
      enableWhen(context, paramHotNumber(context, 'dcAmount'), ({ removeDc }) => removeDc),
    ),
  );
});
