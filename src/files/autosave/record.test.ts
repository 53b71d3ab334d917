import { expect, test } from 'vitest';
import { AudioDocument } from '../../audio/audio-document';
import { buildAutosaveRecord, isAutosaveRecord, pickAutosaveDocuments } from './record';

/** A document of the given size in MB. */
const megabytes = (size: number) =>
  AudioDocument.blank({ name: `${size}`, channels: 1, sampleRate: 250_000, seconds: size });

test.each([
  [[1000, 400], 1500, ['400', '1000']],
  [[1000, 600], 1500, ['600']],
  [[800, 700, 600], 1500, ['600', '700']],
  [[1000], 500, []],
])('of %j MB, room for %i MB takes %j', (sizes, room, taken) => {
  const picked = pickAutosaveDocuments(sizes.map(megabytes), room * 1e6);
  expect(picked.map(({ name }) => name)).toEqual(taken);
});

test('rejects a record that refers to files of other copies', () => {
  const record = buildAutosaveRecord(megabytes(1), 'tab-f1', 'tab');
  expect(isAutosaveRecord(JSON.parse(JSON.stringify(record)))).toBe(true);
  for (const wrong of [{ key: '../x' }, { key: 'a.b' }, { version: 2 }, { channels: 0 }, { frames: null }]) {
    expect(isAutosaveRecord({ ...record, ...wrong })).toBe(false);
  }
});
