import { readCssVar } from '../core/ui/colors';
import { canvasLabelFont } from '../core/ui/crisp-canvas';
import { drawPlotGrid } from '../core/ui/plot/plot';

/** The part of a graph inside its scales. */
export interface PlotArea {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** A line across the graph at some pixel. */
export interface ScaleLine {
  readonly at: number;
  readonly label?: string;
  readonly strong?: boolean;
}

export function plotArea(width: number, height: number): PlotArea {
  return { left: 36, top: 8, right: Math.max(37, width - 8), bottom: Math.max(9, height - 18) };
}

/** Draws lines for a scale below the graph and one on its left, with what they stand for beside them. */
export function drawPlotFrame(
  context: CanvasRenderingContext2D,
  area: PlotArea,
  uprights: readonly ScaleLine[],
  levels: readonly ScaleLine[],
  unit = '',
): void {
  const { left, top, right, bottom } = area;
  const at = (lines: readonly ScaleLine[], strong: boolean) =>
    lines.filter((line) => Boolean(line.strong) === strong).map((line) => line.at);
  insideArea(context, area, () => {
    drawPlotGrid(context, right, bottom, at(uprights, false), at(levels, false));
    drawPlotGrid(context, right, bottom, at(uprights, true), at(levels, true), readCssVar('--grid-strong'));
  });
  context.font = canvasLabelFont;
  context.fillStyle = readCssVar('--text-dim');
  context.textAlign = 'left';
  context.textBaseline = 'middle';
  context.fillText(unit, 4, top);
  context.textAlign = 'right';
  for (const { at: y, label } of levels) if (label) context.fillText(label, left - 4, Math.max(top, y));
  context.textAlign = 'center';
  context.textBaseline = 'top';
  for (const { at: x, label } of uprights) if (label) context.fillText(label, x, bottom + 4);
}

/** Tells where the pointer is over a graph, and null once it has left. What a finger was on can be read after it is gone. */
export function followPointer(graph: HTMLElement, onMove: (x: number | null) => void): void {
  const move = ({ clientX }: PointerEvent) => onMove(clientX - graph.getBoundingClientRect().left);
  graph.addEventListener('pointerdown', move);
  graph.addEventListener('pointermove', move);
  graph.addEventListener('pointerleave', ({ pointerType }) => {
    if (pointerType !== 'touch') onMove(null);
  });
}

/** Keeps what is drawn from reaching over the scales. */
export function insideArea(
  context: CanvasRenderingContext2D,
  { left, top, right, bottom }: PlotArea,
  draw: () => void,
): void {
  context.save();
  context.beginPath();
  context.rect(left, top, right - left, bottom - top);
  context.clip();
  draw();
  context.restore();
}
