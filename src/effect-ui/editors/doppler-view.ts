import { formatReading } from '../../core/decibels';
import { readCssVar } from '../../core/ui/colors';
import { buildElement } from '../../core/ui/element';
import { createPlot, drawPlotGrid, drawPlotLabel, drawPlotLine } from '../../core/ui/plot/plot';
import { type DopplerPath, dopplerPitchRatio, dopplerPosition } from '../../effects/doppler-path';
import type { EffectDialogContext } from '../editor';
import { valueReadout } from '../form/bound-controls';

/** The number of steps along the path. */
const steps = 96;
/** The margin for labels around the path, in pixels. */
const margin = 18;

/** Creates a view from above of the path of the source, with the range of its pitch shift. */
export function createDopplerPathView(context: EffectDialogContext<DopplerPath>): HTMLElement {
  const { doc, range } = context;
  const seconds = doc && range ? Math.max(0.1, (range[1] - range[0]) / doc.sampleRate) : 5;
  const path = () => context.values;

  const plot = createPlot('doppler-path', 'Path of the sound', (drawing, width, height) => {
    const radius = Math.max(2, maxDistance(path())) * 1.15;
    const scale = (Math.min(width, height) / 2 - margin) / radius;
    const [middle, center] = [width / 2, height / 2];
    drawPlotGrid(drawing, width, height, [middle], [center], readCssVar('--grid-strong'));
    drawPlotLabel(drawing, '0° front', middle + 4, 3);
    drawPlotLabel(drawing, '180°', middle + 4, height - 14);
    drawPlotLabel(drawing, '90°', width - 4, center + 3, 'right');
    drawPlotLabel(drawing, '270°', 4, center + 3);
    drawPlotLabel(drawing, `${Math.round(radius)} m`, width - 4, height - 14, 'right');
    drawDot(drawing, middle, center, 4, readCssVar('--text'));

    const color = readCssVar('--hot');
    const points = Array.from({ length: steps + 1 }, (_, i) => {
      const { x, y } = dopplerPosition(path(), (i / steps) * seconds);
      return [middle + x * scale, center - y * scale] as const;
    });
    drawPlotLine(drawing, points, { color });
    for (let i = 0; i < steps; i += steps / 4) drawDot(drawing, ...points[i], 3, color);
    drawArrowHead(drawing, points[steps - 2], points[steps], color);
  });
  context.subscribe(plot.redraw);

  const pitch = valueReadout(context, () => {
    const ratios = [0, 0.25, 0.5, 0.75, 1].map((share) => dopplerPitchRatio(path(), share * seconds));
    const text = (ratio: number) => {
      const semitones = formatReading(12 * Math.log2(ratio), 1);
      return Number(semitones) > 0 ? `+${semitones}` : semitones;
    };
    return `Pitch shift across ${seconds.toFixed(1)} s: ${text(Math.max(...ratios))} to ${text(Math.min(...ratios))} semitones`;
  });
  return buildElement('div', plot.el, buildElement('p.graph-status', pitch));
}

/**
 * The distance from the listener that the view must show, in metres: the maximum of a circular path, or that of the
 * start and the pass point of a straight one, whose end may lie outside.
 */
function maxDistance(values: DopplerPath): number {
  if (values.path === 1) return values.radius + Math.hypot(values.centerFront, values.centerRight);
  return Math.max(values.startDistance, Math.hypot(values.passFront, values.passRight));
}

function drawDot(
  drawing: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  color: string,
): void {
  drawing.beginPath();
  drawing.arc(x, y, radius, 0, 2 * Math.PI);
  drawing.fillStyle = color;
  drawing.fill();
}

function drawArrowHead(
  drawing: CanvasRenderingContext2D,
  [fromX, fromY]: readonly [number, number],
  [x, y]: readonly [number, number],
  color: string,
): void {
  const direction = Math.atan2(y - fromY, x - fromX);
  drawing.beginPath();
  drawing.moveTo(x, y);
  for (const side of [-0.45, 0.45]) {
    drawing.lineTo(x - 9 * Math.cos(direction + side), y - 9 * Math.sin(direction + side));
  }
  drawing.fillStyle = color;
  drawing.fill();
}
