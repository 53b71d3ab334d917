import { isRecord } from './setting-validators';

/**
 * Three-way merge of a setting: this tab has changed `before` to `after`, and another one may have changed it to
 * `stored`. In arrays and objects, only the entries that were changed here replace the stored ones.
 */
export function mergeThreeWay(before: unknown, after: unknown, stored: unknown): unknown {
  if (isRecord(after) && isRecord(stored)) {
    const old = isRecord(before) ? before : {};
    const kept = Object.entries(stored).filter(
      ([name]) => Object.hasOwn(after, name) || !Object.hasOwn(old, name),
    );
    const changed = Object.entries(after).filter(([name, entry]) => !isEqual(entry, ownValue(old, name)));
    return Object.fromEntries([...kept, ...changed]);
  }
  if (!Array.isArray(after) || !Array.isArray(stored)) return after;
  const old = new Map((Array.isArray(before) ? before : []).map((entry) => [identityOf(entry), entry]));
  const theirs = new Map(stored.map((entry) => [identityOf(entry), entry]));
  const ours = new Set(after.map(identityOf));
  const merged = after.flatMap((entry) => {
    const key = identityOf(entry);
    if (!old.has(key) || !isEqual(entry, old.get(key))) return [entry];
    // Unchanged here, so the stored entry counts, or its deletion.
    return theirs.has(key) ? [theirs.get(key)] : [];
  });
  return [
    ...merged,
    ...stored.filter((entry) => !ours.has(identityOf(entry)) && !old.has(identityOf(entry))),
  ];
}

/** The identity of an array entry. */
function identityOf(entry: unknown): unknown {
  if (!isRecord(entry)) return JSON.stringify(entry);
  return entry.id ?? entry.path ?? entry.name ?? JSON.stringify(entry);
}

function ownValue(record: Record<string, unknown>, name: string): unknown {
  return Object.hasOwn(record, name) ? record[name] : undefined;
}

function isEqual(one: unknown, other: unknown): boolean {
  return one === other || JSON.stringify(one) === JSON.stringify(other);
}
