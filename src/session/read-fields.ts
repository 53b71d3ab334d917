import { clampedNumber, isRecord, type Validator } from '../core/setting-validators';

type Fields<Value> = { [Name in keyof Value]?: Validator<Value[Name]> };

const maxFrame = 2 ** 40;

/** Reads the fields with valid values and ignores all others. */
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

/** A text of any length. */
export const longText: Validator<string> = (stored) => (typeof stored === 'string' ? stored : undefined);

/**
 * A path relative to the session file. It can't leave that folder, so that a session can't read other files of its
 * user.
 */
export const mediaFile: Validator<string> = (stored) =>
  typeof stored === 'string' && !/^[\\/]|^[a-z]+:|(^|[\\/])\.\.([\\/]|$)/i.test(stored) ? stored : undefined;

export const frame = roundedNumber(0, maxFrame);

/** Can be negative. */
export const signedFrame = roundedNumber(-maxFrame, maxFrame);

function roundedNumber(min: number, max: number): Validator<number> {
  return (stored) => {
    const value = clampedNumber(min, max)(stored);
    return value === undefined ? undefined : Math.round(value);
  };
}
