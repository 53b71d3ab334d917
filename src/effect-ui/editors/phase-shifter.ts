/*
 * Builds the dialog for a phase curve over frequency, with a graph, a reset button and the
 * remaining parameters. Curve points are stored as a frequency and a shift in degrees, and the
 * graph converts them to horizontal positions and back according to the chosen scale. The scale
 * and the range together form the key of the axes, so editing the curve alone leaves the key
 * unchanged.
 */
import { roundTo } from '../../core/numbers';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { formatTickHz } from '../../core/ui/plot/frequency-scale';
import {
  graphicPhaseShifter,
  phaseCurveFrequency,
  phaseCurveX,
} from '../../effects/catalogue/graphic-phase-shifter';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { fxBar, paramCheckbox, paramControls, paramRadios } from '../form/bound-controls';
import { createBoundCurve } from '../graphs/bound-curve';
import { formatFrequencyText } from '../graphs/frequency-axis';
import './phase-shifter.css';

type Values = typeof graphicPhaseShifter.defaults;

/** An editable curve of the phase shift over frequency. */
export const createPhaseShifterEditor = defineEffectEditor(graphicPhaseShifter, { hides: true }, (context) =>
  buildElement(
    'div.fx-column',
    createPhaseCurveGraph(context),
    fxBar(
      paramCheckbox(context, 'spline'),
      buildElement('span.spacer'),
      buildIconButton('rotate-ccw', 'Reset the phase curve', {
        // Resets to a copy, so that later changes to the curve cannot reach the shared default.
        onclick: () => context.set('curve', structuredClone(graphicPhaseShifter.defaults.curve)),
      }),
    ),
    paramRadios(context, 'scale', { label: 'Frequency Scale' }),
    paramRadios(context, 'range', { label: 'Range' }),
    paramControls(context, ['channel', 'fftSize']),
  ),
);

export function createPhaseCurveGraph(context: EffectDialogContext<Values>): HTMLElement {
  const isLogarithmic = ({ scale }: Values) => scale !== 1;
  const maxShiftOf = ({ range }: Values) => (range === 360 ? 360 : 180);
  // Reads the scale at the time of the call, so labels and edited points use the current choice.
  const frequencyAt = (t: number) => phaseCurveFrequency(t, isLogarithmic(context.values));
  return createBoundCurve(context, {
    axesKey: (values) => `${isLogarithmic(values)} ${maxShiftOf(values)}`,
    axes(values) {
      const logarithmic = isLogarithmic(values);
      // The vertical axis is symmetrical around 0, with grid lines at quarters of this limit: for
      // 180 they are at -135, -90, -45, 0, 45, 90 and 135 degrees.
      const maxShift = maxShiftOf(values);
      const ticks = logarithmic ? [100, 1000, 10_000] : [5000, 10_000, 15_000];
      return {
        param: { label: 'Phase shift', min: -maxShift, max: maxShift, step: 1, unit: 'deg' },
        className: 'phase-curve',
        xLabel: (t) => formatFrequencyText(frequencyAt(t)),
        pointText: ({ t, v }) => `${formatFrequencyText(frequencyAt(t))}: ${Math.round(v)} deg`,
        xTicks: ticks.map((tick) => phaseCurveX(tick, logarithmic)),
        xTickLabels: ticks.map(formatTickHz),
        yTicks: [-3, -2, -1, 0, 1, 2, 3].map((quarter) => (quarter * maxShift) / 4),
      };
    },
    points: ({ curve }) => curve,
    toGraph: ({ f, g }, values) => ({ t: phaseCurveX(f, isLogarithmic(values)), v: g }),
    // The shift is stored in whole degrees, in line with the step of 1 on the axis: 44.6 becomes
    // 45.
    fromGraph: ({ t, v }) => ({ f: roundTo(frequencyAt(t), 1), g: Math.round(v) }),
    write: (points) => context.set('curve', points),
  }).el;
}
