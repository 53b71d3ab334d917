import type { AudioDocument } from '../../audio/audio-document';
import { clamp } from '../../core/numbers';
import { readCssVar } from '../../core/ui/colors';
import { snapToStep } from '../../core/ui/controls/control-range';
import { onDrag } from '../../core/ui/drag';
import { createPlot, drawPlotGrid, drawPlotLabel, drawPlotLine } from '../../core/ui/plot/plot';
import { createPlotHandles } from '../../core/ui/plot/plot-handles';
import { relativePosition } from '../../core/ui/plot/track-pointer';
import {
  deleteEnvelopeParamPoint,
  insertEnvelopeParamPoint,
  moveEnvelopeParamPoint,
  normalizeEnvelopeParam,
  resamplePoints,
} from '../../effects/envelope-points';
import { formatParam } from '../../effects/param-text';
import { numberParam, type RangePoint } from '../../effects/params';

/** The vertical axis. Envelope and curve parameters can be used directly. */
export interface ValueAxis {
  readonly label: string;
  /** Default 0. */
  readonly min?: number;
  /** Default 100. */
  readonly max?: number;
  /** The step that values snap to. Absent: any value. */
  readonly step?: number;
  readonly unit?: string;
}

export type DrawEnvelopeLayer = (
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
  yOf: (value: number) => number,
) => void;

export interface EnvelopeEditorOptions {
  param: ValueAxis;
  value: readonly RangePoint[];
  onChange(points: readonly RangePoint[]): void;
  /** Takes a snapshot before a drag, and returns a function that restores it. Default: only of the points. */
  snapshot?(): () => void;
  /** The audio whose peaks are drawn behind the curve. */
  doc?: AudioDocument | null;
  range?: readonly [start: number, end: number] | null;
  /** Formats a position from 0 to 1. Default: in percent. */
  xLabel?(t: number): string;
  xTicks?: readonly number[];
  xTickLabels?: readonly string[];
  /** Default: the quarters of the range. */
  yTicks?: readonly number[];
  /** Draws below the curve. `yOf` converts a value to pixels. */
  underlay?: DrawEnvelopeLayer;
  /** Draws on top of the curve. */
  overlay?: DrawEnvelopeLayer;
  className?: string;
  /** Formats a point. Default: its position and value. */
  pointText?(point: RangePoint): string;
  /** Samples the curve at `count` evenly spaced positions. Default: straight lines between the points. */
  render?(points: readonly RangePoint[], count: number): ArrayLike<number>;
}

export interface PointsEditor<Point> extends HTMLElement {
  /** Replaces the points without calling `onChange`. */
  setPoints(points: readonly Point[]): void;
  redraw(): void;
}

/** The margin above and below the curve in pixels, so that handles at the ends are not clipped. */
const margin = 6;

