import { clamp, roundTo } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { formatTickHz, linearFrequencyGrid } from '../../core/ui/plot/frequency-scale';
import { createPlot, drawPlotLabel, drawPlotLine, drawPlotNotice } from '../../core/ui/plot/plot';
import { createPlotHandles } from '../../core/ui/plot/plot-handles';
import { relativePosition } from '../../core/ui/plot/track-pointer';
import type { noiseReduction } from '../../effects/catalogue/noise-reduction';
import { curveGainAt } from '../../effects/filter-design';
import type { NoisePrint } from '../../effects/noise-print';
import type { CurvePoint } from '../../effects/params';
import { type EffectDialogContext, snapshotValues } from '../editor';
import { drawFrequencyGrid, formatFrequencyText, frequencyGridTicks } from '../graphs/frequency-axis';
import { linearFrequencyScale, logFrequencyScale, transpose } from '../graphs/graph-scales';
import { noisePrintLevels, type PrintLevels } from './print-levels';

/** The view settings of the graph. */
export interface ThresholdView {
  logarithmic: boolean;
  channel: number;
}

/** The range of the threshold relative to the noise, in dB. */
const thresholdPointRange = [-30, 30] as const;
/** The level that the graph assumes without a noise print, in dB. */
const missingPrintLevelDb = -80;
const curvePoints = 241;
/** The minimum ratio between the frequencies of two points. */
const minRatio = 1.01;
/** Clicks closer than this to a point, in octaves, don't add another one. */
const minClickOctaves = 0.05;
/** The margin above and below in pixels, so that handles at the ends are not clipped. */
const margin = 6;

/**
 * Creates a graph with the noise print and the threshold of the reduction. Raising a point of the threshold increases
 * the reduction in its region, and lowering it preserves more.
 */
