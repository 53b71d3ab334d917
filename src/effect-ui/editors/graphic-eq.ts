import { clamp } from '../../core/numbers';
import { buildElement } from '../../core/ui/element';
import { graphicEq10 } from '../../effects/catalogue/graphic-eq';
import type { EffectDefinition } from '../../effects/definition';
import type { NumberParam } from '../../effects/params';
import { defineEffectEditor, type EffectDialogContext, type EffectEditorFactory } from '../editor';
import { buildParamRow, fxGroup, paramControls, paramHotNumber } from '../form/bound-controls';
import { buildParamForm, type ParamForm } from '../form/param-form';
import { eqCurveEditor } from '../graphs/eq-curve';

/** The maximum gain of the sliders for a range in dB. */
function maxGainOf(range: number): number {
  return range / 2;
}

/** The band parameters with their limits for a range. */
export function graphicEqBandParams({ params, bands }: EffectDefinition, range: number): NumberParam[] {
  const maxGain = clamp(maxGainOf(range), 3, 24);
  return params.flatMap((param) => {
    const isBand = param.type === 'number' && bands?.some(({ gain }) => gain === param.id);
    return isBand ? [{ ...param, min: -maxGain, max: maxGain }] : [];
  });
}

/** Defines an editor with the response and a slider for each band. */
export function createGraphicEqEditor(dialogClass = ''): EffectEditorFactory {
  return defineEffectEditor(graphicEq10, { hides: true, dialogClass }, (context) => {
    const { def } = context;
    /** The same context, without the types of its parameters. */
    const bands: EffectDialogContext = context;
    const sliders = buildElement('div.param-form');
    let shownRange: number;
    let form: ParamForm;

    const build = ({ range }: typeof context.values) => {
      shownRange = range;
      const params = graphicEqBandParams(def, range);
      form = buildParamForm(
        { params, layout: { vertical: ['Bands'] } },
        () => context.values,
        (id, value) => bands.set(id, value),
      );
      sliders.replaceChildren(form.el);
    };
    build(context.values);
    context.subscribe((values) => {
      const maxGain = maxGainOf(values.range);
      const outOfRange = graphicEqBandParams(def, values.range).find(
        ({ id }) => Math.abs(Number(bands.values[id])) > maxGain + 1e-9,
      );
      // Clamps one band at a time, since each change calls this again. The form is updated last.
      if (outOfRange) bands.set(outOfRange.id, Math.sign(Number(bands.values[outOfRange.id])) * maxGain);
      else if (values.range !== shownRange) build(values);
      else form.refresh(values);
    });

    return buildElement(
      'div.fx-column',
      eqCurveEditor({ range: 24 })(context),
      sliders,
      fxGroup(
        '',
        buildParamRow('Range', paramHotNumber(context, 'range')),
        paramControls(context, ['accuracy']),
        paramControls(context, ['gain'], { labels: { gain: 'Gain' } }),
      ),
    );
  });
}
