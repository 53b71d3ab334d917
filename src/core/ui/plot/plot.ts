import { oncePerFrame } from '../animation-frames';
import { readCssVar } from '../colors';
import { canvasLabelFont, fitCanvas } from '../crisp-canvas';
import { buildElement } from '../element';
import { PlotLabels, type PlotPoint } from './plot-labels';
import './plot.css';

/** Draws the whole plot, in layout pixels. */
export type DrawPlot = (context: CanvasRenderingContext2D, width: number, height: number) => void;

export interface Plot {
  /** The parent of canvas and layer. */
  readonly el: HTMLElement;
  readonly canvas: HTMLCanvasElement;
  /** A layer over the canvas, for handles. */
  readonly layer: HTMLElement;
  /** Redraws the plot at the next display frame, once for any number of calls. */
  redraw(): void;
}

/**
 * All plots, for "themechange". They are weakly referenced and get no event when their dialog closes: a listener at the
 * window would keep them and their samples in memory.
 */
const plots = new Set<WeakRef<HTMLElement>>();

globalThis.addEventListener?.('themechange', () => {
  for (const plot of plots) {
    const el = plot.deref();
    if (el) el.dispatchEvent(new Event('themechange'));
    else plots.delete(plot);
  }
});

/** The labels of the plots that are currently being drawn. */
const labelsOf = new WeakMap<CanvasRenderingContext2D, PlotLabels>();

/** Creates a graph that is redrawn when its size or the theme changes. It fills the box that its class defines. */
export function createPlot(className: string, label: string, draw: DrawPlot): Plot {
  const canvas = buildElement('canvas', { 'aria-hidden': 'true' });
  const layer = buildElement('div.handles');
  const el = buildElement(
    'div',
    { class: `plot ${className}`, role: 'group', 'aria-label': label },
    canvas,
    layer,
  );
  const context = canvas.getContext('2d')!;
  // Cached, since reading the size while drawing would force a synchronous layout.
  let size = { width: 0, height: 0 };
  const measure = () => {
    size = { width: el.clientWidth, height: el.clientHeight };
  };

  const redraw = oncePerFrame(() => {
    if (size.width === 0 || size.height === 0) measure();
    const { width, height } = size;
    if (width === 0 || height === 0) return;
    const ratio = window.devicePixelRatio;
    fitCanvas(canvas, width, height, ratio);
    context.setTransform(ratio, 0, 0, ratio, 0, 0);
    context.clearRect(0, 0, width, height);
    context.font = canvasLabelFont;
    const labels = new PlotLabels(context);
    labelsOf.set(context, labels);
    draw(context, width, height);
    labelsOf.delete(context);
    labels.draw();
  });

  // The observer also reports the initial size, in which the plot is drawn already.
  new ResizeObserver(() => {
    const { width, height } = size;
    measure();
    if (size.width !== width || size.height !== height) redraw();
  }).observe(el);
  el.addEventListener('themechange', redraw);
  plots.add(new WeakRef(el));
  return { el, canvas, layer, redraw };
}

/** Draws thin grid lines across the plot. They are snapped to device pixels, so that all are equally sharp. */
export function drawPlotGrid(
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
  xs: Iterable<number>,
  ys: Iterable<number>,
  color = readCssVar('--grid'),
): void {
  const ratio = context.getTransform().a || 1;
  const hairline = Math.max(1, Math.floor(ratio)) / ratio;
  const snap = (position: number) => Math.floor(position * ratio) / ratio;
  context.fillStyle = color;
  for (const x of xs) context.fillRect(snap(x), 0, hairline, height);
  for (const y of ys) context.fillRect(0, snap(y), width, hairline);
}

/** Draws a label in a faint colour, whose top is at `y`. Within a plot, it is moved if a curve crosses it. */
export function drawPlotLabel(
  context: CanvasRenderingContext2D,
  text: string,
  x: number,
  y: number,
  align: CanvasTextAlign = 'left',
): void {
  const label = { text, x, y, align };
  const labels = labelsOf.get(context);
  if (labels) labels.add(label);
  else new PlotLabels(context).add(label).draw();
}

/** Writes a notice in the upper left corner of an empty plot, with line breaks. */
export function drawPlotNotice(context: CanvasRenderingContext2D, ...lines: readonly string[]): void {
  context.fillStyle = readCssVar('--text-dim');
  context.textAlign = 'left';
  context.textBaseline = 'top';
  const room = context.canvas.width / context.getTransform().a - 16;
  let y = 8;
  for (const line of lines) {
    let text = '';
    for (const word of line.split(' ')) {
      const longer = text ? `${text} ${word}` : word;
      if (text && context.measureText(longer).width > room) {
        context.fillText(text, 8, y);
        y += 18;
        text = word;
      } else {
        text = longer;
      }
    }
    context.fillText(text, 8, y);
    y += 18;
  }
}

export interface LineStyle {
  /** Default: the colour of waveforms. */
  color?: string;
  /** Default 2. */
  width?: number;
  /** The lengths of dashes and gaps. Labels only avoid solid lines. */
  dash?: readonly number[];
  /** Whether the line moves with the audio. Labels don't avoid it, since they would move all the time. */
  animated?: boolean;
}

/** Draws a line through points. Invalid points interrupt it. */
export function drawPlotLine(
  context: CanvasRenderingContext2D,
  points: readonly PlotPoint[],
  { color = readCssVar('--wave'), width = 2, dash = [], animated = false }: LineStyle = {},
): void {
  if (!animated && dash.length === 0) labelsOf.get(context)?.avoid(points);
  context.beginPath();
  let isConnected = false;
  for (const [x, y] of points) {
    const isValid = Number.isFinite(y);
    if (isValid && isConnected) context.lineTo(x, y);
    else if (isValid) context.moveTo(x, y);
    isConnected = isValid;
  }
  context.strokeStyle = color;
  context.lineWidth = width;
  context.lineJoin = 'round';
  context.setLineDash([...dash]);
  context.stroke();
  context.setLineDash([]);
}

/** Draws the diagonal of unity gain, from the height of the lowest level to that of the highest. */
export function drawUnityLine(
  context: CanvasRenderingContext2D,
  width: number,
  lowest: number,
  highest: number,
): void {
  const line: PlotPoint[] = [
    [0, lowest],
    [width, highest],
  ];
  drawPlotLine(context, line, { color: readCssVar('--grid-strong'), width: 1, dash: [3, 3] });
}
