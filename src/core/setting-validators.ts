/**
 * What a stored value says, or undefined where it has the wrong shape. Settings files and older versions may have
 * stored anything.
 */
export type Validator<Value> = (stored: unknown) => Value | undefined;

/** A setting that needs a reader of its own. All others are read as values like their default. */
export class Setting<Value> {
  readonly default: Value;
  readonly validate: Validator<Value>;

  constructor(defaultValue: NoInfer<Value>, read: Validator<Value>) {
    this.default = defaultValue;
    this.validate = read;
  }
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** For records whose fields are checked by those who know them. */
export const anyObject: Validator<object> = (stored) => (isRecord(stored) ? stored : undefined);

/**
 * Reads what has the kind of the sample: a finite number for a number, numbers only for a list of numbers. A record
 * takes the sample's fields where it has none, or wrong ones.
 */
export function shapeOf<Value>(sample: Value): Validator<Value> {
  const read: Validator<unknown> = (stored) => {
    if (Array.isArray(sample)) return validateAll(stored, shapeOf(sample[0]));
    if (typeof sample === 'number') return Number.isFinite(stored) ? stored : undefined;
    if (!isRecord(sample)) return typeof stored === typeof sample ? stored : undefined;
    if (!isRecord(stored)) return undefined;
    const fields = Object.entries(structuredClone(sample));
    return {
      ...stored,
      ...Object.fromEntries(fields.map(([name, field]) => [name, shapeOf(field)(stored[name]) ?? field])),
    };
  };
  return read as Validator<Value>;
}

/** Reads a number and brings it into a range outside of which nothing good comes of it. */
export function clampedNumber(least: number, most: number): Validator<number> {
  return (stored) =>
    Number.isFinite(stored) ? Math.min(most, Math.max(least, stored as number)) : undefined;
}

/** Reads a list and leaves out the entries of the wrong shape. */
export function arrayOf<Item>(read: Validator<Item>): Validator<readonly Item[]> {
  return (stored) =>
    Array.isArray(stored) ? stored.map(read).filter((item) => item !== undefined) : undefined;
}

/** Reads a record of any names and leaves out the entries of the wrong shape. */
export function recordOf<Item>(read: Validator<Item>): Validator<Record<string, Item>> {
  return (stored) => {
    if (!isRecord(stored)) return undefined;
    const entries = Object.entries(stored).map(([name, item]) => [name, read(item)] as const);
    return Object.fromEntries(entries.filter((entry): entry is [string, Item] => entry[1] !== undefined));
  };
}

/** Reads a list whose entries only make sense together. */
export function validateAll<Item>(stored: unknown, read: Validator<Item>): Item[] | undefined {
  const items = Array.isArray(stored) ? stored.map(read) : [undefined];
  return items.every((item) => item !== undefined) ? items : undefined;
}