export function createThresholdCurveGraph(
  context: EffectDialogContext<typeof noiseReduction.defaults>,
  view: ThresholdView,
) {
  const { doc } = context;
  const nyquist = (doc?.sampleRate ?? 48_000) / 2;
  const scales = { logarithmic: logFrequencyScale(nyquist), linear: linearFrequencyScale(nyquist) };
  const scale = () => (view.logarithmic ? scales.logarithmic : scales.linear);

  let cached: { print: NoisePrint; channel: number; levels: PrintLevels; bottom: number } | undefined;
  /** The levels of the noise print and the lowest level on the graph, which are cached. */
  const measuredPrint = () => {
    const print = doc?.noisePrint;
    if (!print) return undefined;
    if (cached?.print !== print || cached.channel !== view.channel) {
      const levels = noisePrintLevels(print, view.channel);
      const lowest = levels.raw.reduce((low, level) => (level > -200 ? Math.min(low, level) : low), 0);
      const bottom = clamp(Math.floor((lowest - 10) / 20) * 20, -160, -60);
      cached = { print, channel: view.channel, levels, bottom };
    }
    return cached;
  };
  const bottomLevel = () => measuredPrint()?.bottom ?? -120;
  const printLevelAt = (frequency: number) => {
    const { print, levels } = measuredPrint() ?? {};
    if (!print || !levels) return missingPrintLevelDb;
    const bin = Math.round((frequency / print.rate) * print.fftSize);
    return levels.smooth[clamp(bin, 0, levels.smooth.length - 1)];
  };
  const points = () => context.values.curve.toSorted((a, b) => a.f - b.f);
  const write = (changed: readonly CurvePoint[]) =>
    context.set(
      'curve',
      changed
        .map(({ f, g }) => ({ f: roundTo(f, 1), g: roundTo(clamp(g, ...thresholdPointRange), 1) }))
        .sort((a, b) => a.f - b.f),
    );

  const plot = createPlot(
    'threshold-curve',
    'Noise print and reduction threshold',
    (drawing, width, height) => {
      const bottom = bottomLevel();
      const xOf = (frequency: number) => scale().toNormalized(frequency) * width;
      const yOf = (level: number) => margin + (level / bottom) * (height - 2 * margin);
      const frequencies = frequencyLines(nyquist, view.logarithmic);
      const levels = Array.from({ length: -bottom / 20 - 1 }, (_, i) => bottom + 20 * (i + 1));
      drawFrequencyGrid(drawing, width, height, frequencies, xOf, levels.map(yOf));
      for (const level of levels) drawPlotLabel(drawing, `${level} dB`, 3, yOf(level) + 2);
      const shown = measuredPrint();
      if (shown) {
        drawPrint(drawing, shown.print, shown.levels.raw, width, xOf, yOf);
      } else {
        drawPlotNotice(drawing, 'No noise print yet: select noise only and capture one.');
      }
      const curve = points();
      drawPlotLine(
        drawing,
        Array.from({ length: curvePoints }, (_, i) => {
          const at = i / (curvePoints - 1);
          const frequency = scale().fromNormalized(at);
          const level = printLevelAt(frequency) + curveGainAt(curve, frequency);
          return [at * width, clamp(yOf(level), 0, height)] as const;
        }),
        { color: readCssVar('--hot') },
      );
    },
  );
  plot.el.title =
    'Click to add a threshold point; drag points up to reduce that region harder, down to spare it.';

  const levelAt = (y: number) => {
    const height = Math.max(2 * margin + 1, plot.el.clientHeight);
    return ((y * height - margin) / (height - 2 * margin)) * bottomLevel();
  };
  const isInner = (index: number) => index > 0 && index < points().length - 1;
  /** Moves a point. Both ends of the curve keep their frequencies. */
  const move = (index: number, frequency: number, gainAt: (frequency: number) => number) => {
    const curve = points();
    const f = isInner(index)
      ? clamp(frequency, curve[index - 1].f * minRatio, curve[index + 1].f / minRatio)
      : curve[index].f;
    write(curve.with(index, { f, g: gainAt(f) }));
  };
  const remove = (index: number) => {
    if (!isInner(index)) return;
    write(points().toSpliced(index, 1));
    handles.focus(Math.min(index, points().length - 1));
  };

  const handles = createPlotHandles(plot, {
    snapshot: () => snapshotValues(context),
    drag: (index, x, y) => move(index, scale().fromNormalized(x), (f) => levelAt(y) - printLevelAt(f)),
    doubleClick: remove,
    key(index, { key, shiftKey }) {
      const { f, g } = points()[index];
      const steps = shiftKey ? 5 : 1;
      if (key === 'ArrowUp') move(index, f, () => g + steps);
      else if (key === 'ArrowDown') move(index, f, () => g - steps);
      else if (key === 'ArrowRight') move(index, transpose(f, steps), () => g);
      else if (key === 'ArrowLeft') move(index, transpose(f, -steps), () => g);
      else if (key === 'Delete' || key === 'Backspace') remove(index);
      else return false;
      return true;
    },
  });
  // Keeps the focus on the current point.
  plot.el.addEventListener('mousedown', (event) => event.preventDefault());
  plot.el.addEventListener('click', (event) => {
    if ((event.target as Element).closest('button')) return;
    const [x, y] = relativePosition(plot.el, event);
    const f = scale().fromNormalized(x);
    const curve = points();
    if (curve.some((point) => Math.abs(Math.log2(point.f / f)) < minClickOctaves)) return;
    write([...curve, { f, g: levelAt(y) - printLevelAt(f) }]);
    handles.focus(points().findIndex((point) => point.f === roundTo(f, 1)));
  });

  const refresh = () => {
    const bottom = bottomLevel();
    handles.show(
      points().map(({ f, g }, i) => {
        const y = clamp((printLevelAt(f) + g) / bottom, 0, 1);
        const valueText = `${formatFrequencyText(f)}: threshold ${g > 0 ? '+' : ''}${g.toFixed(1)} dB`;
        return {
          label: `Threshold point ${i + 1}`,
          left: `${scale().toNormalized(f) * 100}%`,
          top: `calc(${y * 100}% + ${margin - 2 * margin * y}px)`,
          value: g,
          min: thresholdPointRange[0],
          max: thresholdPointRange[1],
          valueText,
          title: `${valueText}. Drag or use the arrow keys; double-click or Delete removes a point.`,
        };
      }),
    );
    plot.redraw();
  };
  context.subscribe(refresh);
  refresh();
  return { el: plot.el, refresh };
}

function frequencyLines(nyquist: number, logarithmic: boolean) {
  if (logarithmic) return frequencyGridTicks(nyquist).filter(({ at }) => at > 30);
  return linearFrequencyGrid(nyquist).map((at, i) => ({
    at,
    label: i % 2 === 1 ? formatTickHz(at) : undefined,
  }));
}

/** Draws a dot for each bin, or for every few bins if there are too many. */
function drawPrint(
  drawing: CanvasRenderingContext2D,
  { rate, fftSize }: NoisePrint,
  levels: Float32Array,
  width: number,
  xOf: (frequency: number) => number,
  yOf: (level: number) => number,
): void {
  const step = Math.max(1, Math.floor(levels.length / (2 * width)));
  drawing.fillStyle = readCssVar('--wave');
  for (let bin = 1; bin < levels.length; bin += step) {
    drawing.fillRect(xOf((bin * rate) / fftSize) - 0.75, yOf(levels[bin]) - 0.75, 1.5, 1.5);
  }
}
