import { expect, test } from 'vitest';
import { passageToReplace } from './passage-to-replace';

test.each([
  ['the selection, wherever else the playhead is', [200, 300], 700, [200, 300]],
  ['none when the playhead was sent to the end of the document', [200, 300], 1000, null],
  ['none when it is in the empty time behind that', [200, 300], 1500, null],
  ['none there when all is selected', [0, 1000], 1000, null],
  ['a selection in the empty time', [1200, 1500], 1500, [1200, 1500]],
  ['none without a selection', [200, 200], 200, null],
])('a recording replaces %s', (_, [start, end], playhead, replaced) => {
  const document = { selection: { start, end, channels: [] }, length: 1000 };
  const passage = passageToReplace(document, playhead);
  expect(passage && [passage.start, passage.end]).toEqual(replaced);
});
