import { readCssVar } from '../core/ui/colors';
import { canvasLabelFont } from '../core/ui/crisp-canvas';
import { drawPlotGrid } from '../core/ui/plot/plot';

/** The area of a graph inside its axes, in pixels. */
export interface PlotArea {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** A grid line at the pixel `at`. */
export interface GridLine {
  readonly at: number;
  readonly label?: string;
  readonly strong?: boolean;
}

export function plotArea(width: number, height: number): PlotArea {
  return { left: 36, top: 8, right: Math.max(37, width - 8), bottom: Math.max(9, height - 18) };
}

/** Draws the grid, and the labels of its lines below and to the left of the area. */
export function drawPlotFrame(
  context: CanvasRenderingContext2D,
  area: PlotArea,
  verticalLines: readonly GridLine[],
  horizontalLines: readonly GridLine[],
  unit = '',
): void {
  const { left, top, right, bottom } = area;
  const at = (lines: readonly GridLine[], strong: boolean) =>
    lines.filter((line) => Boolean(line.strong) === strong).map((line) => line.at);
  clipToArea(context, area, () => {
    drawPlotGrid(context, right, bottom, at(verticalLines, false), at(horizontalLines, false));
    drawPlotGrid(
      context,
      right,
      bottom,
      at(verticalLines, true),
      at(horizontalLines, true),
      readCssVar('--grid-strong'),
    );
  });
  context.font = canvasLabelFont;
  context.fillStyle = readCssVar('--text-dim');
  context.textAlign = 'left';
  context.textBaseline = 'middle';
  context.fillText(unit, 4, top);
  context.textAlign = 'right';
  for (const { at: y, label } of horizontalLines)
    if (label) context.fillText(label, left - 4, Math.max(top, y));
  context.textAlign = 'center';
  context.textBaseline = 'top';
  for (const { at: x, label } of verticalLines) if (label) context.fillText(label, x, bottom + 4);
}

/**
 * Reports the x position of the pointer over a graph, and null when it leaves. After a touch the last position stays,
 * so that the value can be read.
 */
export function trackHover(graph: HTMLElement, onMove: (x: number | null) => void): void {
  const move = ({ clientX }: PointerEvent) => onMove(clientX - graph.getBoundingClientRect().left);
  graph.addEventListener('pointerdown', move);
  graph.addEventListener('pointermove', move);
  graph.addEventListener('pointerleave', ({ pointerType }) => {
    if (pointerType !== 'touch') onMove(null);
  });
}

/** Clips drawing to the area. */
export function clipToArea(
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
