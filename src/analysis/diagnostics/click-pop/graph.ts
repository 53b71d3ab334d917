import { clamp, roundTo } from '../../../core/numbers';
import { readCssVar } from '../../../core/ui/colors';
import { buildElement } from '../../../core/ui/element';
import { createPlot, drawPlotGrid, drawPlotLabel, drawPlotLine } from '../../../core/ui/plot/plot';
import { createPlotHandles } from '../../../core/ui/plot/plot-handles';
import { snapshotValues } from '../../../effect-ui/editor';
import { type ClickCurves, clickLevelPoints } from '../../../effects/clicks';
import type { DiagnosticProblem } from '../problems';
import type { ClickRemoval } from './removal';

/** The upper end of the strength scale. */
export const maxStrength = 150;
const minLevelDb = -80;

/** The margins around the scales, in pixels. */
const margin = { left: 6, right: 34, top: 8, bottom: 18 };
const horizontalMargins = margin.left + margin.right;
const verticalMargins = margin.top + margin.bottom;

/** Converts a level to its position on the horizontal scale, from 0 to 1. */
const levelToFraction = (db: number) => (clamp(db, minLevelDb, 0) - minLevelDb) / -minLevelDb;
/** Converts a strength to its position on the vertical scale, from 0 to 1. The scale is logarithmic. */
const strengthToFraction = (strength: number) =>
  Math.log(1 + clamp(strength, 0, maxStrength) / 10) / Math.log(16);
const fractionToStrength = (place: number) => 10 * (16 ** place - 1);

const curves = ['detect', 'reject'] as const;
const handles = curves.flatMap((curve) =>
  (
    [
      ['Max', 'maximum'],
      ['Avg', 'average'],
      ['Min', 'minimum'],
    ] as const
  ).map(([place, name]) => ({
    curve,
    id: `${curve}${place}` as const,
    levelId: `level${place}` as const,
    label: `${curve === 'detect' ? 'Detect' : 'Reject'} threshold at the ${name} level`,
  })),
);

/**
 * A scatter plot of the clicks, by the level around them and their strength, with two threshold curves whose corners
 * can be dragged.
 */
export function createClickGraph(removal: ClickRemoval): { el: HTMLElement; refresh(): void } {
  const plot = createPlot(
    'click-graph',
    'Detection thresholds over level, with the clicks found',
    (context, width, height) => {
      const x = (db: number) => margin.left + levelToFraction(db) * (width - horizontalMargins);
      const y = (strength: number) =>
        height - margin.bottom - strengthToFraction(strength) * (height - verticalMargins);
      drawScales(context, width, height, x, y);
      drawClicks(context, removal, (click) => [x(click.db!), Math.max(margin.top, y(click.level))]);
      const { verify } = removal.effect.values;
      for (const curve of curves) {
        const points = clickLevelPoints(removal.effect.values, curve);
        const line = [{ db: minLevelDb, t: points[0].t }, ...points, { db: 0, t: points[2].t }];
        drawPlotLine(
          context,
          line.map(({ db, t }) => [x(db), y(t)] as const),
          {
            color: readCssVar(curve === 'detect' ? '--meter-green' : '--meter-red'),
            dash: curve === 'reject' && !verify ? [5, 3] : [],
          },
        );
      }
    },
  );
  const corners = createPlotHandles(plot, {
    snapshot: () => snapshotValues(removal.effect),
    drag(index, fractionX, fractionY) {
      const { id, levelId } = handles[index];
      const { clientWidth: width, clientHeight: height } = plot.el;
      const level =
        minLevelDb - ((fractionX * width - margin.left) / (width - horizontalMargins)) * minLevelDb;
      const place = (height - margin.bottom - fractionY * height) / (height - verticalMargins);
      const threshold = Math.round(fractionToStrength(clamp(place, 0, 1)));
      removal.set({ [levelId]: roundTo(level, 1), [id]: threshold });
    },
    key(index, { key, shiftKey }) {
      const { id, levelId } = handles[index];
      const step = shiftKey ? 10 : 1;
      const [changed, by] =
        ({
          ArrowUp: [id, step],
          ArrowDown: [id, -step],
          ArrowRight: [levelId, step],
          ArrowLeft: [levelId, -step],
        }[key] as [keyof ClickCurves, number] | undefined) ?? [];
      if (!changed) return false;
      removal.set({ [changed]: Number(removal.effect.values[changed]) + by! });
      return true;
    },
  });

  const refresh = () => {
    const values = removal.effect.values;
    corners.show(
      handles.map(({ curve, id, levelId, label }) => ({
        label,
        left: `calc(${margin.left}px + ${levelToFraction(values[levelId])} * (100% - ${horizontalMargins}px))`,
        top: `calc(${margin.top}px + ${1 - strengthToFraction(values[id])} * (100% - ${verticalMargins}px))`,
        value: values[id],
        min: 0,
        max: maxStrength,
        valueText: `${values[id]} at ${values[levelId]} dB`,
        off: curve === 'reject' && !values.verify,
      })),
    );
    plot.redraw();
  };
  const legend = buildElement(
    'ul.click-legend',
    ['Detect', 'Reject', 'Click to repair', 'Click left alone'].map((text) => buildElement('li', text)),
  );
  return { el: buildElement('div.click-graph-frame', plot.el, legend), refresh };
}

