import { expect, test } from 'vitest';
import { automationFrames } from '../../engine/mix/fader';
import { makeSource, mixSession } from '../graph/test-render';
import type { Pool } from '../pool';
import { clipEnd } from '../queries';
import type { SessionState } from '../records';
import { createVideoClip } from '../video';
import { addClips } from './clips';
import { sessionWith } from './test-session';
import { cutTimeFromClips, rippleDeleteClips, rippleDeleteTime } from './time';
import { piecesWithin, splitClipsAt } from './trim';

const length = 24_000;
const inaudible = 1e-5;
/**
 * The mixer updates automation at multiples of this number of frames. Deleted ranges of such a length keep later
 * positions on that grid.
 */
const cell = automationFrames;

/** Noise, so that no frame sounds like another one. */
function noise(id: string, frames: number, seed: number) {
  let state = seed;
  return makeSource(id, frames, () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647 - 0.5;
  });
}

const pool: Pool = new Map([noise('take', 20_000, 1), noise('other', 20_000, 2), noise('beat', 1300, 3)]);

const lane = (...points: [t: number, v: number][]) => points.map(([t, v]) => ({ t, v }));

/** A session that combines overlaps, fades, loops, envelopes and automation. */
const mix: SessionState = (() => {
  const state = sessionWith(
    {
      intro: { span: [500, 7000], fadeIn: { length: 1500, curve: 2 }, groupId: 'g' },
      verse: { span: [5000, 13_000], sourceId: 'other', fadeIn: { length: 0, curve: 0.5 } },
      chorus: { span: [11_000, 18_000], offset: 300, crossfade: 'asymmetric', groupId: 'g' },
      shout: { span: [8000, 9000], sourceId: 'other', offset: 9000, z: 1, gain: -3 },
      end: { span: [17_000, 23_000], fadeOut: { length: 3000, curve: -0.4 } },
      beat: { span: [0, 22_000], trackId: 'two', sourceId: 'beat', loop: true, offset: 200 },
      steady: {
        span: [2000, 20_000],
        trackId: 'three',
        volumeEnv: lane([0, -96], [4000, 0], [9000, -30], [16_000, 6]),
        panEnv: lane([1000, -100], [12_000, 100]),
        fadeIn: { length: 4000, curve: 0.5 },
        fadeOut: { length: 17_000, curve: 0 },
      },
    },
    [{ id: 'one' }, { id: 'two' }, { id: 'three' }],
  );
  const [one, two, three] = state.tracks;
  return {
    ...state,
    tracks: [
      one,
      { ...two, automation: { volume: lane([3000, 0], [15_000, -96]), pan: lane([0, 50], [20_000, -50]) } },
      three,
    ],
    master: { ...state.master, automation: { volume: lane([1000, -20], [9000, 0], [21_000, -6]), pan: [] } },
    video: createVideoClip({ sourceId: 'film', start: 4000, offset: 100, length: 16_000 }),
  };
})();

const whole = render(mix);

function render(state: SessionState): Float32Array[] {
  return mixSession(state, pool, length);
}

/** The largest difference between two renders, over frames of the first one and as many of the other one. */
function difference(one: Float32Array[], other: Float32Array[], from = 0, to = length, shift = 0): number {
  let max = 0;
  one.forEach((samples, channel) => {
    for (let i = from; i < to; i++) {
      max = Math.max(max, Math.abs(samples[i] - other[channel][i + shift]));
    }
  });
  return max;
}

const places = [
  1, 600, 1999, 2700, 5000, 5001, 6100, 7000, 8500, 9000, 11_000, 12_345, 13_000, 17_500, 20_500, 22_999,
];

test.each(places)('sounds the same after all clips are split at %i', (frame) => {
  const split = splitClipsAt(mix, null, frame);
  expect(difference(whole, render(split))).toBeLessThan(inaudible);
  const again = splitClipsAt(split, null, frame + 300);
  expect(difference(whole, render(again))).toBeLessThan(inaudible);
});

test.each(mix.clips.map((clip) => [clip.id, clip] as const))(
  'sounds the same after only %s is split',
  (id, clip) => {
    for (const share of [0.01, 0.2, 0.37, 0.5, 0.81, 0.99]) {
      const split = splitClipsAt(mix, [id], clip.start + clip.length * share);
      expect(difference(whole, render(split)), `${share}`).toBeLessThan(inaudible);
    }
  },
);

test.each([
  [100, 484],
  [900, 1924],
  [5500, 6012],
  [6000, 8304],
  [7000, 11_096],
  [8200, 8712],
  [11_500, 12_524],
  [10_000, 14_096],
  [17_200, 20_912],
])(
  'keeps the sound of the rest when the frames from %i to %i are deleted, and of the range when it is pasted',
  (from, to) => {
    const output = render(rippleDeleteTime(mix, from, to));
    expect(difference(whole, output, 0, from - cell), 'before').toBeLessThan(inaudible);
    expect(difference(whole, output, to + cell, length, from - to), 'behind').toBeLessThan(inaudible);
    const cut = cutTimeFromClips(mix, from, to);
    const rest = render(cut);
    expect(difference(whole, rest, 0, from - cell)).toBeLessThan(inaudible);
    expect(difference(whole, rest, to + cell)).toBeLessThan(inaudible);
    const pieces = piecesWithin(mix, mix.clips, [from, to]);
    const pasted = addClips(
      cut,
      pieces.map((clip) => ({ ...clip, id: `copy of ${clip.id}` })),
    );
    expect(difference(whole, render(pasted), from + cell, to - cell)).toBeLessThan(inaudible);
  },
);

