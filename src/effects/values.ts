import { clamp, roundTo } from '../core/numbers';
import type { EffectDefinition } from './definition';
import type {
  CurveParam,
  CurvePoint,
  EffectParam,
  EffectValues,
  EnvelopeParam,
  NumberParam,
  RangePoint,
  TransferParam,
  TransferPoint,
} from './params';

export function effectDefaults<Values>({ defaults }: EffectDefinition<Values>): Values {
  return defaults;
}

/** Anything with parameters. The defaults of effects determine the type of their values. */
interface WithParams<Values> {
  readonly params: readonly EffectParam[];
  readonly defaults?: Values;
}

/** Returns complete, valid values for stored ones of any origin, such as presets, files or settings. */
export function normalizeValues<Values = EffectValues>(
  { params }: WithParams<Values>,
  values: EffectValues = {},
): Values {
  const complete = params.map((param) => {
    const given = Object.hasOwn(values, param.id) ? values[param.id] : undefined;
    return [param.id, coerceParam(param, given === undefined ? param.default : given)];
  });
  return Object.fromEntries(complete) as Values;
}

/** Converts any value to the nearest valid one. */
export function coerceParam<Param extends EffectParam>(param: Param, raw: unknown): Param['default'];
export function coerceParam(param: EffectParam, raw: unknown): EffectParam['default'] {
  switch (param.type) {
    case 'number':
      return coerceNumber(param, raw);
    case 'bool':
      return typeof raw === 'string' ? raw === 'true' || raw === '1' : Boolean(raw);
    case 'text':
      return typeof raw === 'string' ? raw.slice(0, maxTextLength) : param.default;
    case 'choice':
      return param.options.find(({ value }) => String(value) === String(raw))?.value ?? param.default;
    case 'envelope':
      return readPoints(raw, 2, envelopePoint(param), ({ t }) => t) ?? structuredClone(param.default);
    case 'curve':
      return readPoints(raw, 1, curvePoint(param), ({ f }) => f) ?? structuredClone(param.default);
    case 'transfer':
      return coerceTransfer(param, raw) ?? structuredClone(param.default);
  }
}

/** Whether two sets of values are equal. Compare normalized ones, since coercion rounds. */
export function valuesEqual(a: EffectValues, b: EffectValues): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}

/** The maximum length of text parameters, and so of names that they refer to. */
export const maxTextLength = 200;

/** The number of decimals for values of this step: 1 for 0.1 and 0.25, 3 for 0.001. */
export function stepDecimals(step: number): number {
  return step >= 1 ? 0 : Math.min(6, -Math.floor(Math.log10(step) + 1e-9));
}

function coerceNumber({ min, max, step, default: standard }: NumberParam, raw: unknown): number {
  const value = clamp(finiteOr(standard, raw), min, max);
  // Rounds to whole numbers if the step is whole, even if the range begins at 0.1.
  return roundTo(min + Math.round((value - min) / step) * step, stepDecimals(step));
}

type RawPoint = Readonly<Record<string, unknown>>;

const envelopePoint =
  ({ min, max }: EnvelopeParam) =>
  ({ t, v }: RawPoint): RangePoint => ({
    t: clamp(finiteOr(0, t), 0, 1),
    v: clamp(finiteOr(0, v), min, max),
  });

const curvePoint =
  ({ min, max }: CurveParam) =>
  ({ f, g }: RawPoint): CurvePoint => ({
    f: Math.max(1, finiteOr(1, f)),
    g: clamp(finiteOr(0, g), min, max),
  });

/** Makes the curve span the whole range. With `extendEnds`, the gain at the first point also applies below it. */
function coerceTransfer(param: TransferParam, raw: unknown): TransferPoint[] | null {
  const { min = -100, max = 0, extendEnds } = param;
  const level = (value: unknown) => clamp(finiteOr(0, value), min, max);
  const read = ({ x, y }: RawPoint): TransferPoint => ({ x: level(x), y: level(y) });
  const points = readPoints(raw, 2, read, ({ x }) => x);
  if (!points) return null;
  const [{ x, y }] = points;
  if (extendEnds && x > min) points.unshift({ x: min, y: Math.max(min, y + min - x) });
  return points.map((point, i) =>
    i === 0 ? { x: min, y: point.y } : i === points.length - 1 ? { x: max, y: point.y } : point,
  );
}

/** Reads points and sorts them. Null: not a list, or less than `minCount` points. */
function readPoints<Point>(
  raw: unknown,
  minCount: number,
  read: (point: RawPoint) => Point,
  positionOf: (point: Point) => number,
): Point[] | null {
  if (!Array.isArray(raw) || raw.length < minCount) return null;
  return raw.map((point) => read(point ?? {})).sort((a, b) => positionOf(a) - positionOf(b));
}

function finiteOr(fallback: number, value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : fallback;
}