function drawScales(
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
  x: (db: number) => number,
  y: (strength: number) => number,
): void {
  const levels = Array.from({ length: 9 }, (_, i) => minLevelDb + 10 * i);
  const strengths = [0, 10, 20, 40, 70, 100, maxStrength];
  drawPlotGrid(context, width, height, levels.map(x), strengths.map(y));
  for (const db of levels) {
    const align = db === minLevelDb ? 'left' : db === 0 ? 'right' : 'center';
    drawPlotLabel(context, String(db), x(db), height - 14, align);
  }
  for (const strength of strengths) {
    drawPlotLabel(context, String(strength), width - 3, y(strength) - 6, 'right');
  }
}

/** Draws the clicks to repair on top, and those below the Detect curve at the bottom. */
function drawClicks(
  context: CanvasRenderingContext2D,
  { scan, list, chosen }: ClickRemoval,
  placeOf: (click: DiagnosticProblem) => readonly [x: number, y: number],
): void {
  if (!scan) return;
  const listed = new Set(list);
  drawDots(context, '--text-faint', 1.5, scan.clicks.filter((click) => !listed.has(click)).map(placeOf));
  drawDots(context, '--text-dim', 2.5, list.filter(({ id }) => !chosen.has(id)).map(placeOf));
  drawDots(context, '--hot', 2.5, list.filter(({ id }) => chosen.has(id)).map(placeOf));
}

/**
 * Draws a dot once and copies it to whole device pixels, at most once to each. Drawing thousands of circles would take
 * longer than a frame.
 */
function drawDots(
  context: CanvasRenderingContext2D,
  color: string,
  radius: number,
  places: readonly (readonly [x: number, y: number])[],
): void {
  const ratio = context.getTransform().a;
  const size = 2 * Math.ceil(radius * ratio) + 1;
  const dot = new OffscreenCanvas(size, size);
  const drawing = dot.getContext('2d')!;
  drawing.fillStyle = readCssVar(color);
  drawing.arc(size / 2, size / 2, radius * ratio, 0, 2 * Math.PI);
  drawing.fill();
  const drawnPixels = new Set<number>();
  context.save();
  context.resetTransform();
  for (const [x, y] of places) {
    const left = Math.round(x * ratio - size / 2);
    const top = Math.round(y * ratio - size / 2);
    const place = top * 65536 + left;
    if (drawnPixels.has(place)) continue;
    drawnPixels.add(place);
    context.drawImage(dot, left, top);
  }
  context.restore();
}
