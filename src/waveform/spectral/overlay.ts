import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';
import { canvasLabelFont } from '../../core/ui/crisp-canvas';
import { type FrequencyScale, frequencyTicks } from '../../core/ui/plot/frequency-scale';
import type { Lane } from '../view/lanes';
import { getSpectralState } from './selection';
import { getSpectralSettings } from './settings';
import {
  brushDotOutline,
  fromLogFrequency,
  type SpectralPoint,
  type SpectralShape,
  toLogFrequency,
} from './shapes';
import type { SpectralDrag } from './tool-drag';
import { heightOf, type SpectralBand, type SpectralPlace } from './viewport';

const noGpu = 'The spectral display needs WebGL2, which is not available in this browser.';
const pointsOnEdge = 16;

/** Draws over the spectrogram: grid, lanes and what is selected. */
export function drawSpectralOverlay(
  canvas: CrispCanvas,
  band: SpectralBand,
  { available, drag }: { available: boolean; drag: SpectralDrag | null },
): void {
  const { context, width, height } = canvas;
  const lanes = band.lanes();
  canvas.clear();
  if (!available) {
    canvas.fill(readCssVar('--bg-editor'), 0, 0, width, height);
    context.font = canvasLabelFont;
    context.fillStyle = readCssVar('--text-dim');
    context.textAlign = 'center';
    context.textBaseline = 'middle';
    context.fillText(noGpu, width / 2, height / 2, width - 16);
    context.textAlign = 'start';
  } else {
    drawGrid(canvas, band, lanes);
  }
  for (const { top } of lanes) canvas.horizontalLine(readCssVar('--divider'), Math.max(0, top - 1));
  drawSelection(canvas, band, lanes, drag);
}

/** The brush in place of the pointer, as large as it paints. */
export function drawBrush({ context }: CrispCanvas, { view }: SpectralBand, { x, y }: SpectralPlace): void {
  const { app } = view;
  if (app.tool !== 'brush' && app.tool !== 'heal') return;
  context.beginPath();
  context.arc(x, y, getSpectralSettings(app.prefs).brushSize / 2, 0, 2 * Math.PI);
  context.lineWidth = 3;
  context.strokeStyle = readCssVar('--bg-editor');
  context.globalAlpha = 0.5;
  context.stroke();
  context.globalAlpha = 1;
  context.lineWidth = 1;
  context.strokeStyle = readCssVar(app.tool === 'heal' ? '--warning' : '--text-strong');
  context.stroke();
}

function drawGrid(canvas: CrispCanvas, band: SpectralBand, lanes: readonly Lane[]): void {
  const { prefs } = band.view.app;
  const scale = band.scale();
  if (!prefs.get('spectralGrid')) return;
  canvas.context.globalAlpha = prefs.get('spectralGridOpacity') / 100;
  for (const { top, bottom } of lanes) {
    for (const { y } of frequencyTicks(scale, bottom - top, 16)) {
      canvas.horizontalLine(readCssVar('--text-strong'), top + y);
    }
  }
  canvas.context.globalAlpha = 1;
}

function drawSelection(
  canvas: CrispCanvas,
  band: SpectralBand,
  lanes: readonly Lane[],
  drag: SpectralDrag | null,
): void {
  const { view } = band;
  const { doc } = view;
  const { selection } = getSpectralState(doc);
  const channels = selection?.channels ?? doc.selection.channels;
  if (!selection && doc.hasSelection) {
    const left = Math.max(0, view.xOf(doc.selection.start));
    const right = Math.min(canvas.width, view.xOf(doc.selection.end));
    lanes.forEach(({ top, bottom }, i) => {
      if (!channels[i] || right <= left) return;
      canvas.fill(readCssVar('--sel-bg'), left, top, right, bottom);
      canvas.verticalLine(readCssVar('--sel-edge'), left, top, bottom);
      canvas.verticalLine(readCssVar('--sel-edge'), right - 1, top, bottom);
    });
  }
  const shapes = [...(drag && !drag.adds ? [] : (selection?.shapes ?? [])), ...(drag ? [drag.shape] : [])];
  if (shapes.length === 0) return;
  lanes.forEach((lane, i) => {
    if (drag || channels[i] !== false) drawShapes(canvas, band, lane, shapes, drag);
  });
}

