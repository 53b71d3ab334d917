import { readCssVar } from '../colors';
import { canvasLabelFont, fitCanvas } from '../crisp-canvas';
import { buildElement } from '../element';
import { oncePerFrame } from '../frames';
import { PlotLabels, type PlotPoint } from './plot-labels';
import './plot.css';

/** Draws the whole plot, in layout pixels. */
export type DrawPlot = (context: CanvasRenderingContext2D, width: number, height: number) => void;

export interface Plot {
  /** The group that holds both. */
  readonly el: HTMLElement;
  readonly canvas: HTMLCanvasElement;
  /** Lies over the canvas, for handles. */
  readonly layer: HTMLElement;
  /** Draws at the next display frame, however often it is called before. */
  redraw(): void;
}

/**
 * Plots live as long as their dialog, and nobody tells them that it closed. A listener of their own at the window would
 * keep them, and the samples that they draw, for as long as the page is open.
 */
const plots = new Set<WeakRef<HTMLElement>>();

globalThis.addEventListener?.('themechange', () => {
  for (const plot of plots) {
    const el = plot.deref();
    if (el) el.dispatchEvent(new Event('themechange'));
    else plots.delete(plot);
  }
});

/** The labels of the plots that are being drawn right now. */
const labelsOf = new WeakMap<CanvasRenderingContext2D, PlotLabels>();

/** A graph that draws itself anew when its size or the theme changes. It fills the box that its class gives it. */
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
  // Asked for while drawing, it would have the page laid out in the middle of a frame.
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

  // It also reports the size that a new plot has been drawn in.
  new ResizeObserver(() => {
    const { width, height } = size;
    measure();
    if (size.width !== width || size.height !== height) redraw();
  }).observe(el);
  el.addEventListener('themechange', redraw);
  plots.add(new WeakRef(el));
  return { el, canvas, layer, redraw };
}

/** Thin lines across the whole plot. They fall on whole device pixels, so that all are equally sharp. */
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

/** A quiet text whose top is at `y`. In a plot it stands where the curves leave it room, as near to that as it can. */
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

/** Says in the upper left corner why there is nothing else to see. */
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
  /** The lengths of dashes and gaps. Labels give way to whole lines only. */
  dash?: readonly number[];
  /** It follows the sound. Labels that gave way to it would never stand still. */
  animated?: boolean;
}

/** A line through points. A place that is no number breaks it. */
export function drawPlotLine(
  context: CanvasRenderingContext2D,
  points: readonly PlotPoint[],
  { color = readCssVar('--wave'), width = 2, dash = [], animated = false }: LineStyle = {},
): void {
  if (!animated && dash.length === 0) labelsOf.get(context)?.avoid(points);
  context.beginPath();
  let drawing = false;
  for (const [x, y] of points) {
    const sound = Number.isFinite(y);
    if (sound && drawing) context.lineTo(x, y);
    else if (sound) context.moveTo(x, y);
    drawing = sound;
  }
  context.strokeStyle = color;
  context.lineWidth = width;
  context.lineJoin = 'round';
  context.setLineDash([...dash]);
  context.stroke();
  context.setLineDash([]);
}

/** The diagonal on which levels stay as they are, from the height of the lowest to that of the highest. */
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
