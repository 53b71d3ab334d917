/**
 * Sets fields of a record. If all have these values already, returns the same object, so that nothing is drawn, sent or
 * recorded again. Arrays are compared by their items.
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
