import { expect, test } from 'vitest';
import { addClips } from './edits/clips';
import { sessionWith } from './edits/test-session';
import { rippleDeleteTime } from './edits/time';
import { splitClipsAt, trimClip } from './edits/trim';
import { makeSource, renderSession } from './graph/test-render';
import { clipEnd } from './queries';
import type { Clip, SessionState } from './records';

const pool = new Map([
  makeSource('take', 4000, () => 0.5),
  makeSource('new', 4000, () => 0.25),
  makeSource('old', 4000, () => -0.5),
]);
const frames = 1024;

function hear(state: SessionState): Float32Array {
  return renderSession({ ...state, sampleRate: 8000 }, pool, frames)[0];
}

type Place = Partial<Clip> & { span: [start: number, end: number] };

const old = { sourceId: 'old' };
const phrase: Place = { span: [200, 800], sourceId: 'new' };

/** The lowest clip first. */
test.each<[string, Record<string, Place>]>([
  [
    'an old take that ends below a phrase',
    { old: { ...old, span: [0, 700] }, take: { span: [0, 1000] }, phrase },
  ],
  [
    'an old take that begins there',
    { old: { ...old, span: [400, 1000] }, take: { span: [0, 1000] }, phrase },
  ],
  ['a patch under a crossfade', { take: { span: [0, 600] }, old: { ...old, span: [300, 380] }, phrase }],
  [
    'an old phrase under a longer one',
    { take: { span: [0, 600] }, old: { ...old, span: [250, 750] }, phrase },
  ],
  [
    'an old phrase where two clips on it meet',
    { old: { ...old, span: [300, 700] }, take: { span: [0, 500] }, phrase: { ...phrase, span: [500, 1000] } },
  ],
  [
    'an old phrase where two clips on it crossfade',
    { old: { ...old, span: [300, 700] }, take: { span: [0, 530] }, phrase: { ...phrase, span: [500, 1000] } },
  ],
])('%s changes nothing that is heard, split or not', (_, clips) => {
  const state = sessionWith(clips);
  const without = hear({ ...state, clips: state.clips.filter(({ id }) => id !== 'old') });
  expect(hear(state)).toEqual(without);
  expect(hear(splitClipsAt(state, null, 450))).toEqual(without);
});

test('a phrase covers a take with cuts as it covers one without', () => {
  const take = sessionWith({ take: { span: [0, 1200] } });
  const { clips } = sessionWith({ phrase });
  const covered = hear(addClips(take, clips)).subarray(0, 1000);
  for (const cut of [splitClipsAt(take, null, 500), rippleDeleteTime(take, 500, 600)]) {
    expect(hear(addClips(cut, clips)).subarray(0, 1000)).toEqual(covered);
  }
});

test('a split within a crossfade stays inaudible when both ends of the clip are trimmed', () => {
  const whole = sessionWith({ take: { span: [0, 600] }, phrase });
  const split = splitClipsAt(whole, ['phrase'], 400);
  const trimmed = [whole, split].map((state) => {
    const begun = trimClip(state, 'phrase', 'in', 230);
    return hear(trimClip(begun, begun.clips.at(-1)!.id, 'out', 750));
  });
  expect(trimmed[1]).toEqual(trimmed[0]);
});

/** The same random sessions every time, with frames to cut them at. */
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

test('wherever clips lie, the sound is as loud as one of them', () => {
  for (const { state } of randomSessions(500)) {
    const heard = hear(state);
    const off = heard.findIndex((sample, frame) => {
      const isCovered = state.clips.some((clip) => clip.start <= frame && clipEnd(clip) > frame);
      return Math.abs(sample - (isCovered ? 0.5 : 0)) > 0.02;
    });
    expect(off, JSON.stringify(state.clips)).toBe(-1);
  }
});

test('wherever time is taken out of crossfades, nothing gets louder', () => {
  for (const { state, at } of randomSessions(500)) {
    const peak = Math.max(...hear(rippleDeleteTime(state, at, at + 70)));
    expect(peak, `${at} ${JSON.stringify(state.clips)}`).toBeLessThan(0.6);
  }
});