/** Creates an editor for an envelope over a range. */
export function createEnvelopeEditor(options: EnvelopeEditorOptions): PointsEditor<RangePoint> {
  const { param, onChange, underlay, overlay, pointText, render = resamplePoints } = options;
  const { xLabel = (t) => `${Math.round(t * 100)}%`, xTicks = [0.25, 0.5, 0.75], xTickLabels = [] } = options;
  const { min = 0, max = 100, step } = param;
  const span = max - min;
  const yTicks = options.yTicks ?? [0, 0.25, 0.5, 0.75, 1].map((quarter) => min + quarter * span);
  const background = envelopeBackgroundPeaks(options.doc, options.range);
  const text = (value: number) => formatEnvelopeValue(param, value);
  const shortText = (value: number) => text(value).replace('.0 ', ' ');
  const snap = (value: number) => clamp(snapToStep(value, step), min, max);
  let points: readonly RangePoint[] = normalizeEnvelopeParam(options.value, { min, max });
  /** The point that was just added by a press. Until the given time, a double-click does not remove it. */
  let lastAdded = { index: -1, until: 0 };

  const plot = createPlot(
    `envelope-editor ${options.className ?? ''}`,
    param.label,
    (drawing, width, height) => {
      const yOf = (value: number) => height - margin - ((value - min) / span) * (height - 2 * margin);
      drawBackground(drawing, width, height, background);
      drawPlotGrid(
        drawing,
        width,
        height,
        xTicks.map((t) => t * width),
        yTicks.map(yOf),
      );
      if (options.yTicks) {
        for (const tick of yTicks) {
          if (tick > min && tick < max) drawPlotLabel(drawing, shortText(tick), 3, yOf(tick) + 2);
        }
      }
      // Moves labels aside if the first point, on the left edge, would cover them.
      const labelX = (value: number) => (Math.abs(yOf(points[0].v) - yOf(value)) < 12 ? 11 : 3);
      drawPlotLabel(drawing, shortText(max), labelX(max), 2);
      drawPlotLabel(drawing, shortText(min), labelX(min), height - 16);
      xTickLabels.forEach((label, i) => drawPlotLabel(drawing, label, xTicks[i] * width + 3, height - 14));

      underlay?.(drawing, width, height, yOf);
      const count = Math.max(2, Math.round(width));
      const curve = render(points, count);
      drawPlotLine(
        drawing,
        Array.from({ length: count }, (_, i) => [(i / (count - 1)) * width, yOf(curve[i])] as const),
        { color: readCssVar('--envelope-vol') },
      );
      overlay?.(drawing, width, height, yOf);
    },
  );
  plot.el.title =
    'Click to add a point. Drag points to move them; double-click or press Delete to remove one.';

  const valueAt = (y: number) => {
    const height = Math.max(2 * margin + 1, plot.el.clientHeight);
    return snap(min + ((height - margin - y * height) / (height - 2 * margin)) * span);
  };
  const show = () => {
    handles.show(
      points.map((point, index) => {
        const share = (point.v - min) / span;
        const description = pointText?.(point);
        return {
          label: `Point ${index + 1} of ${points.length}`,
          left: `${point.t * 100}%`,
          top: `calc(${(1 - share) * 100}% + ${2 * margin * share - margin}px)`,
          value: point.v,
          min,
          max,
          valueText: description ?? `${xLabel(point.t)}, ${text(point.v)}`,
          title: description ?? `${xLabel(point.t)}: ${text(point.v)}`,
        };
      }),
    );
    plot.redraw();
  };
  const change = (changed: readonly RangePoint[]) => {
    if (changed === points) return;
    points = changed;
    show();
    onChange(points);
  };
  const move = (index: number, t: number, value: number) =>
    change(moveEnvelopeParamPoint(points, index, t, snap(value), { min, max }));
  /** Adds a point and returns its index, or -1 if another one is too close. */
  const insert = (t: number, value: number) => {
    const inserted = insertEnvelopeParamPoint(points, t, snap(value));
    if (inserted.index < 0) return -1;
    change(inserted.points);
    handles.focus(inserted.index);
    return inserted.index;
  };
  const remove = (index: number, focus: number) => {
    const remaining = deleteEnvelopeParamPoint(points, index);
    if (remaining === points) return;
    change(remaining);
    handles.focus(clamp(focus, 0, remaining.length - 1));
  };

  const snapshotPoints = () => {
    const previous = points;
    return () => change(previous);
  };
  const { snapshot = snapshotPoints } = options;

  const handles = createPlotHandles(plot, {
    snapshot,
    drag: (index, x, y) => move(index, x, valueAt(y)),
    doubleClick(index) {
      if (index !== lastAdded.index || performance.now() > lastAdded.until) remove(index, index);
    },
    key(index, event) {
      const { t, v } = points[index];
      const steps = event.shiftKey ? 10 : 1;
      const valueStep = (step ?? span / 100) * steps;
      if (event.key === 'ArrowLeft') move(index, t - 0.01 * steps, v);
      else if (event.key === 'ArrowRight') move(index, t + 0.01 * steps, v);
      else if (event.key === 'ArrowUp') move(index, t, v + valueStep);
      else if (event.key === 'ArrowDown') move(index, t, v - valueStep);
      else if (event.key === 'Delete' || event.key === 'Backspace') remove(index, index - 1);
      else if (event.key === 'Insert' || event.key === '+') {
        const between = (t + (points[index + 1]?.t ?? t)) / 2;
        insert(between, render(points, 1001)[Math.round(between * 1000)]);
      } else return false;
      return true;
    },
  });

  addPointsOnPress(plot.el, {
    snapshot,
    add(x, y) {
      const index = insert(x, valueAt(y));
      lastAdded = { index, until: performance.now() + 600 };
      return index;
    },
    move: (index, x, y) => move(index, x, valueAt(y)),
  });

  show();
  return Object.assign(plot.el, {
    setPoints(next: readonly RangePoint[]) {
      points = normalizeEnvelopeParam(next, { min, max });
      show();
    },
    redraw: plot.redraw,
  });
}

