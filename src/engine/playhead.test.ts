import { expect, test } from 'vitest';
import type { PlayPath } from './mix/play-path';
import { Playhead } from './playhead';

const loop: PlayPath = { to: null, loop: { start: 1000, end: 2000 } };
const skip: PlayPath = { to: 5000, loop: null, skip: { start: 1000, end: 2000 } };

/** One frame a second, so that times are frames. */
test.each<[string, PlayPath, { from: number; seen?: number; jumped?: boolean }, number, number]>([
  ['moves on from where it was seen', { to: null, loop: null }, { from: 0, seen: 500 }, 100, 600],
  [
    'is not before the start while the first sound is on its way',
    { to: null, loop: null },
    { from: 500 },
    -30,
    500,
  ],
  ['does not pass the end', { to: 600, loop: null }, { from: 500 }, 300, 600],
  ['goes round a loop', loop, { from: 1500 }, 2700, 1200],
  ['comes to a loop from before it', loop, { from: 10 }, 500, 510],
  [
    'still hears the end of the loop after the jump',
    loop,
    { from: 1500, seen: 1000, jumped: true },
    -30,
    1970,
  ],
  ['leaves out what is skipped', skip, { from: 900 }, 150, 2050],
  ['still hears what was before it after the jump', skip, { from: 900, seen: 2000, jumped: true }, -30, 970],
  ['goes on behind it', skip, { from: 900, seen: 2000, jumped: true }, 30, 2030],
  ['plays on from behind it', skip, { from: 3000 }, 100, 3100],
])('%s', (_, path, { from, seen, jumped }, elapsed, expected) => {
  const playhead = new Playhead();
  playhead.path = path;
  playhead.reset({ frame: from, time: 0 });
  if (seen !== undefined) playhead.update({ frame: seen, time: 0 }, jumped);
  expect(playhead.at(elapsed, 1)).toBe(expected);
});
