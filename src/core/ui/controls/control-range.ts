/** A scale on which a control travels unevenly, such as a logarithmic one. Places run from 0 to 1. */
export interface ControlScale {
  toNormalized(value: number): number;
  fromNormalized(place: number): number;
}

/** The values that a control can take, and how it moves through them. */
export interface ControlRange {
  readonly min?: number;
  readonly max?: number;
  /** The grid that values keep to, 1 unless given. With a scale it is a distance of places. */
  readonly step?: number;
  readonly scale?: ControlScale;
  /** The valid value nearest to a typed one. Default: the nearest on the grid. */
  coerce?(value: number): number;
}

/** The nearest multiple of the step, without the noise of binary fractions. */
export function snapToStep(value: number, step = 0): number {
  // Adding 0 turns a negative zero into the usual one.
  return step > 0 ? Number((Math.round(value / step) * step).toFixed(10)) + 0 : value;
}

/** What a typed value or a default becomes. */
export function coerceToRange(range: ControlRange, value: number): number {
  const { min = -Infinity, max = Infinity, step = 1, scale, coerce } = range;
  if (coerce) return Number.isFinite(value) ? coerce(value) : value;
  return Math.min(max, Math.max(min, scale ? value : snapToStep(value, step)));
}

/** The value so many steps from another. Parts of steps count while a control is dragged. */
export function moveInRange(range: ControlRange, from: number, steps: number): number {
  const { step = 1, scale } = range;
  if (!scale) return coerceToRange(range, from + steps * step);
  const place = snapToStep(scale.toNormalized(from) + steps * step, step);
  return scale.fromNormalized(Math.min(1, Math.max(0, place)));
}

/** The same for a key. Where steps are finer than the values, it goes on to the next value. */
export function stepInRange(range: ControlRange, from: number, steps: number): number {
  const { step = 1, scale } = range;
  let value = moveInRange(range, from, steps);
  for (let more = 1; scale && value === from && more * step < 1; more++) {
    value = moveInRange(range, from, steps + more * Math.sign(steps));
  }
  return value;
}

/** The place of a value between the ends of its range, from 0 to 1. */
export function normalizedValue({ min = 0, max = 1, scale }: ControlRange, value: number): number {
  const place = scale ? scale.toNormalized(value) : (value - min) / (max - min);
  return Math.min(1, Math.max(0, place || 0));
}
