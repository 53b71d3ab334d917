import { expect, test } from 'vitest';
import { addClips } from './edits/clips';
import { sessionWith } from './edits/test-session';
import { rippleDeleteTime } from './edits/time';
import { splitClipsAt, trimClip } from './edits/trim';
import { makeSource, mixSession } from './graph/test-render';
import { clipEnd } from './queries';
import type { Clip, SessionState } from './records';

const pool = new Map([
  makeSource('take', 4000, () => 0.5),
  makeSource('new', 4000, () => 0.25),
  makeSource('old', 4000, () => -0.5),
]);
const frames = 1024;

function render(state: SessionState): Float32Array {
  return mixSession({ ...state, sampleRate: 8000 }, pool, frames)[0];
}

type Place = Partial<Clip> & { span: [start: number, end: number] };

const old = { sourceId: 'old' };
const phrase: Place = { span: [200, 800], sourceId: 'new' };

/** The lowest clip first. */
test.each<[string, Record<string, Place>]>([
  ['ends below a phrase', { old: { ...old, span: [0, 700] }, take: { span: [0, 1000] }, phrase }],
  ['starts below a phrase', { old: { ...old, span: [400, 1000] }, take: { span: [0, 1000] }, phrase }],
  ['is below a crossfade', { take: { span: [0, 600] }, old: { ...old, span: [300, 380] }, phrase }],
  ['is below a phrase and a take', { take: { span: [0, 600] }, old: { ...old, span: [250, 750] }, phrase }],
  [
    'is below two adjacent clips',
    { old: { ...old, span: [300, 700] }, take: { span: [0, 500] }, phrase: { ...phrase, span: [500, 1000] } },
  ],
  [
    'is below two crossfading clips',
    { old: { ...old, span: [300, 700] }, take: { span: [0, 530] }, phrase: { ...phrase, span: [500, 1000] } },
  ],
])('mutes a covered clip that %s, split or not', (_, clips) => {
  const state = sessionWith(clips);
  const without = render({ ...state, clips: state.clips.filter(({ id }) => id !== 'old') });
  expect(render(state)).toEqual(without);
  expect(render(splitClipsAt(state, null, 450))).toEqual(without);
});

test('covers a take with cuts like one without', () => {
  const take = sessionWith({ take: { span: [0, 1200] } });
  const { clips } = sessionWith({ phrase });
  const covered = render(addClips(take, clips)).subarray(0, 1000);
  for (const cut of [splitClipsAt(take, null, 500), rippleDeleteTime(take, 500, 600)]) {
    expect(render(addClips(cut, clips)).subarray(0, 1000)).toEqual(covered);
  }
});

test('keeps a split within a crossfade inaudible when both ends of the clip are trimmed', () => {
  const whole = sessionWith({ take: { span: [0, 600] }, phrase });
  const split = splitClipsAt(whole, ['phrase'], 400);
  const trimmed = [whole, split].map((state) => {
    const begun = trimClip(state, 'phrase', 'in', 230);
    return render(trimClip(begun, begun.clips.at(-1)!.id, 'out', 750));
  });
  expect(trimmed[1]).toEqual(trimmed[0]);
});

/** Deterministic random sessions, with a frame to cut each at. */
function randomSessions(count: number): { state: SessionState; at: number }[] {
  let seed = 7;
  const below = (limit: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  return Array.from({ length: count }, () => {
    const places = Array.from({ length: 2 + below(4) }, (_, i): [string, Place] => {
      const start = below(500);
      return [`${i}`, { span: [start, start + 20 + below(400)], offset: 100 + 500 * i, z: below(3) }];
    });
    return { state: sessionWith(Object.fromEntries(places)), at: below(800) };
  });
}

test('plays overlapping clips at the level of a single one', () => {
  for (const { state } of randomSessions(500)) {
    const output = render(state);
    const off = output.findIndex((sample, frame) => {
      const isCovered = state.clips.some((clip) => clip.start <= frame && clipEnd(clip) > frame);
      return Math.abs(sample - (isCovered ? 0.5 : 0)) > 0.02;
    });
    expect(off, JSON.stringify(state.clips)).toBe(-1);
  }
});

test('raises no level when time is deleted from crossfades', () => {
  for (const { state, at } of randomSessions(500)) {
    const peak = Math.max(...render(rippleDeleteTime(state, at, at + 70)));
    expect(peak, `${at} ${JSON.stringify(state.clips)}`).toBeLessThan(0.6);
  }
});
