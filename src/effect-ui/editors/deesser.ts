/*
 * Shows the sibilance band and threshold on a frequency graph, beside a meter of the gain
 * reduction. The standard form stays, since no parameters are hidden. Measurements during playback
 * go straight to the meter, whereas changed values redraw the graph, which reads them from the
 * context while drawing.
 */
import { clamp } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { createLevelMeter } from '../../core/ui/controls/level-meter';
import { createPlot, drawPlotLine } from '../../core/ui/plot/plot';
import { deesser } from '../../effects/catalogue/deesser';
import { formatParam } from '../../effects/param-text';
import { defineEffectEditor } from '../editor';
import { fxBeside, paramOf } from '../form/bound-controls';
import { drawDbFrequencyGrid } from '../graphs/frequency-axis';
import { createFrequencyHandles } from '../graphs/frequency-handles';
import { logFrequencyScale } from '../graphs/graph-scales';

/** The lowest level of the graph, in dB. */
const floor = -120;

/** The detection band on a graph, and the gain reduction. */
export const createDeesserView = defineEffectEditor(deesser, {}, (context) => {
  const meter = createLevelMeter({ label: 'Reduction', kind: 'gr', vertical: true });
  context.onReadout((readout) => meter.set(readout[0]));

  const scale = logFrequencyScale();
  const plot = createPlot('sibilance-band', 'Sibilance band', (drawing, width, height) => {
    const { mode, frequency, bandwidth, threshold } = context.values;
    const yOf = drawDbFrequencyGrid(drawing, width, height, { bottom: floor });
    // The edges lie half a bandwidth away in Hz, before the logarithmic mapping: 6000 Hz with a
    // bandwidth of 2000 gives 5000 and 7000, which are not equally far from the centre on screen.
    const [left, right] = [-1, 1].map(
      (side) => scale.toNormalized(frequency + (side * bandwidth) / 2) * width,
    );
    drawing.fillStyle = readCssVar('--accent-soft');
    drawing.fillRect(left, 0, right - left, height);
    drawing.fillStyle = readCssVar('--accent');
    for (const x of [left, right]) drawing.fillRect(Math.round(x), 0, 1, height);
    // The half pixel puts the one-pixel line in the middle of a pixel row, which keeps it sharp.
    const y = Math.round(yOf(threshold)) + 0.5;
    // In mode 1 the threshold line spans just the band, otherwise the whole width.
    const [from, to] = mode === 1 ? [left, right] : [0, width];
    const line = [
      [from, y],
      [to, y],
    ] as const;
    drawPlotLine(drawing, line, { color: readCssVar('--envelope-vol'), width: 1, dash: [4, 3] });
  });
  createFrequencyHandles(context, plot, [
    {
      id: 'frequency',
      label: 'Center frequency',
      // The handle follows the threshold: 0 dB gives 0, -30 dB gives 0.25 and the floor gives 1.
      yOf: ({ threshold }) => clamp(threshold / floor, 0, 1),
      text: ({ frequency }) => formatParam(paramOf(context, 'frequency'), frequency),
    },
  ]);
  context.subscribe(plot.redraw);
  return fxBeside(meter.el, plot.el, { wide: plot.el });
});
