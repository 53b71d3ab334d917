/**
 * The record with these fields, and the very same one when it has them already: what an edit leaves alone is neither
 * drawn nor sent nor recorded anew. A list of the same items counts as the same list.
 */
export function withChanges<Value extends object>(record: Value, changes: Partial<Value>): Value {
  let changed = record;
  for (const key of Object.keys(changes) as (keyof Value)[]) {
    const value = changes[key] as Value[keyof Value];
    if (isSame(record[key], value)) continue;
    if (changed === record) changed = { ...record };
    changed[key] = value;
  }
  return changed;
}

function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false;
  return a.every((item, index) => item === b[index]);
}
