/*
 * Draws the response of the designed filter as level, phase or group delay, with draggable cutoff
 * handles on the curve and a line of text on the slope. The effect values live in the context,
 * while the chosen view is local to the editor. Both feed currentResponse, which designs the
 * filter once per change and serves the plot as well as the handles. A change of values redraws
 * through subscriptions, but a change of view has to refresh handles and plot by hand. When the
 * order is derived from the slope, the editor writes it back into the values.
 */
import { clamp } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { buildElement, setText } from '../../core/ui/element';
import { minLogFrequency } from '../../core/ui/plot/frequency-scale';
import { createPlot, drawPlotLabel, drawPlotLine } from '../../core/ui/plot/plot';
import { scientificFilter } from '../../effects/catalogue/scientific-filter';
import {
  designScientificFilter,
  filterMode,
  logFrequencyGrid,
  minimumFilterOrder,
  narrowestTransition,
} from '../../effects/filter-design';
import { defineEffectEditor } from '../editor';
import { watchValues } from '../form/bound-controls';
import { drawFrequencyGrid, frequencyGridTicks } from '../graphs/frequency-axis';
import { createFrequencyHandles } from '../graphs/frequency-handles';
import { logFrequencyScale, topFrequency } from '../graphs/graph-scales';
import {
  type ScientificResponse,
  type ScientificView,
  scientificResponse,
  scientificViews,
} from './scientific-response';
import './scientific-filter.css';

type Values = typeof scientificFilter.defaults;

const curvePoints = 360;
/**
 * Counts the editors created so far. Radio buttons with the same name form one group, so two
 * editors sharing a name would uncheck each other's view.
 */
let groupCount = 0;

