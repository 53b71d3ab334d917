import { expect, test } from 'vitest';
import { punchRange } from './punch-range';

test.each([
  ['the selection, wherever the playhead is', [200, 300], 700, [200, 300]],
  ['nothing with the playhead at the end of the document', [200, 300], 1000, null],
  ['nothing with the playhead in the empty time after the end', [200, 300], 1500, null],
  ['nothing with the playhead at the end and everything selected', [0, 1000], 1000, null],
  ['a selection in the empty time', [1200, 1500], 1500, [1200, 1500]],
  ['nothing without a selection', [200, 200], 200, null],
])('a recording overwrites %s', (_, [start, end], playhead, expected) => {
  const document = { selection: { start, end, channels: [] }, length: 1000 };
  const range = punchRange(document, playhead);
  expect(range && [range.start, range.end]).toEqual(expected);
});
