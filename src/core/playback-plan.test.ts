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
/**
 * Documents of ten frames, whose loop ends with the bar two frames later. In the second one, frames 4 to 6 are
 * selected.
 */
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
  ['from the start if the cursor is at the end', document, {}, { from: 10 }, [0, 10]],
  ['from the start if the cursor is at the end, despite a selection', selected, {}, { from: 10 }, [0, 10]],
  ['from within the selection to its end', selected, {}, { from: 5 }, [5, 6]],
  ['past the end of the selection if that is set', selected, passes, { from: 5 }, [5, 10]],
  ['through a selection after the cursor', selected, {}, { from: 3 }, [3, 10]],
  ['with a loop over the whole document', document, loops, { from: 3 }, [3, 10, { start: 0, end: 12 }]],
  ['with a loop over the selection', selected, loops, { from: 3 }, [3, 10, selection]],
  ['without the selection that it skips', selected, skips, { from: 5 }, [5, 10, null, selection]],
  ['the selection if the request does not skip it', selected, skips, { from: 4, skips: false }, [4, 6]],
  ['once if requested, despite Loop Playback', document, loops, { loop: false }, [0, 10]],
  ['to a frame, despite all settings', selected, { ...loops, ...skips }, { from: 5, to: 8 }, [5, 8]],
  ['to the end, despite a selection', selected, skips, { from: 5, to: 'end' }, [5, 10]],
  ['with a loop over the punch range', selected, {}, { from: 3, to: 99, loop: true }, [3, 99, selection]],
])('plays %s', (_, of, settings, request, [from, to, loop = null, skip = null]) => {
  expect(plan(of, settings, request)).toMatchObject({ from, to, loop, skip });
});

test.each<[string, PlaybackRequest, PlayedDocument, Settings, object]>([
  ['ends with the selection that it began in', { from: 5 }, selecting(2, 8), {}, { to: 8 }],
  ['continues when the selection has moved away', { from: 5 }, selecting(7, 8), {}, { to: 10 }],
  ['is not stopped by a new selection around it', { from: 1 }, selecting(2, 8), {}, { to: 10 }],
  ['moves its loop with the selection', { loop: true }, selecting(1, 2), {}, { loop: { start: 1, end: 2 } }],
  ['keeps the loop of a selection that was cleared', { loop: true }, document, {}, { loop: selection }],
  [
    'loops over the whole document after its length has changed',
    { loop: true },
    selecting(0, 0, 8),
    {},
    { loop: { start: 0, end: 10 } },
  ],
  ['loops once Loop Playback is on', {}, selected, loops, { loop: selection }],
  [
    'skips the selection once Skip Selection is on',
    { from: 5 },
    selected,
    skips,
    { to: 10, skip: selection },
  ],
])('playback at frame 5 %s', (_, request, of, settings, expected) => {
  expect(plan(of, settings, { ...request, from: 5 }, plan(selected, {}, request))).toMatchObject(expected);
});

test('a loop over the whole document ends with the last bar, also after a change of tempo', () => {
  const { loop } = plan({ ...document, loopEnd: 15 }, loops, {}, plan(document, loops, {}));
  expect(loop).toEqual({ start: 0, end: 15 });
});
