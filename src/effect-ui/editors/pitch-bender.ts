/*
 * Builds the dialog for a pitch envelope that is edited over the selected audio. The range can be
 * given directly or as a change of tempo, and the mode decides which set of fields is visible.
 * Both ways lead through pitchBendRange to one limit in semitones, which the readout shows and the
 * graph uses as the extent of its vertical axis.
 */
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { pitchBender } from '../../effects/catalogue/pitch-bender';
import { pitchBendRange } from '../../effects/pitch';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import {
  buildParamRow,
  fxBar,
  paramCheckbox,
  paramControls,
  paramHotNumber,
  paramOf,
  paramRadios,
  showWhen,
  valueReadout,
} from '../form/bound-controls';
import { createBoundCurve } from '../graphs/bound-curve';
import './pitch-bender.css';

type Values = typeof pitchBender.defaults;

/** An editable pitch envelope over the waveform of the selection. */
export const createPitchBenderEditor = defineEffectEditor(
  pitchBender,
  { hides: true, dialogClass: 'fx-wide' },
  (context) =>
    buildElement(
      'div.fx-column',
      createBendGraph(context),
      fxBar(
        paramCheckbox(context, 'spline'),
        buildElement('span.spacer'),
        buildIconButton('rotate-ccw', 'Reset the pitch envelope', {
          // Hands over a copy, so that later edits of the envelope cannot change the shared
          // default.
          onclick: () => context.set('envelope', structuredClone(pitchBender.defaults.envelope)),
        }),
      ),
      paramControls(context, ['quality']),
      buildParamRow(
        'Range',
        paramRadios(context, 'rangeMode', { label: null }),
        showWhen(
          context,
          buildElement('span.field', paramHotNumber(context, 'range'), 'up and down'),
          ({ rangeMode }) => rangeMode === 0,
        ),
        showWhen(
          context,
          buildElement(
            'span.field',
            paramHotNumber(context, 'bpmRange'),
            'faster or slower, at a tempo of',
            paramHotNumber(context, 'tempo'),
            valueReadout(context, (values) => `(${pitchBendRange(values).toFixed(2)} semitones)`, 'note'),
          ),
          ({ rangeMode }) => rangeMode === 1,
        ),
      ),
    ),
);

function createBendGraph(context: EffectDialogContext<Values>): HTMLElement {
  // This range is the one of the context and goes to the graph along with the document. It is not
  // the range parameter in the effect's values.
  const { doc, range } = context;
  const param = paramOf(context, 'envelope', 'envelope');
  // The minimum of 0.1 keeps the axis from having no height when the range works out as 0.
  const maxBendOf = (values: Values) => Math.max(0.1, pitchBendRange(values));
  return createBoundCurve(context, {
    // Keyed on the resulting limit and not on the mode, so two settings that agree to four
    // decimals share a key.
    axesKey: (values) => maxBendOf(values).toFixed(4),
    axes(values) {
      const maxBend = maxBendOf(values);
      return {
        param: { label: param.label, unit: param.unit, min: -maxBend, max: maxBend, step: 0.01 },
        className: 'pitch-envelope',
        yTicks: [-maxBend / 2, 0, maxBend / 2],
        doc,
        range,
      };
    },
    points: ({ envelope }) => envelope,
    // Envelope points already have the form that the graph uses, so they pass unchanged in both
    // directions.
    toGraph: (point) => point,
    fromGraph: (point) => point,
    write: (points) => context.set('envelope', points),
  }).el;
}
