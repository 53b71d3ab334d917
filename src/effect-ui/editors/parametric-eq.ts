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
import { eqCurveEditor } from '../graphs/eq-curve';

/** The maximum gain on the graph, in dB. */
function maxGainOf({ range }: typeof parametricEq.defaults): number {
  return range === 1 ? 48 : 15;
}

/** The response and the master gain, over a table of the bands. */
export const parametricEqEditor = defineEffectEditor(
  parametricEq,
  { hides: true, dialogClass: 'fx-wide' },
  (context) => {
    const curve = eqCurveEditor({ range: () => maxGainOf(context.values) })(context)!;
    return buildElement(
      'div.fx-column',
      fxBeside(paramFader(context, 'gain', { label: 'Gain' }), curve, { wide: curve }),
      // An empty list of sections leaves only the table of the bands.
      paramSections(context, []),
      fxBar(
        paramRadios(context, 'qMode'),
        paramCheckbox(context, 'ultraQuiet'),
        paramRadios(context, 'range'),
      ),
    );
  },
);
