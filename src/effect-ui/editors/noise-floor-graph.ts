/*
 * Builds the graph on which the captured noise floor of a channel is shown and edited. Two plots
 * share one container: a notice while the shown channel has no points, and the editable curve once
 * it has some. Points are kept in the effect's values as frequency and level, and are converted to
 * normalized positions for the curve and back again when it writes. The channel comes from a
 * callback and not from the values, so the owner has to call refresh after it changes.
 */
import { roundTo } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import type { ControlScale } from '../../core/ui/controls/control-range';
import { buildElement } from '../../core/ui/element';
import { formatTickHz } from '../../core/ui/plot/frequency-scale';
import { createPlot, drawPlotGrid, drawPlotLine, drawPlotNotice } from '../../core/ui/plot/plot';
import type { hissReduction } from '../../effects/catalogue/hiss-reduction';
import { noiseFloorAt, noiseFloorRange } from '../../effects/noise-floor';
import type { CurvePoint, RangePoint } from '../../effects/params';
import type { EffectDialogContext } from '../editor';
import { type BoundCurve, createBoundCurve } from '../graphs/bound-curve';
import { formatFrequencyText } from '../graphs/frequency-axis';
import { linearFrequencyScale, logFrequencyScale } from '../graphs/graph-scales';

type Values = typeof hissReduction.defaults;

const quarters = [0.25, 0.5, 0.75];
/** The distance of the reduction threshold above the noise floor, in dB. */
const thresholdAboveFloor = 4;

/**
 * Creates a graph with the captured noise floor of a channel, which can be edited, and the threshold of the reduction.
 */
export function createNoiseFloorGraph(
  context: EffectDialogContext<Values>,
  channelShown: () => number,
): BoundCurve {
  // Without a document a rate of 48 kHz is assumed, so the axis ends at 24 kHz.
  const nyquist = (context.doc?.sampleRate ?? 48_000) / 2;
  const logarithmic = logFrequencyScale(nyquist);
  const linear = linearFrequencyScale(nyquist, 1);
  const scaleOf = ({ floorScale }: Values): ControlScale => (floorScale === 1 ? logarithmic : linear);
  // Looked up on each use, because the shown channel can change while the graph exists. Every
  // index other than 1 maps to the left floor.
  const idShown = () => (channelShown() === 1 ? 'floorRight' : 'floorLeft');
  const floorOf = (values: Values) => values[idShown()];

  /** The first point of a noise floor is at 1 Hz, even if the graph begins higher. */
  const fromGraph = ({ t, v }: RangePoint): CurvePoint => ({
    f: t > 0 ? roundTo(scaleOf(context.values).fromNormalized(t), 1) : 1,
    g: v,
  });

  const notice = createPlot('noise-floor', 'Noise floor', (drawing, width, height) => {
    drawPlotGrid(
      drawing,
      width,
      height,
      quarters.map((at) => at * width),
      quarters.map((at) => at * height),
    );
    drawPlotNotice(
      drawing,
      'Automatic: the floor is tracked from the audio as it plays.',
      'Select hiss only and Capture Noise Floor to set and edit it.',
    );
  });
  const curve = createBoundCurve(context, {
    // The channel is part of the key, so the key changes when the other channel is shown, even if
    // the scale stays the same.
    axesKey: ({ floorScale }) => `${idShown()} ${floorScale}`,
    axes(values) {
      const scale = scaleOf(values);
      // Linear ticks are quarters of the axis rounded to whole kHz: at a sample rate of 44.1 kHz,
      // 5512.5, 11,025 and 16,537.5 Hz become 6000, 11,000 and 17,000 Hz.
      const ticks =
        values.floorScale === 1
          ? [100, 1000, 10_000].filter((tick) => tick < nyquist)
          : quarters.map((at) => Math.round((at * nyquist) / 1000) * 1000);
      // Samples a floor at evenly spaced positions from 0 to 1 inclusive. The count must be at
      // least 2, since a count of 1 would divide 0 by 0.
      const levelsAt = (floor: readonly CurvePoint[], count: number) =>
        Float32Array.from({ length: count }, (_, i) =>
          noiseFloorAt(floor, scale.fromNormalized(i / (count - 1))),
        );
      const [min, max] = noiseFloorRange;
      return {
        param: { label: 'Noise floor', min, max, step: 0.1, unit: 'dB' },
        className: 'noise-floor',
        xLabel: (t) => formatFrequencyText(scale.fromNormalized(t)),
        xTicks: ticks.map(scale.toNormalized),
        xTickLabels: ticks.map(formatTickHz),
        yTicks: [-120, -100, -80, -60, -40, -20],
        render: (points, count) => levelsAt(points.map(fromGraph), count),
        overlay(drawing, width, _, yOf) {
          const offset = thresholdAboveFloor + context.values.noiseFloor;
          // Takes about one level for every two pixels: a width of 600 gives 301. The minimum of 2
          // keeps the divisor below above 0 on a very narrow plot.
          const levels = levelsAt(floorOf(context.values), Math.max(2, Math.floor(width / 2) + 1));
          drawPlotLine(
            drawing,
            Array.from(
              levels,
              (level, i) => [(i / (levels.length - 1)) * width, yOf(level + offset)] as const,
            ),
            { color: readCssVar('--hot'), width: 1.5, dash: [4, 3] },
          );
        },
      };
    },
    points: floorOf,
    toGraph: ({ f, g }, values) => ({ t: scaleOf(values).toNormalized(f), v: g }),
    fromGraph,
    write: (points) => context.set(idShown(), points),
  });

  // Keeps exactly one of the two plots visible.
  const show = () => {
    const captured = floorOf(context.values).length > 0;
    notice.el.hidden = captured;
    curve.el.hidden = !captured;
  };
  context.subscribe(show);
  show();
  return {
    el: buildElement('div', notice.el, curve.el),
    // The other channel may have an empty floor, so the choice between notice and curve is made
    // again before the curve is refreshed.
    refresh() {
      show();
      curve.refresh();
    },
  };
}
