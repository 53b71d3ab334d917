import { expect, test } from 'vitest';
import { planRemix, segmentsLength } from './plan';
import { analysisOfBeats } from './test-music';

test.each([
  ['skips a segment for a shorter target', 1920000, [[0, 480000], [1632000, 3072000]], true], // biome-ignore format: a line a case
  ['repeats a segment for a longer target', 4320000, [[0, 2784000], [1536000, 3072000]], true], // biome-ignore format: a line a case
  ['comes as close as possible to a target that does not fit', 384000, [[0, 288000], [1632000, 3072000]], false], // biome-ignore format: a line a case
])('%s', (_, target, segments, fits) => {
  const plan = planRemix(analysisOfBeats(128), { target, edit: 0.5 });
  expect(plan).toMatchObject({ segments, fits, jumps: 1, length: segmentsLength(plan.segments) });
  expect(plan.cost).toBeCloseTo(0.35);
});

test('keeps music that has the target length', () => {
  const { segments, cost, jumps } = planRemix(analysisOfBeats(64), {
    start: 30000,
    target: 64 * 24000 - 30000,
  });
  expect({ segments, cost, jumps }).toEqual({ segments: [[30000, 64 * 24000]], cost: 0, jumps: 0 });
});

test('joins similar beats within the maximum jump, with a minimum number of beats in between', () => {
  // 16 beats that occur four times, with unique beats between them.
  const sounds = Array.from({ length: 128 }, (_, beat) => (beat % 32 < 16 ? beat % 16 : 16 + beat));
  const music = analysisOfBeats(128, sounds);
  const { segments, jumps } = planRemix(music, { target: 64 * 24000, edit: 0, maxJump: 32 });
  expect(jumps).toBe(2);
  const beats = segments.map(([from, to]) => [from / 24000, to / 24000]);
  for (const [k, [from, to]] of beats.entries()) {
    expect(to - from).toBeGreaterThanOrEqual(2);
    if (k === 0) continue;
    expect(from - beats[k - 1][1]).toBe(32);
    expect(sounds[from]).toBe(sounds[beats[k - 1][1]]);
  }
});

test.each([
  ['too few beats', { start: 61 * 24000, target: 24000 }, 'This clip has too few beats to remix.'],
  ['far too long a target', { target: 1e12 }, 'The remix target is too long for this music.'],
])('rejects %s', (_, options, message) => {
  expect(() => planRemix(analysisOfBeats(64), options)).toThrow(message);
});
