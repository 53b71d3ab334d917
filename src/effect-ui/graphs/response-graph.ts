import { readCssVar } from '../../core/ui/colors';
import { minLogFrequency } from '../../core/ui/plot/frequency-scale';
import { createPlot, drawPlotGrid, drawPlotLabel, drawPlotLine, type Plot } from '../../core/ui/plot/plot';
import { createPlotHandles } from '../../core/ui/plot/plot-handles';
import { logFrequencyGrid } from '../../effects/filter-design';
import type { EffectValues, ParamId } from '../../effects/params';
import { type EffectDialogContext, snapshotValues } from '../editor';
import { drawFrequencyGrid, type GraphLine } from './frequency-axis';
import { logFrequencyScale, topFrequency, transpose } from './graph-scales';
import './graphs.css';

/** A handle on the curve, and the parameters that it changes. */
export interface ResponseHandle<Values = EffectValues> {
  readonly label: string;
  /** A letter or two in the handle. */
  readonly text?: string;
  readonly freq: number;
  readonly gain: number;
  readonly enabled?: boolean;
  /** Settings without a parameter are fixed. */
  readonly ids: { readonly [Setting in 'freq' | 'gain' | 'q']?: ParamId<Values> };
  readonly valueText: string;
  readonly title?: string;
}

export interface ResponseGraphOptions<Values = EffectValues> {
  readonly label: string;
  readonly className?: string;
  /** The lowest and highest level on the graph, in dB. */
  span(values: Values): readonly [bottom: number, top: number];
  /** The margin above and below in pixels, so that handles at the ends are not clipped. */
  readonly margin: number;
  /** The vertical grid lines, in Hz. Those above the highest frequency are omitted. */
  readonly frequencies: readonly GraphLine[];
  /** The horizontal grid lines, in dB. */
  levels(span: readonly [bottom: number, top: number]): readonly GraphLine[];
  /** The response at each frequency, in dB. */
  response(values: Values, frequencies: Float64Array, rate: number): ArrayLike<number>;
  handles?(values: Values): readonly ResponseHandle<Values>[];
}

/** The number of frequencies at which the curve is calculated. */
const curvePoints = 320;

/**
 * Creates a graph of an effect's frequency response, with handles for its bands. They are moved by the pointer and the
 * arrow keys; the wheel, and Alt with the arrow keys, change their Q factor.
 */
export function createResponseGraph<Values extends EffectValues>(
  context: EffectDialogContext<Values>,
  options: ResponseGraphOptions<Values>,
): Plot {
  const { margin, handles: handlesOf = () => [] } = options;
  const rate = context.doc?.sampleRate ?? 48_000;
  const top = topFrequency(rate);
  const scale = logFrequencyScale(top);
  const grid = logFrequencyGrid(curvePoints, minLogFrequency, top);

  const plot = createPlot(
    `response-graph ${options.className ?? ''}`,
    options.label,
    (drawing, width, height) => {
      const { values } = context;
      const span = options.span(values);
      const yOf = (level: number) =>
        margin + ((span[1] - level) / (span[1] - span[0])) * (height - 2 * margin);
      const xOf = (frequency: number) => scale.toNormalized(frequency) * width;
      const frequencies = options.frequencies.filter(({ at }) => at < top);
      const levels = options.levels(span);
      const heights = levels.map(({ at }) => yOf(at));
      drawFrequencyGrid(drawing, width, height, frequencies, xOf, heights);
      if (span[0] < 0 && span[1] >= 0) {
        drawPlotGrid(drawing, width, height, [], [yOf(0)], readCssVar('--grid-strong'));
      }
      for (const { at, label } of levels)
        if (label) drawPlotLabel(drawing, label, 3, Math.min(yOf(at) + 2, height - 14));

      const response = options.response(values, grid, rate);
      const clampToPlot = (y: number) => Math.min(height + 2, Math.max(-2, y));
      drawPlotLine(
        drawing,
        Array.from(grid, (_, i) => [(i / (curvePoints - 1)) * width, clampToPlot(yOf(response[i]))] as const),
      );
    },
  );

  const current = (index: number) => handlesOf(context.values)[index];
  const multiply = (id: string | undefined, value: unknown, factor: number) => {
    if (id === undefined) return false;
    context.set(id, Number(value) * factor);
    return true;
  };
  const changeQ = (index: number, factor: number) => {
    const { q } = current(index).ids;
    return multiply(q, q && context.values[q], factor);
  };

  const handles = createPlotHandles(plot, {
    snapshot: () => snapshotValues(context),
    drag(index, x, y) {
      const { ids } = current(index);
      const [bottom, high] = options.span(context.values);
      const height = Math.max(1, plot.el.clientHeight);
      if (ids.freq) context.set(ids.freq, scale.fromNormalized(x));
      if (ids.gain) {
        context.set(ids.gain, high - ((y * height - margin) / (height - 2 * margin)) * (high - bottom));
      }
    },
    key(index, event) {
      const { ids, freq } = current(index);
      const steps = event.shiftKey ? 4 : 1;
      if (event.key === 'ArrowRight') return multiply(ids.freq, freq, transpose(1, steps));
      if (event.key === 'ArrowLeft') return multiply(ids.freq, freq, transpose(1, -steps));
      const up = { ArrowUp: steps, ArrowDown: -steps }[event.key];
      if (!up) return false;
      if (event.altKey && ids.q) return changeQ(index, 1.15 ** up);
      if (!ids.gain) return false;
      context.set(ids.gain, Number(context.values[ids.gain]) + 0.5 * up);
      return true;
    },
    wheel: (index, up) => changeQ(index, up ? 1.1 : 1 / 1.1),
  });

  const show = () => {
    const [bottom, high] = options.span(context.values);
    handles.show(
      handlesOf(context.values).map(({ freq, gain, enabled = true, ...handle }) => {
        const y = (high - Math.min(high, Math.max(bottom, gain))) / (high - bottom);
        return {
          ...handle,
          left: `${scale.toNormalized(freq) * 100}%`,
          top: `calc(${y * 100}% + ${margin - 2 * margin * y}px)`,
          value: Math.round(freq),
          min: minLogFrequency,
          max: top,
          off: !enabled,
        };
      }),
    );
    plot.redraw();
  };
  context.subscribe(show);
  show();
  return plot;
}
