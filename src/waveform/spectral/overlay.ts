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
import { frequencyToY, type SpectralPosition, type SpectralViewport } from './viewport';

const noGpu = 'The spectral display needs WebGL2, which is not available in this browser.';
const pointsPerEdge = 16;

/** Draws the overlay of the spectrogram: grid, borders of the lanes, and the selection. */
export function drawSpectralOverlay(
  canvas: CrispCanvas,
  viewport: SpectralViewport,
  { available, drag }: { available: boolean; drag: SpectralDrag | null },
): void {
  const { context, width, height } = canvas;
  const lanes = viewport.lanes();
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
    drawGrid(canvas, viewport, lanes);
  }
  for (const { top } of lanes) canvas.horizontalLine(readCssVar('--divider'), Math.max(0, top - 1));
  drawSelection(canvas, viewport, lanes, drag);
}

/** Draws the outline of the brush, which replaces the cursor. */
export function drawBrush(
  { context }: CrispCanvas,
  { view }: SpectralViewport,
  { x, y }: SpectralPosition,
): void {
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

function drawGrid(canvas: CrispCanvas, viewport: SpectralViewport, lanes: readonly Lane[]): void {
  const { prefs } = viewport.view.app;
  const scale = viewport.scale();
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
  viewport: SpectralViewport,
  lanes: readonly Lane[],
  drag: SpectralDrag | null,
): void {
  const { view } = viewport;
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
  const shapes = [
    ...(drag && !drag.addsToSelection ? [] : (selection?.shapes ?? [])),
    ...(drag ? [drag.shape] : []),
  ];
  if (shapes.length === 0) return;
  lanes.forEach((lane, i) => {
    if (drag || channels[i] !== false) drawShapes(canvas, viewport, lane, shapes, drag);
  });
}

function drawShapes(
  { context, width }: CrispCanvas,
  viewport: SpectralViewport,
  lane: Lane,
  shapes: readonly SpectralShape[],
  drag: SpectralDrag | null,
): void {
  const scale = viewport.scale();
  const heals = drag?.tool === 'heal';
  const light = document.documentElement.dataset.themeResolved === 'light';
  const toCanvas = ([frame, frequency]: SpectralPoint): SpectralPoint => [
    viewport.view.xOf(frame),
    frequencyToY(frequency, lane, scale),
  ];
  const outlines = shapes.map((shape) => outline(shape, scale).map((points) => points.map(toCanvas)));
  context.save();
  context.beginPath();
  context.rect(0, lane.top, width, lane.bottom - lane.top);
  context.clip();

  context.beginPath();
  for (const points of outlines.flat()) tracePath(context, points, true);
  context.globalAlpha = heals || light ? 0.35 : 0.22;
  context.fillStyle = heals ? readCssVar('--warning') : light ? '#1473e6' : '#ffffff';
  context.fill('nonzero');

  context.beginPath();
  shapes.forEach((shape, i) => {
    if (shape.type === 'brush') return;
    const alignToPixels = ([x, y]: SpectralPoint): SpectralPoint => [
      Math.round(x) + 0.5,
      Math.round(y) + 0.5,
    ];
    const [points] = outlines[i];
    tracePath(
      context,
      shape.type === 'rect' ? points.map(alignToPixels) : points,
      shape !== drag?.shape || shape.type === 'rect',
    );
  });
  context.globalAlpha = 1;
  context.lineWidth = 1;
  // The gaps between the bright dashes are dark, so that the outline is visible on any sound.
  context.strokeStyle = light ? 'rgb(255 255 255 / 70%)' : 'rgb(0 0 0 / 60%)';
  context.stroke();
  context.setLineDash([4, 3]);
  context.strokeStyle = readCssVar(heals ? '--warning' : '--wave-sel');
  context.stroke();
  context.restore();
}

function tracePath(
  context: CanvasRenderingContext2D,
  points: readonly SpectralPoint[],
  closed: boolean,
): void {
  points.forEach(([x, y], i) => (i === 0 ? context.moveTo(x, y) : context.lineTo(x, y)));
  if (closed) context.closePath();
}

/**
 * The closed outlines of a shape. All have the same winding direction, since they would otherwise cancel each other
 * where they overlap.
 */
function outline(shape: SpectralShape, scale: FrequencyScale): SpectralPoint[][] {
  switch (shape.type) {
    case 'rect': {
      const { t0, t1, f0, f1 } = shape;
      const [low, high] = [Math.min(f0, f1), Math.max(f0, f1)];
      return [[[t0, low], [t1, low], [t1, high], [t0, high]]]; // biome-ignore format: corners
    }
    case 'poly': {
      const points = shape.log === scale.log ? shape.points : convertEdges(shape.points, shape.log);
      return [signedArea(points) < 0 ? points.toReversed() : points];
    }
    case 'brush':
      return shape.dots.map((dot) => brushDotOutline(shape, dot, 16));
  }
}

/** Approximates edges that are curved here, since they were drawn straight on the other frequency scale. */
function convertEdges(points: readonly SpectralPoint[], log: boolean): SpectralPoint[] {
  return points.flatMap(([frame, frequency], i) => {
    const [nextFrame, nextFrequency] = points[(i + 1) % points.length];
    const from = toLogFrequency(log, frequency);
    const distance = toLogFrequency(log, nextFrequency) - from;
    return Array.from({ length: pointsPerEdge }, (_, k): SpectralPoint => {
      const share = k / pointsPerEdge;
      return [frame + share * (nextFrame - frame), fromLogFrequency(log, from + share * distance)];
    });
  });
}

function signedArea(points: readonly SpectralPoint[]): number {
  return points.reduce((sum, [x, y], i) => {
    const [nextX, nextY] = points[(i + 1) % points.length];
    return sum + x * nextY - nextX * y;
  }, 0);
}
