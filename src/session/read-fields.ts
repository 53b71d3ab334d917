import { clampedNumber, isRecord, type Validator } from '../core/setting-validators';

type Fields<Value> = { [Name in keyof Value]?: Validator<Value[Name]> };

const farthestFrame = 2 ** 40;

/** Reads the fields that have the right shape, and leaves out the others. */
export function fieldsOf<Value>(fields: Fields<Value>): Validator<Partial<Value>> {
  const readers = Object.entries(fields) as [string, Validator<unknown>][];
  return (stored) => {
    if (!isRecord(stored)) return undefined;
    const read = readers.map(([name, reader]) => [name, reader(stored[name])] as const);
    return Object.fromEntries(read.filter(([, value]) => value !== undefined)) as Partial<Value>;
  };
}

export function oneOf<Value>(values: Iterable<Value>): Validator<Value> {
  const allowed = new Set<unknown>(values);
  return (stored) => (allowed.has(stored) ? (stored as Value) : undefined);
}

export const flag: Validator<boolean> = (stored) => (typeof stored === 'boolean' ? stored : undefined);

/** A name or an id. */
export const text: Validator<string> = (stored) =>
  typeof stored === 'string' ? stored.slice(0, 1000) : undefined;

/** What people may have written at any length. */
export const longText: Validator<string> = (stored) => (typeof stored === 'string' ? stored : undefined);

/** The place of media beside a session: never other files of whoever opens it. */
export const mediaFile: Validator<string> = (stored) =>
  typeof stored === 'string' && !/^[\\/]|^[a-z]+:|(^|[\\/])\.\.([\\/]|$)/i.test(stored) ? stored : undefined;

export const frame = wholeWithin(0, farthestFrame);

/** One that may lie before the beginning. */
export const anyFrame = wholeWithin(-farthestFrame, farthestFrame);

function wholeWithin(least: number, most: number): Validator<number> {
  return (stored) => {
    const value = clampedNumber(least, most)(stored);
    return value === undefined ? undefined : Math.round(value);
  };
}
