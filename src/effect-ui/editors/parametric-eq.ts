import { buildElement } from '../../core/ui/element';
import { parametricEq } from '../../effects/catalogue/parametric-eq';
import { defineEffectEditor } from '../editor';
import {
  fxBar,
  fxBeside,
  paramCheckbox,
  paramFader,
  paramRadios,
  paramSections,
} from '../form/bound-controls';
import { groupParamSections } from '../form/param-sections';
import { eqCurveEditor } from '../graphs/eq-curve';

/** How far the curve's graph reaches up and down, in dB. */
function reachOf({ range }: typeof parametricEq.defaults): number {
  return range === 1 ? 48 : 15;
}

/** The curve beside the gain of all, over a table of the bands. */
export const parametricEqEditor = defineEffectEditor(
  parametricEq,
  { hides: true, dialogClass: 'fx-wide' },
  (context) => {
    const bands = groupParamSections(context.def.params).flatMap(({ name }) => name ?? []);
    const curve = eqCurveEditor({ range: () => reachOf(context.values) })(context)!;
    return buildElement(
      'div.fx-column',
      fxBeside(paramFader(context, 'gain', { label: 'Gain' }), curve, { wide: curve }),
      paramSections(context, bands),
      fxBar(
        paramRadios(context, 'qMode'),
        paramCheckbox(context, 'ultraQuiet'),
        paramRadios(context, 'range'),
      ),
    );
  },
);