test('moves automation with the clips after a deleted one, unless other clips need it', () => {
  const volume = lane([0, -20], [5000, 0], [9000, -40], [12_000, -3], [20_000, -9]);
  const track = { id: 'one', automation: { volume, pan: [] } };
  const session = sessionWith(
    { a: { span: [0, 4096] }, b: { span: [3840, 8192] }, c: { span: [8192, 16_384] } },
    [track],
  );
  const before = render(session);
  const moved = rippleDeleteClips(session, ['b']);
  const by = 8192 - moved.clips[1].start;
  expect(by).toBe(4352);
  expect(difference(before, render(moved), 0, 3840 - cell)).toBeLessThan(inaudible);
  // It crossfades with the first clip now.
  expect(difference(before, render(moved), 8192 + 256 + cell, length, -by)).toBeLessThan(inaudible);
  const locked = { ...session, clips: session.clips.map((clip) => ({ ...clip, locked: clip.id === 'c' })) };
  expect(rippleDeleteClips(locked, ['b']).tracks).toBe(locked.tracks);
  const over = sessionWith(
    { bed: { span: [0, 20_000] }, b: { span: [4000, 6000], z: 1 }, c: { span: [8000, 10_000], z: 1 } },
    [track],
  );
  const closed = render(rippleDeleteClips(over, ['b']));
  expect(difference(render(over), closed, 10_000 + cell)).toBeLessThan(inaudible);
});

test('sounds the same after a split next to a silenced range', () => {
  const volumeEnv = lane([4856, 0], [5000, -96], [7000, -96], [7144, 0]);
  const spoken = sessionWith({ spoken: { span: [0, 12_000], volumeEnv } });
  const before = render(spoken);
  for (const frame of [4800, 4856, 4900, 5000, 5050, 6960, 7000, 7100, 7144, 7150, 7200]) {
    expect(difference(before, render(splitClipsAt(spoken, null, frame))), `${frame}`).toBeLessThan(inaudible);
  }
});

test.each([2, 3, 4, 5])('sounds the same around cuts in random sessions of %i clips', (count) => {
  let seed = 7;
  const below = (limit: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  const frames = 1024;
  const sampleRate = 8000;
  /** The length of two splice fades. */
  const nearby = 0.004 * sampleRate;
  const renderShort = (state: SessionState) => mixSession(state, pool, frames);
  for (let round = 0; round < 200; round++) {
    const place = (source: number) => {
      const start = below(500);
      const reach = 20 + below(400);
      const fade = () => ({
        length: below(2) * below(reach),
        curve: below(4) - 1,
        xf: below(8) > 0 && undefined,
      });
      return {
        span: [start, start + reach] as [number, number],
        sourceId: 'take',
        // Copies of a clip can be on top of each other.
        offset: below(3) > 0 ? source * 4000 : 1000 + start,
        z: below(3),
        fadeIn: fade(),
        fadeOut: fade(),
      };
    };
    const few = {
      ...sessionWith(
        Object.fromEntries(['a', 'b', 'c', 'd', 'e'].slice(0, count).map((id, i) => [id, place(i)])),
      ),
      sampleRate,
    };
    const before = renderShort(few);
    // Also cuts at edges of clips.
    const edges = few.clips.flatMap((clip) => [clip.start, clipEnd(clip)]);
    const from = below(3) > 0 ? below(400) : Math.min(...edges);
    const to = below(3) > 0 ? from + 1 + below(400) : Math.max(from + 1, edges[below(edges.length)]);
    const shown = `${from}-${to} of ${JSON.stringify(few.clips.map((clip) => [clip.start, clipEnd(clip), clip.z]))}`;
    const split = splitClipsAt(few, below(2) ? null : ['a', 'c'], to);
    expect(difference(before, renderShort(split), 0, frames), shown).toBeLessThan(inaudible);
    const again = splitClipsAt(split, ['b', 'c'], from);
    expect(difference(before, renderShort(again), 0, frames), shown).toBeLessThan(inaudible);
    const closed = renderShort(rippleDeleteTime(again, from, to));
    // Deleting a part of a splice fade leaves new edges, where clips crossfade differently or not at all.
    const meetsEdge = edges.some((edge) => Math.min(Math.abs(edge - from), Math.abs(edge - to)) < nearby);
    const beside = meetsEdge ? nearby : 0;
    // The rest fades in shortly before the cut.
    expect(difference(before, closed, 0, from - nearby), shown).toBeLessThan(inaudible);
    expect(difference(before, closed, to + beside, frames, from - to), shown).toBeLessThan(inaudible);
  }
});