function drawShapes(
  { context, width }: CrispCanvas,
  band: SpectralBand,
  lane: Lane,
  shapes: readonly SpectralShape[],
  drag: SpectralDrag | null,
): void {
  const scale = band.scale();
  const heals = drag?.tool === 'heal';
  const light = document.documentElement.dataset.themeResolved === 'light';
  const place = ([frame, frequency]: SpectralPoint): SpectralPoint => [
    band.view.xOf(frame),
    heightOf(frequency, lane, scale),
  ];
  const outlines = shapes.map((shape) => outline(shape, scale).map((points) => points.map(place)));
  context.save();
  context.beginPath();
  context.rect(0, lane.top, width, lane.bottom - lane.top);
  context.clip();

  context.beginPath();
  for (const points of outlines.flat()) trace(context, points, true);
  context.globalAlpha = heals || light ? 0.35 : 0.22;
  context.fillStyle = heals ? readCssVar('--warning') : light ? '#1473e6' : '#ffffff';
  context.fill('nonzero');

  context.beginPath();
  shapes.forEach((shape, i) => {
    if (shape.type === 'brush') return;
    const whole = ([x, y]: SpectralPoint): SpectralPoint => [Math.round(x) + 0.5, Math.round(y) + 0.5];
    const [points] = outlines[i];
    trace(
      context,
      shape.type === 'rect' ? points.map(whole) : points,
      shape !== drag?.shape || shape.type === 'rect',
    );
  });
  context.globalAlpha = 1;
  context.lineWidth = 1;
  // Dark dashes between the bright ones show on any sound.
  context.strokeStyle = light ? 'rgb(255 255 255 / 70%)' : 'rgb(0 0 0 / 60%)';
  context.stroke();
  context.setLineDash([4, 3]);
  context.strokeStyle = readCssVar(heals ? '--warning' : '--wave-sel');
  context.stroke();
  context.restore();
}

function trace(context: CanvasRenderingContext2D, points: readonly SpectralPoint[], closed: boolean): void {
  points.forEach(([x, y], i) => (i === 0 ? context.moveTo(x, y) : context.lineTo(x, y)));
  if (closed) context.closePath();
}

/** The closed lines around a shape, all in the same direction, or they would cancel each other where they overlap. */
function outline(shape: SpectralShape, scale: FrequencyScale): SpectralPoint[][] {
  switch (shape.type) {
    case 'rect': {
      const { t0, t1, f0, f1 } = shape;
      const [low, high] = [Math.min(f0, f1), Math.max(f0, f1)];
      return [[[t0, low], [t1, low], [t1, high], [t0, high]]]; // biome-ignore format: corners
    }
    case 'poly': {
      const points = shape.log === scale.log ? shape.points : bendEdges(shape.points, shape.log);
      return [signedArea(points) < 0 ? points.toReversed() : points];
    }
    case 'brush':
      return shape.dots.map((dot) => brushDotOutline(shape, dot, 16));
  }
}

/** Edges that were straight on the other scale are curves on this one. */
function bendEdges(points: readonly SpectralPoint[], log: boolean): SpectralPoint[] {
  return points.flatMap(([frame, frequency], i) => {
    const [nextFrame, nextFrequency] = points[(i + 1) % points.length];
    const from = toLogFrequency(log, frequency);
    const way = toLogFrequency(log, nextFrequency) - from;
    return Array.from({ length: pointsOnEdge }, (_, k): SpectralPoint => {
      const share = k / pointsOnEdge;
      return [frame + share * (nextFrame - frame), fromLogFrequency(log, from + share * way)];
    });
  });
}

function signedArea(points: readonly SpectralPoint[]): number {
  return points.reduce((sum, [x, y], i) => {
    const [nextX, nextY] = points[(i + 1) % points.length];
    return sum + x * nextY - nextX * y;
  }, 0);
}