/** Formats a value with the unit of the axis. Factors up to 10 are shown in percent. */
export function formatEnvelopeValue(
  { label, min = 0, max = 100, step, unit = '' }: ValueAxis,
  value: number,
): string {
  if (unit === '%' && max <= 10) return `${Math.round(value * 100)} %`;
  const param = numberParam('value', label, min, max, min, unit, { step: step ?? (max - min) / 100 });
  return formatParam(param, value);
}

interface PressActions {
  snapshot(): () => void;
  /** Returns the index of the new point, or -1 if another one is too close. */
  add(x: number, y: number): number;
  move(index: number, x: number, y: number): void;
}

/**
 * Adds a point on a press, which can be dragged immediately. With touch, adds it on release, since the gesture may be a
 * scroll.
 */
function addPointsOnPress(plot: HTMLElement, { snapshot, add, move }: PressActions): void {
  // Keeps the focus on the new point.
  plot.addEventListener('mousedown', (event) => event.preventDefault());
  onDrag(plot, (press) => {
    if ((press.target as Element).closest('button')) return undefined;
    const isTouch = press.pointerType === 'touch';
    const revert = snapshot();
    const index = isTouch ? -1 : add(...relativePosition(plot, press));
    return {
      move: (event) => index >= 0 && move(index, ...relativePosition(plot, event)),
      end: (event) => isTouch && add(...relativePosition(plot, event)),
      revert,
    };
  });
}

const backgroundColumns = 400;
const framesPerColumn = 256;

/** The peaks of a range, for a fixed number of columns. Only the first frames of each column are read. */
export function envelopeBackgroundPeaks(
  doc: AudioDocument | null | undefined,
  range: readonly [start: number, end: number] | null | undefined,
): Float32Array {
  const channel = doc?.state.channels[0];
  if (!channel || !range || range[1] <= range[0]) return new Float32Array(0);
  const [start, end] = range;
  const width = (end - start) / backgroundColumns;
  return Float32Array.from({ length: backgroundColumns }, (_, column) => {
    const from = Math.floor(start + column * width);
    let peak = 0;
    channel.forEachRun(from, from + Math.ceil(Math.min(framesPerColumn, width)), (samples) => {
      for (const sample of samples) peak = Math.max(peak, Math.abs(sample) || 0);
    });
    return Math.min(1, peak);
  });
}

function drawBackground(
  drawing: CanvasRenderingContext2D,
  width: number,
  height: number,
  peaks: Float32Array,
): void {
  drawing.fillStyle = readCssVar('--wave-dim');
  const middle = height / 2;
  const column = width / peaks.length;
  drawing.beginPath();
  peaks.forEach((peak, i) => {
    const half = peak * (middle - 4);
    drawing.rect(i * column, middle - half, column, 2 * half);
  });
  drawing.fill();
}
