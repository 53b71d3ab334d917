import { expect, test } from 'vitest';
import { type BackupManifest, leastNeededBackups } from './manifest';

test('a full storage loses the backups of settled sessions first, and never the last one of unsaved work', () => {
  const backup = (key: string, facts: Partial<BackupManifest> = {}) =>
    ({ key, group: key[0], savedAt: Number(key[1]), dirty: true, ...facts }) as BackupManifest;
  let left = [
    ...['a1', 'a2', 'a3'].map((key) => backup(key)),
    ...['b1', 'b2'].map((key) => backup(key, { offered: true, settled: true })),
    backup('c1', { dirty: false }),
    backup('d1', { offered: true }),
  ];
  const deleted: string[] = [];
  for (let next = leastNeededBackups(left); next.length > 0; next = leastNeededBackups(left)) {
    deleted.push(next.map(({ key }) => key).join(' '));
    left = left.filter((manifest) => !next.includes(manifest));
  }
  expect(deleted).toEqual(['b1', 'b2 c1', 'a1', 'a2']);
  expect(left.map(({ key }) => key)).toEqual(['a3', 'd1']);
});
