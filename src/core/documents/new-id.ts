let lastId = 0;

/**
 * A name that is unique in this program and, for all practical ends, among sessions: a stored one comes back with its
 * ids while the count begins anew, and a second source with the id of a first would take its place. Nothing reads its
 * parts.
 */
export function newId(prefix: string): string {
  const random = Math.floor(Math.random() * 36 ** 8).toString(36);
  return `${prefix}${(++lastId).toString(36)}${random.padStart(8, '0')}`;
}
