import { expect, test } from 'vitest';
import {
  type PlaybackRequest,
  type PlaybackSettings,
  type PlayedDocument,
  planPlayback,
} from './playback-plan';

const selecting = (start: number, end: number, length = 10) => ({
  cursor: 0,
  selection: { start, end },
  length,
  loopEnd: length + 2,
});
/** Ten frames, with a loop that turns back in the bar behind them. Of one, frames 4 to 6 are selected. */
const [document, selected] = [selecting(0, 0), selecting(4, 6)];
const { selection } = selected;

type Settings = Partial<PlaybackSettings>;
const [loops, skips, passes]: Settings[] = [
  { loop: true },
  { skipSelection: true },
  { stopAtSelectionEnd: false },
];
const plan = (
  of: PlayedDocument,
  changed: Settings,
  request: PlaybackRequest,
  current?: ReturnType<typeof planPlayback>,
) =>
  planPlayback(
    of,
    { loop: false, skipSelection: false, stopAtSelectionEnd: true, ...changed },
    request,
    current,
  );

type Path = [from: number, to: number, loop?: object | null, skip?: object];
test.each<[string, PlayedDocument, Settings, PlaybackRequest, Path]>([
  ['to the end', document, {}, { from: 3 }, [3, 10]],
  ['over again at the end', document, {}, { from: 10 }, [0, 10]],
  ['over again also when something is selected', selected, {}, { from: 10 }, [0, 10]],
  ['from within the selection to its end', selected, {}, { from: 5 }, [5, 6]],
  ['past that end on wish', selected, passes, { from: 5 }, [5, 10]],
  ['through a selection behind the cursor', selected, {}, { from: 3 }, [3, 10]],
  ['round all of it', document, loops, { from: 3 }, [3, 10, { start: 0, end: 12 }]],
  ['round the selection', selected, loops, { from: 3 }, [3, 10, selection]],
  ['around the selection', selected, skips, { from: 5 }, [5, 10, null, selection]],
  ['the selection when that is to be heard', selected, skips, { from: 4, skips: false }, [4, 6]],
  ['once, whatever Loop Playback says', document, loops, { loop: false }, [0, 10]],
  ['to a frame, whatever is set', selected, { ...loops, ...skips }, { from: 5, to: 8 }, [5, 8]],
  ['to the end, whatever is selected', selected, skips, { from: 5, to: 'end' }, [5, 10]],
  ['round what a take replaces', selected, {}, { from: 3, to: 99, loop: true }, [3, 99, selection]],
])('plays %s', (_, of, settings, request, [from, to, loop = null, skip = null]) => {
  expect(plan(of, settings, request)).toMatchObject({ from, to, loop, skip });
});

test.each<[string, PlaybackRequest, PlayedDocument, Settings, object]>([
  ['ends with the selection that it began in', { from: 5 }, selecting(2, 8), {}, { to: 8 }],
  ['goes on when that has gone elsewhere', { from: 5 }, selecting(7, 8), {}, { to: 10 }],
  ['is not ended by what is selected around it', { from: 1 }, selecting(2, 8), {}, { to: 10 }],
  [
    'follows the selection with its loop',
    { loop: true },
    selecting(1, 2),
    {},
    { loop: { start: 1, end: 2 } },
  ],
  ['keeps the loop of a selection that was cleared', { loop: true }, document, {}, { loop: selection }],
  ['goes round all of other audio', { loop: true }, selecting(0, 0, 8), {}, { loop: { start: 0, end: 10 } }],
  ['turns back once Loop Playback is on', {}, selected, loops, { loop: selection }],
  ['leaves out the selection once it is to', { from: 5 }, selected, skips, { to: 10, skip: selection }],
])('playback that has come to frame 5 %s', (_, request, of, settings, expected) => {
  expect(plan(of, settings, { ...request, from: 5 }, plan(selected, {}, request))).toMatchObject(expected);
});

test('a loop round all of it turns back with the last bar, also once the tempo is another one', () => {
  const { loop } = plan({ ...document, loopEnd: 15 }, loops, {}, plan(document, loops, {}));
  expect(loop).toEqual({ start: 0, end: 15 });
});
