/** A nonlinear scale of a control, such as a logarithmic one. Normalized values run from 0 to 1. */
export interface ControlScale {
  toNormalized(value: number): number;
  fromNormalized(place: number): number;
}

/** The valid values of a control, and their steps. */
export interface ControlRange {
  readonly min?: number;
  readonly max?: number;
  /** The distance between values. Default: 1. With a scale, it is a distance of normalized values. */
  readonly step?: number;
  readonly scale?: ControlScale;
  /** Returns the valid value that is nearest to a typed one. Default: the nearest step. */
  coerce?(value: number): number;
}

/** Returns the nearest multiple of the step, without floating-point noise. */
export function snapToStep(value: number, step = 0): number {
  // Adding 0 turns -0 into 0.
  return step > 0 ? Number((Math.round(value / step) * step).toFixed(10)) + 0 : value;
}

/** Returns the valid value for a typed value or a default. */
export function coerceToRange(range: ControlRange, value: number): number {
  const { min = -Infinity, max = Infinity, step = 1, scale, coerce } = range;
  if (coerce) return Number.isFinite(value) ? coerce(value) : value;
  return Math.min(max, Math.max(min, scale ? value : snapToStep(value, step)));
}

/** Returns the value a number of steps from another. Drags add up fractions of steps. */
export function moveInRange(range: ControlRange, from: number, steps: number): number {
  const { step = 1, scale } = range;
  if (!scale) return coerceToRange(range, from + steps * step);
  const place = snapToStep(scale.toNormalized(from) + steps * step, step);
  return scale.fromNormalized(Math.min(1, Math.max(0, place)));
}

/** Like `moveInRange`, for keys: if a step is too small to change the value, it is repeated until it does. */
export function stepInRange(range: ControlRange, from: number, steps: number): number {
  const { step = 1, scale } = range;
  let value = moveInRange(range, from, steps);
  for (let more = 1; scale && value === from && more * step < 1; more++) {
    value = moveInRange(range, from, steps + more * Math.sign(steps));
  }
  return value;
}

/** Returns the normalized position of a value in its range, from 0 to 1. */
export function normalizedValue({ min = 0, max = 1, scale }: ControlRange, value: number): number {
  const place = scale ? scale.toNormalized(value) : (value - min) / (max - min);
  return Math.min(1, Math.max(0, place || 0));
}
