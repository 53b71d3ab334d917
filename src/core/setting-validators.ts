/**
 * Returns the valid part of a stored value, or undefined if it has the wrong type. Settings files and older versions
 * may contain anything.
 */
export type Validator<Value> = (stored: unknown) => Value | undefined;

/** A setting with a validator of its own. All others are validated by the shape of their default. */
export class Setting<Value> {
  readonly default: Value;
  readonly validate: Validator<Value>;

  constructor(defaultValue: NoInfer<Value>, validate: Validator<Value>) {
    this.default = defaultValue;
    this.validate = validate;
  }
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Accepts any object, for features that validate its fields themselves. */
export const anyObject: Validator<object> = (stored) => (isRecord(stored) ? stored : undefined);

/**
 * Accepts values of the same type as an example: only finite numbers, and only arrays whose items all match. Missing or
 * invalid fields of an object are replaced by those of the example.
 */
export function shapeOf<Value>(example: Value): Validator<Value> {
  const validate: Validator<unknown> = (stored) => {
    if (Array.isArray(example)) return validateAll(stored, shapeOf(example[0]));
    if (typeof example === 'number') return Number.isFinite(stored) ? stored : undefined;
    if (!isRecord(example)) return typeof stored === typeof example ? stored : undefined;
    if (!isRecord(stored)) return undefined;
    const fields = Object.entries(structuredClone(example));
    return {
      ...stored,
      ...Object.fromEntries(fields.map(([name, field]) => [name, shapeOf(field)(stored[name]) ?? field])),
    };
  };
  return validate as Validator<Value>;
}

/** Accepts any finite number and clamps it. */
export function clampedNumber(min: number, max: number): Validator<number> {
  return (stored) => (Number.isFinite(stored) ? Math.min(max, Math.max(min, stored as number)) : undefined);
}

/** Accepts an array and drops its invalid items. */
export function arrayOf<Item>(validate: Validator<Item>): Validator<readonly Item[]> {
  return (stored) =>
    Array.isArray(stored) ? stored.map(validate).filter((item) => item !== undefined) : undefined;
}

/** Accepts an object with any keys and drops its invalid values. */
export function recordOf<Item>(validate: Validator<Item>): Validator<Record<string, Item>> {
  return (stored) => {
    if (!isRecord(stored)) return undefined;
    const entries = Object.entries(stored).map(([name, item]) => [name, validate(item)] as const);
    return Object.fromEntries(entries.filter((entry): entry is [string, Item] => entry[1] !== undefined));
  };
}

/** Returns the validated items of an array, or undefined if any of them is invalid. */
export function validateAll<Item>(stored: unknown, validate: Validator<Item>): Item[] | undefined {
  const items = Array.isArray(stored) ? stored.map(validate) : [undefined];
  return items.every((item) => item !== undefined) ? items : undefined;
}
