/*
 * Edits the waveshaping curve of one half-wave as a graph with a caption, a reset button and a
 * choice of the curve. Levels are stored as points in dB, and the axis converts them to graph
 * positions and back. An edit goes through `write`, which restores the points below the visible
 * range before it stores the curve. A second, thin line shows the effective output when drive or
 * smoothing make it differ from the points.
 */
import { dbToGain } from '../../core/decibels';
import { roundTo } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { drawPlotLine, drawUnityLine } from '../../core/ui/plot/plot';
import type { TransferPoint } from '../../effects/params';
import type { EffectDialogContext } from '../editor';
import { enableWhen, fxGroup, paramControls, valueReadout, watchValues } from '../form/bound-controls';
import { createBoundCurve } from '../graphs/bound-curve';
import type { EnvelopeEditorOptions } from '../graphs/envelope-editor';
import {
  anchorCurve,
  type DistortionCurve,
  type DistortionSide,
  type DistortionValues,
  distortionAxis,
  distortionCurveFor,
  distortionFloorDb,
  distortionShape,
  distortionShapeDb,
  drawnCurveAt,
  drawnCurveId,
  drawnCurveShape,
  levelToValue,
  softSaturate,
  valueToLevel,
  withHiddenPoints,
} from './distortion-shapes';

/** The number of levels at which the effective curve is calculated. */
const curvePoints = 161;

/**
 * Creates the editor for the waveshaping curve of one half-wave. A built-in curve becomes a drawn one when a point is
 * moved.
 */
export function createDistortionCurveEditor(
  context: EffectDialogContext<DistortionValues>,
  side: DistortionSide,
): HTMLElement {
  const title = side === 'positive' ? 'Positive' : 'Negative';
  const other = side === 'positive' ? 'negative' : 'positive';
  // Looked up anew on each call, because every change replaces the record of values.
  const current = () => distortionCurveFor(context.values, side);
  // A linked negative side has no visible curve of its own, so editing it first ends the link.
  // Editing the positive side keeps the link, and the negative one follows.
  const unlink = () => side === 'negative' && context.values.symmetric && context.set('symmetric', false);

  const write = (shown: readonly TransferPoint[]) => {
    // Must be read before `unlink`. Afterwards the negative side would yield its own stored curve
    // and not the mirrored one that the user has just edited.
    const before = current();
    const points = withHiddenPoints(shown, before.points, distortionAxis(context.values));
    unlink();
    context.set(drawnCurveId(side), points);
    context.set(side, drawnCurveShape);
    // The points of a built-in curve include the drive.
    const bothDrawn = context.values.symmetric || distortionCurveFor(context.values, other).drawn;
    // Drive would otherwise count twice, once in the points and once before them. It stays if the
    // other half-wave still has a built-in curve, because that one depends on it.
    if (!before.drawn && bothDrawn) context.set('drive', 0);
  };
  const { el: curve } = createBoundCurve(context, {
    axesKey: (values) => distortionAxis(values).key,
    axes: (values) => createAxes(context, side, values),
    points: (values) => anchorCurve(distortionCurveFor(values, side).points, distortionAxis(values)),
    // With a range of -48 dB, an input of -12 dB lies at t = 1 - 12 / 48 = 0.75. The vertical
    // value runs from the axis minimum to its maximum, here -48 to 0, so -12 dB stays -12.
    toGraph({ x, y }, values) {
      const axis = distortionAxis(values);
      return { t: axis.toNormalized(x), v: levelToValue(axis, y) };
    },
    fromGraph({ t, v }, values) {
      const axis = distortionAxis(values);
      return { x: roundTo(axis.fromNormalized(t), 1), y: roundTo(valueToLevel(axis, v), 1) };
    },
    write,
  });
  watchValues(context, () => curve.classList.toggle('mirrored', current().mirrored));

  const caption = valueReadout(
    context,
    ({ drive }) => {
      // Mirroring is tested first, since `drawn` then describes the positive curve.
      const { mirrored, drawn } = current();
      if (mirrored) return 'Mirrors the positive curve';
      if (!drawn) return 'Drag a point to draw your own curve';
      if (drive === 0) return 'Drawn curve';
      return `Drawn curve; the drive adds ${drive.toFixed(1)} dB before it (thin line)`;
    },
    'note',
  );
  const reset = buildIconButton('rotate-ccw', `Reset the ${side} curve`, {
    title: `Reset the ${side} curve to a straight line`,
    onclick() {
      unlink();
      // Two points suffice for a straight line, because levels between them are interpolated:
      // output equals input from the floor up to 0 dB.
      context.set(drawnCurveId(side), [
        { x: distortionFloorDb, y: distortionFloorDb },
        { x: 0, y: 0 },
      ]);
      context.set(side, drawnCurveShape);
    },
  });
  return fxGroup(
    title,
    curve,
    buildElement('div.distortion-caption', caption, reset),
    enableWhen(
      context,
      paramControls(context, [side], { labels: { [side]: 'Curve' } }),
      ({ symmetric }) => side === 'positive' || !symmetric,
    ),
  );
}

