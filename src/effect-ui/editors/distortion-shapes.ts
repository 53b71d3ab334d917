import { dbToGain, gainToDb } from '../../core/decibels';
import { clamp, roundTo } from '../../core/numbers';
import type { ControlScale } from '../../core/ui/controls/control-range';
import { type distortion, distortionCurveShapes } from '../../effects/catalogue/distortion';
import { linearTransferAt } from '../../effects/filter-design';
import type { TransferPoint } from '../../effects/params';
import type { ValueAxis } from '../graphs/envelope-editor';

export type DistortionValues = typeof distortion.defaults;

/** The lowest level, in dB. */
export const distortionFloorDb = -120;

/** The option for a drawn curve. */
export const drawnCurveShape = distortionCurveShapes.indexOf('Drawn Curve');

/** The half-waves, which can have different curves. */
export type DistortionSide = 'positive' | 'negative';

/** The output amplitude of a built-in curve. The kernel has the same formulas. */
export function distortionShape(kind: number, a: number): number {
  switch (kind) {
    case 1:
      return softSaturate(a);
    case 2:
      return Math.min(a, 1);
    case 3:
      return 1 - 1 / (1 + a * (1 + a * (0.5 + a / 6)));
    case 4:
      return a / (1 + a ** 4) ** 0.25;
    case 5:
      return Math.sin((a * Math.PI) / 2) / (Math.PI / 2);
    case 6:
      return 0;
    default:
      return a;
  }
}

export function softSaturate(a: number): number {
  return a < 3 ? (a * (27 + a * a)) / (27 + 9 * a * a) : 1;
}

/** Converts an amplitude to dB, at least the floor. */
export function distortionShapeDb(a: number): number {
  return Math.max(distortionFloorDb, gainToDb(Math.max(1e-9, a)));
}

/** The input levels of a built-in curve's points. */
const distortionCurveLevels = [
  -120, -108, -96, -84, -72, -60, -48, -36, -24, -18, -12, -9, -6, -4, -2, -1, 0,
];

/** Samples a built-in curve as points that include the drive. */
export function distortionShapePoints(kind: number, drive = 0): TransferPoint[] {
  return distortionCurveLevels.map((x) => ({
    x,
    y: roundTo(distortionShapeDb(distortionShape(kind, dbToGain(x + drive))), 1),
  }));
}

export interface DistortionCurve {
  readonly kind: number;
  readonly drawn: boolean;
  readonly points: readonly TransferPoint[];
  /** Whether it is the curve of the other half-wave. */
  readonly mirrored: boolean;
}

/** The current curve of a half-wave. */
export function distortionCurveFor(values: DistortionValues, side: DistortionSide): DistortionCurve {
  const mirrored = side === 'negative' && values.symmetric;
  const source = mirrored ? 'positive' : side;
  const kind = values[source];
  const drawn = kind === drawnCurveShape;
  const points = drawn ? values[drawnCurveId(source)] : distortionShapePoints(kind, values.drive);
  return { kind, drawn, points, mirrored };
}

/** The parameter with the drawn curve of a half-wave. */
export function drawnCurveId(side: DistortionSide): 'posCurve' | 'negCurve' {
  return side === 'positive' ? 'posCurve' : 'negCurve';
}

/**
 * The output for an input level: with a constant gain below the first point, and a constant level above the last one.
 */
export function drawnCurveAt(points: readonly TransferPoint[], x: number): number {
  return linearTransferAt(points, Math.min(x, Math.max(...points.map((point) => point.x))));
}

/** The scale of both axes of a curve's graph. */
export interface DistortionAxis extends ControlScale {
  readonly key: string;
  /** The lowest level, in dB. */
  readonly bottom: number;
  readonly param: ValueAxis & { readonly min: number; readonly max: number };
  /** The grid lines, the loudest first, with labels or empty texts. */
  readonly ticks: readonly { readonly at: number; readonly label: string }[];
  text(level: number): string;
}

/** Converts a level to a value of the vertical axis. */
export function levelToValue({ param: { min, max }, toNormalized }: DistortionAxis, level: number): number {
  return min + toNormalized(level) * (max - min);
}

export function valueToLevel({ param: { min, max }, fromNormalized }: DistortionAxis, value: number): number {
  return fromNormalized((value - min) / (max - min));
}

export function distortionAxis({
  linearScale,
  dbRange,
}: Pick<DistortionValues, 'linearScale' | 'dbRange'>): DistortionAxis {
  if (linearScale) {
    const positionOf = (level: number) => (level <= distortionFloorDb ? 0 : dbToGain(level));
    return {
      key: 'lin',
      bottom: distortionFloorDb,
      param: { label: 'Curve', min: 0, max: 1, step: 0.001 },
      toNormalized: positionOf,
      fromNormalized: distortionShapeDb,
      ticks: [0.75, 0.5, 0.25].map((at) => ({ at: distortionShapeDb(at), label: `${at}` })),
      text: (level) => (level <= distortionFloorDb ? '0' : positionOf(level).toFixed(3)),
    };
  }
  const bottom = clamp(Math.round(dbRange), distortionFloorDb, -12);
  const step = bottom < -80 ? 20 : 10;
  return {
    key: `${bottom}`,
    bottom,
    param: { label: 'Curve', min: bottom, max: 0, step: 0.1, unit: 'dB' },
    toNormalized: (level) => 1 - Math.max(bottom, level) / bottom,
    fromNormalized: (position) => bottom * (1 - position),
    ticks: Array.from({ length: Math.ceil(-bottom / step) - 1 }, (_, i) => {
      const at = -step * (i + 1);
      return { at, label: i % 2 === 0 ? `${at}` : '' };
    }),
    text: (level) => `${level.toFixed(1)} dB`,
  };
}

/** The visible part of a curve. Its first point is at the lowest visible level, interpolated if necessary. */
export function anchorCurve(points: readonly TransferPoint[], { bottom }: DistortionAxis): TransferPoint[] {
  const start = { x: bottom, y: Math.max(distortionFloorDb, drawnCurveAt(points, bottom)) };
  return [start, ...points.filter(({ x }) => x > bottom + 1e-6).sort((a, b) => a.x - b.x)];
}

/** Adds the hidden part of a curve to its edited visible part. */
export function withHiddenPoints(
  shown: readonly TransferPoint[],
  before: readonly TransferPoint[],
  axis: DistortionAxis,
): TransferPoint[] {
  const [start] = anchorCurve(before, axis);
  const startMoved = shown[0].x !== start.x || shown[0].y !== start.y;
  const hidden = before.filter(({ x }) => x < axis.bottom + (startMoved ? -1e-6 : 1e-6));
  return [...hidden, ...shown.slice(startMoved || hidden.length === 0 ? 0 : 1)];
}
