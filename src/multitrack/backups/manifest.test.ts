import { expect, test } from 'vitest';
import { type BackupManifest, leastNeededBackups } from './manifest';

test('deletes backups of saved sessions first, and never the last one of unsaved work', () => {
  const backup = (key: string, facts: Partial<BackupManifest> = {}) =>
    ({
      ...{ key, group: key[0], savedAt: Number(key[1]), dirty: true },
      media: [{ file: '', key, frames: 25, channels: 1 }],
      ...facts,
    }) as BackupManifest;
  const manifests = [
    ...['a1', 'a2', 'a3'].map((key) => backup(key)),
    ...['b1', 'b2'].map((key) => backup(key, { offered: true, settled: true })),
    backup('c1', { dirty: false }),
    backup('d1', { offered: true }),
  ];
  const deletedFor = (bytes: number) => leastNeededBackups(manifests, bytes).map(({ key }) => key);
  expect([1, 101, 301, 1e9].map(deletedFor)).toEqual([
    ['b1'],
    ['b1', 'b2', 'c1'],
    ['a1', 'b1', 'b2', 'c1'],
    ['a1', 'a2', 'b1', 'b2', 'c1'],
  ]);
  const shared = ['e1', 'e2', 'e3'].map((key) => backup(key, { media: manifests[0].media }));
  expect(leastNeededBackups(shared, 1)).toEqual([]);
});
