let lastId = 0;

/**
 * Creates an id that is unique in this program and, by its random part, among stored sessions: these keep their ids,
 * while the counter restarts with the page.
 */
export function newId(prefix: string): string {
  const random = Math.floor(Math.random() * 36 ** 8).toString(36);
  return `${prefix}${(++lastId).toString(36)}${random.padStart(8, '0')}`;
}
