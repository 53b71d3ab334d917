import { isRecord } from './setting-validators';

/**
 * What a stored setting becomes when someone changes it from `before` to `after` while it has become `stored`
 * elsewhere, as in another tab: lists and records take over the entries that changed, and leave the others alone.
 */
export function mergeThreeWay(before: unknown, after: unknown, stored: unknown): unknown {
  if (isRecord(after) && isRecord(stored)) {
    const old = isRecord(before) ? before : {};
    const kept = Object.entries(stored).filter(
      ([name]) => Object.hasOwn(after, name) || !Object.hasOwn(old, name),
    );
    const changed = Object.entries(after).filter(([name, entry]) => !same(entry, own(old, name)));
    return Object.fromEntries([...kept, ...changed]);
  }
  if (!Array.isArray(after) || !Array.isArray(stored)) return after;
  const old = new Map((Array.isArray(before) ? before : []).map((entry) => [keyOf(entry), entry]));
  const theirs = new Map(stored.map((entry) => [keyOf(entry), entry]));
  const ours = new Set(after.map(keyOf));
  const merged = after.flatMap((entry) => {
    const key = keyOf(entry);
    if (!old.has(key) || !same(entry, old.get(key))) return [entry];
    // Untouched here: as it is there, which may be gone.
    return theirs.has(key) ? [theirs.get(key)] : [];
  });
  return [...merged, ...stored.filter((entry) => !ours.has(keyOf(entry)) && !old.has(keyOf(entry)))];
}

/** What names an entry of a list. */
function keyOf(entry: unknown): unknown {
  if (!isRecord(entry)) return JSON.stringify(entry);
  return entry.id ?? entry.path ?? entry.name ?? JSON.stringify(entry);
}

function own(record: Record<string, unknown>, name: string): unknown {
  return Object.hasOwn(record, name) ? record[name] : undefined;
}

function same(one: unknown, other: unknown): boolean {
  return one === other || JSON.stringify(one) === JSON.stringify(other);
}
