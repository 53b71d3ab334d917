import { dbToGain, gainToDb } from '../../core/decibels';
import { clamp, roundTo } from '../../core/numbers';
import type { ControlScale } from '../../core/ui/controls/control-range';
import { type distortion, distortionCurveShapes } from '../../effects/catalogue/distortion';
import { linearTransferAt } from '../../effects/filter-design';
import type { TransferPoint } from '../../effects/params';
import type { ValueAxis } from '../graphs/envelope-editor';

export type DistortionValues = typeof distortion.defaults;

/** Levels end here, in dB. */
export const distortionFloorDb = -120;

/** The place in the choice of curves that stands for the drawn one. */
export const drawnCurveShape = distortionCurveShapes.indexOf('Drawn Curve');

/** The half-waves that are bent apart. */
export type DistortionSide = 'positive' | 'negative';

/** What comes out of a built-in curve for an amplitude. The kernel has the same formulas. */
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

/** An amplitude in dB, not below the floor. */
export function distortionShapeDb(a: number): number {
  return Math.max(distortionFloorDb, gainToDb(Math.max(1e-9, a)));
}

/** Where the points of a built-in curve stand. */
const distortionCurveLevels = [
  -120, -108, -96, -84, -72, -60, -48, -36, -24, -18, -12, -9, -6, -4, -2, -1, 0,
];

/** A built-in curve as points, with the drive in them. */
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
  /** It is the other half's. */
  readonly mirrored: boolean;
}

/** The curve that is in use for a half-wave. */
export function distortionCurveFor(values: DistortionValues, side: DistortionSide): DistortionCurve {
  const mirrored = side === 'negative' && values.symmetric;
  const source = mirrored ? 'positive' : side;
  const kind = values[source];
  const drawn = kind === drawnCurveShape;
  const points = drawn ? values[drawnCurveId(source)] : distortionShapePoints(kind, values.drive);
  return { kind, drawn, points, mirrored };
}

/** The parameter that holds what was drawn for a half-wave. */
export function drawnCurveId(side: DistortionSide): 'posCurve' | 'negCurve' {
  return side === 'positive' ? 'posCurve' : 'negCurve';
}

/** What comes out for a level: below the first point as much less as goes in, above the last one no more. */
export function drawnCurveAt(points: readonly TransferPoint[], x: number): number {
  return linearTransferAt(points, Math.min(x, Math.max(...points.map((point) => point.x))));
}

/** The levels of a curve's graph, which are the same along both sides. Places run from 0 to 1. */
export interface DistortionAxis extends ControlScale {
  readonly key: string;
  /** The lowest level, in dB. */
  readonly bottom: number;
  readonly param: ValueAxis & { readonly min: number; readonly max: number };
  /** Levels with a line, the loudest first. Those with a label say so. */
  readonly ticks: readonly { readonly at: number; readonly label: string }[];
  text(level: number): string;
}

/** The place of a level on the axis that goes up. */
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
    fromNormalized: (place) => bottom * (1 - place),
    ticks: Array.from({ length: Math.ceil(-bottom / step) - 1 }, (_, i) => {
      const at = -step * (i + 1);
      return { at, label: i % 2 === 0 ? `${at}` : '' };
    }),
    text: (level) => `${level.toFixed(1)} dB`,
  };
}

/** The part of a curve that the axis shows. It begins at the lowest level, where there may be no point. */
export function anchorCurve(points: readonly TransferPoint[], { bottom }: DistortionAxis): TransferPoint[] {
  const start = { x: bottom, y: Math.max(distortionFloorDb, drawnCurveAt(points, bottom)) };
  return [start, ...points.filter(({ x }) => x > bottom + 1e-6).sort((a, b) => a.x - b.x)];
}

/** Puts back what the axis hid of a curve while its shown part was drawn anew. */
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