/** A graph of level, phase or group delay, and a summary of the design. */
export const createScientificFilterView = defineEffectEditor(scientificFilter, {}, (context) => {
  // Without a document the graph is drawn as for 48 kHz.
  const rate = context.doc?.sampleRate ?? 48_000;
  const top = topFrequency(rate);
  const scale = logFrequencyScale(top);
  // The points are spaced evenly on the logarithmic axis, so an index divided by curvePoints - 1
  // is also a horizontal position. The drawing and curveYAt both rely on this.
  const grid = logFrequencyGrid(curvePoints, minLogFrequency, top);
  const lines = frequencyGridTicks(top, 50);
  let view: ScientificView = 'db';

  let computed: { values: Values; view: ScientificView; response: ScientificResponse } | undefined;
  /** The current response, which is cached for drawing and handles. */
  const currentResponse = () => {
    const { values } = context;
    // The values are compared by identity, not by content. The cache therefore holds only as long
    // as a change gives the context a new values object; changing the old one in place would leave
    // a stale curve.
    if (computed?.values !== values || computed.view !== view) {
      const sections = designScientificFilter(values, rate);
      const response = scientificResponse(view, sections, grid, rate, values.gain);
      computed = { values, view, response };
    }
    return computed.response;
  };

  const plot = createPlot('scientific-response', 'Filter response', (drawing, width, height) => {
    const response = currentResponse();
    const xOf = (frequency: number) => scale.toNormalized(frequency) * width;
    const yOf = (value: number) => ((response.top - value) / (response.top - response.bottom)) * height;
    // Counts the lines strictly between the edges. From 10 to -60 dB in steps of 10 there are 7
    // intervals and so 6 lines, from 0 to -50. The small subtraction keeps a quotient just above a
    // whole number, caused by rounding, from adding a line at the bottom edge.
    const count = Math.ceil((response.top - response.bottom) / response.step - 1e-9) - 1;
    const levels = Array.from({ length: count }, (_, i) => response.top - response.step * (i + 1));
    drawFrequencyGrid(drawing, width, height, lines, xOf, levels.map(yOf));
    levels.forEach((level, i) => {
      // Cuts off rounding errors: with a top of 2 and a step of 0.4 the third level comes out as
      // 0.7999999999999998 and is shown as 0.8.
      const text = String(Number(level.toPrecision(3)));
      if (i % 2 === 0) drawPlotLabel(drawing, text, width - 4, yOf(level) + 2, 'right');
    });

    const points: [number, number][] = [];
    response.values.forEach((value, i) => {
      // Interrupts the line where the phase wraps around.
      if (view === 'phase' && Math.abs(value - response.values[i - 1]) > 180) points.push([0, Number.NaN]);
      // Values off the scale run just outside the edge, where the line is out of sight but still
      // connected. Values that are not finite leave a gap instead.
      const y = Number.isFinite(value) ? clamp(yOf(value), -2, height + 2) : Number.NaN;
      points.push([(i / (curvePoints - 1)) * width, y]);
    });
    drawPlotLine(drawing, points, {
      color: readCssVar(scientificViews.find(({ id }) => id === view)!.color),
    });
  });
  /** The vertical position on the curve from 0 to 1, within the visible part of the graph. */
  const curveYAt = (frequency: unknown) => {
    const { values, top: highest, bottom } = currentResponse();
    const value = values[Math.round(scale.toNormalized(Number(frequency)) * (curvePoints - 1))];
    // If the value is not a number, the fallback of 0 applies, which the clamp turns into 0.03. On
    // the level view, -25 dB gives (10 + 25) / 70 = 0.5, the middle of the graph.
    return clamp((highest - value) / (highest - bottom) || 0, 0.03, 0.97);
  };
  const showHandles = createFrequencyHandles(
    context,
    plot,
    [
      { id: 'cutoff', label: 'Cutoff', yOf: ({ cutoff }) => curveYAt(cutoff) },
      {
        id: 'highCutoff',
        label: 'High cutoff',
        yOf: ({ highCutoff }) => curveYAt(highCutoff),
        // Depends on the numbering of the modes: those below bandPass have a single cutoff, so the
        // second handle would have nothing to set.
        hidden: ({ mode }) => mode < filterMode.bandPass,
      },
    ],
    top,
  );
  context.subscribe(plot.redraw);

  const name = `response-view-${++groupCount}`;
  const views = buildElement(
    'div.fx-bar.response-views',
    { role: 'radiogroup', 'aria-label': 'Response view' },
    scientificViews.map(({ id, label, color }) =>
      buildElement(
        'label.check',
        buildElement('input', {
          type: 'radio',
          name,
          checked: id === view,
          onchange: () => {
            // The view must change first, since the handles and the plot both read it. It is not
            // one of the effect values, so no subscriber hears of it.
            view = id;
            showHandles();
            plot.redraw();
          },
        }),
        buildElement('span.swatch', { style: { background: `var(${color})` } }),
        label,
      ),
    ),
  );

  const design = buildElement('p.graph-status', { role: 'status' });
  watchValues(context, (values) => {
    if (values.designBy === 1) {
      // The order follows from the requested slope here. The comparison below ends the recursion:
      // once the stored order matches, nothing more is set and the text is written.
      const { order } = minimumFilterOrder(values, rate);
      // The change calls this function again, with the right order.
      if (order !== values.order) {
        context.set('order', order);
        return;
      }
    }
    const text = describeDesign(values, rate);
    setText(design, text);
  });
  return buildElement('div.scientific-filter', views, plot.el, design);
});

/** Describes the slope of the filter, and whether it reaches the requested one. */
function describeDesign(values: Values, rate: number): string {
  const attenuation = `${values.stopAtten} dB`;
  if (values.designBy === 1) {
    const { order, met } = minimumFilterOrder(values, rate);
    const width = `${Math.round(values.transition)} Hz`;
    return met
      ? `Order ${order} is down ${attenuation} within ${width}`
      : `Even order ${order}, the steepest, is not down ${attenuation} within ${width}`;
  }
  const order = values.order;
  const width = narrowestTransition(values, rate);
  // The result is null when no width within the band reaches the attenuation. Otherwise widths
  // under 100 Hz keep one decimal, so 42.37 becomes 42.4, and larger ones are rounded to whole
  // hertz.
  if (width === null) return `Order ${order} does not reach ${attenuation} of attenuation in the audio band`;
  return `Order ${order} is down ${attenuation} within ${width < 100 ? width.toFixed(1) : Math.round(width)} Hz`;
}