function createAxes(
  context: EffectDialogContext<DistortionValues>,
  side: DistortionSide,
  values: DistortionValues,
): Omit<EnvelopeEditorOptions, 'value' | 'onChange'> {
  const axis = distortionAxis(values);
  const { min, max } = axis.param;
  const toValue = (level: number) => levelToValue(axis, level);
  return {
    param: { ...axis.param, label: side === 'positive' ? 'Positive curve' : 'Negative curve' },
    className: 'distortion-curve',
    xLabel: (t) => `${axis.text(axis.fromNormalized(t))} in`,
    pointText: ({ t, v }) =>
      `In ${axis.text(axis.fromNormalized(t))}, out ${axis.text(valueToLevel(axis, v))}`,
    xTicks: axis.ticks.map(({ at }) => axis.toNormalized(at)),
    xTickLabels: axis.ticks.map(({ label }) => label),
    yTicks: axis.ticks.map(({ at }) => toValue(at)),
    // Spreads `count` samples evenly over the axis, both ends included. Levels below the floor are
    // raised to it before they are converted.
    render(_, count) {
      const { points } = distortionCurveFor(context.values, side);
      return Float32Array.from({ length: count }, (_, i) =>
        toValue(Math.max(distortionFloorDb, drawnCurveAt(points, axis.fromNormalized(i / (count - 1))))),
      );
    },
    underlay: (drawing, width, _, yOf) => drawUnityLine(drawing, width, yOf(min), yOf(max)),
    // Takes the values from the context at the time of drawing, so that a new drive or smoothing
    // shows even though `axis` was made from an earlier record.
    overlay(drawing, width, _, yOf) {
      const { values: current } = context;
      const curve = distortionCurveFor(current, side);
      const line = Array.from({ length: curvePoints }, (_, i) => {
        const at = i / (curvePoints - 1);
        const input = axis.fromNormalized(at);
        const output = toValue(outputLevel(curve, current, input));
        return { at, output, drawn: toValue(drawnCurveAt(curve.points, input)) };
      });
      // The line is left out if it stays within 1% of the axis from the drawn curve throughout,
      // which is 0.48 dB for a range of 48 dB.
      if (line.every(({ drawn, output }) => Math.abs(output - drawn) < (max - min) / 100)) return;
      drawing.globalAlpha = 0.7;
      drawPlotLine(
        drawing,
        line.map(({ at, output }) => [at * width, yOf(output)] as const),
        { color: readCssVar('--hot'), width: 1.5 },
      );
      // Restores the opacity, which would otherwise also apply to whatever is drawn next.
      drawing.globalAlpha = 1;
    },
  };
}

/** The effective output for an input level, in dB, including drive and smoothing. */
function outputLevel(
  { kind, drawn, points }: DistortionCurve,
  { drive, curveSmoothing }: DistortionValues,
  input: number,
): number {
  // Drive shifts the input before the curve: -20 dB with a drive of 6 is looked up at -14 dB.
  const level = input + drive;
  const driven = dbToGain(level);
  const shaped = drawn ? dbToGain(drawnCurveAt(points, level)) : distortionShape(kind, driven);
  // Smoothing blends linearly towards soft saturation: 0 keeps the curve, 50 lies halfway and 100
  // replaces it.
  const smoothed = shaped + (softSaturate(driven) - shaped) * (curveSmoothing / 100);
  // The sine curve turns negative for amplitudes between 2 and 4, and a level in dB needs the
  // magnitude.
  return distortionShapeDb(Math.abs(smoothed));
}
