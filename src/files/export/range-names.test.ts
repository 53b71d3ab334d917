import { expect, test } from 'vitest';
import { rangeFileNames } from './range-names';

test('gives ranges unique file names', () => {
  const ranges = ['Verse', 'verse', 'Verse 1.2', '', 'a/b'].map((name, i) => ({ name, number: i + 1 }));
  const taken = () => new Set(['verse.flac', 'range 4.flac']);
  expect(rangeFileNames(ranges, { naming: 'name', prefix: '', format: 'flac' }, taken())).toEqual([
    ...['Verse 2.flac', 'verse 3.flac', 'Verse 1.2.flac', 'Range 4 2.flac', 'a_b.flac'],
  ]);
  expect(rangeFileNames(ranges.slice(3), { naming: 'prefix', prefix: '', format: 'wav' })).toEqual([
    ...['Region 04.wav', 'Region 05.wav'],
  ]);
});
