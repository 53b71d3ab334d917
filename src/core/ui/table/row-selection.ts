/** The selected ids with one more or, when it was among them, one less. */
export function toggleId(selected: ReadonlySet<string>, id: string): Set<string> {
  const changed = new Set(selected);
  if (!changed.delete(id)) changed.add(id);
  return changed;
}

/** The ids from one listed item to another, both included. */
export function idsBetween(listed: readonly { readonly id: string }[], from: string, to: string): string[] {
  const ends = [from, to].map((end) => listed.findIndex(({ id }) => id === end));
  return listed.slice(Math.min(...ends), Math.max(...ends) + 1).map(({ id }) => id);
}
