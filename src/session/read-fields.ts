import { isRecord, type Reader, within } from '../core/setting-shape';

type Fields<Value> = { [Name in keyof Value]?: Reader<Value[Name]> };

const farthestFrame = 2 ** 40;

/** Reads the fields that have the right shape, and leaves out the others. */
export function fieldsOf<Value>(fields: Fields<Value>): Reader<Partial<Value>> {
  const readers = Object.entries(fields) as [string, Reader<unknown>][];
  return (stored) => {
    if (!isRecord(stored)) return undefined;
    const read = readers.map(([name, reader]) => [name, reader(stored[name])] as const);
    return Object.fromEntries(read.filter(([, value]) => value !== undefined)) as Partial<Value>;
  };
}

export function oneOf<Value>(values: Iterable<Value>): Reader<Value> {
  const allowed = new Set<unknown>(values);
  return (stored) => (allowed.has(stored) ? (stored as Value) : undefined);
}

export const flag: Reader<boolean> = (stored) => (typeof stored === 'boolean' ? stored : undefined);

/** A name or an id. */
export const text: Reader<string> = (stored) =>
  typeof stored === 'string' ? stored.slice(0, 1000) : undefined;

/** What people may have written at any length. */
export const longText: Reader<string> = (stored) => (typeof stored === 'string' ? stored : undefined);

/** The place of media beside a session: never other files of whoever opens it. */
export const mediaFile: Reader<string> = (stored) =>
  typeof stored === 'string' && !/^[\\/]|^[a-z]+:|(^|[\\/])\.\.([\\/]|$)/i.test(stored) ? stored : undefined;

export const frame = wholeWithin(0, farthestFrame);

/** One that may lie before the beginning. */
export const anyFrame = wholeWithin(-farthestFrame, farthestFrame);

function wholeWithin(least: number, most: number): Reader<number> {
  return (stored) => {
    const value = within(least, most)(stored);
    return value === undefined ? undefined : Math.round(value);
  };
}
