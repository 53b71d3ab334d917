import { expect, test } from 'vitest';
import type { PlayPath } from './mix/play-path';
import { Playhead } from './playhead';

const loop: PlayPath = { to: null, loop: { start: 1000, end: 2000 } };
const skip: PlayPath = { to: 5000, loop: null, skip: { start: 1000, end: 2000 } };

/** The sample rate is 1 Hz, so that times equal frames. */
test.each<[string, PlayPath, { from: number; reported?: number; jumped?: boolean }, number, number]>([
  [
    'extrapolates from the last reported position',
    { to: null, loop: null },
    { from: 0, reported: 500 },
    100,
    600,
  ],
  ['stays at the start until the latency has passed', { to: null, loop: null }, { from: 500 }, -30, 500],
  ['stays at the end', { to: 600, loop: null }, { from: 500 }, 300, 600],
  ['wraps around in a loop', loop, { from: 1500 }, 2700, 1200],
  ['continues to a loop from before it', loop, { from: 10 }, 500, 510],
  [
    'is still at the end of the loop right after its jump',
    loop,
    { from: 1500, reported: 1000, jumped: true },
    -30,
    1970,
  ],
  ['jumps over a skipped range', skip, { from: 900 }, 150, 2050],
  [
    'is still before a skipped range right after its jump',
    skip,
    { from: 900, reported: 2000, jumped: true },
    -30,
    970,
  ],
  ['continues after a skipped range', skip, { from: 900, reported: 2000, jumped: true }, 30, 2030],
  ['ignores a skipped range before the start', skip, { from: 3000 }, 100, 3100],
])('%s', (_, path, { from, reported, jumped }, elapsed, expected) => {
  const playhead = new Playhead();
  playhead.path = path;
  playhead.reset({ frame: from, time: 0 });
  if (reported !== undefined) playhead.update({ frame: reported, time: 0 }, jumped);
  expect(playhead.at(elapsed, 1)).toBe(expected);
});
