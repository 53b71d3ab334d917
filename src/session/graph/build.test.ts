import { describe, expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import { createRackSlot } from '../../effects/rack/rack';
import { EffectHost } from '../../engine/mix/effect-host';
import { edges } from '../clip-edges';
import { addClips, removeClips } from '../edits/clips';
import { setClipFadeMode } from '../edits/fades';
import { cutTimeFromClips, rippleDeleteTime } from '../edits/time';
import { splitClipsAt } from '../edits/trim';
import { metronomeBar } from '../metronome';
import { type ClipSeed, createClip, createSessionState, type SessionState, type Track } from '../records';
import { buildSessionGraph } from './build';
import { makeSource, renderSession } from './test-render';

const rate = 48000;

const pool = new Map([
  makeSource('half', rate, () => 0.5),
  makeSource('quarter', rate, () => 0.25),
  makeSource('impulse', rate, (frame) => (frame === 1000 ? 0.5 : 0)),
]);

function session(clips: Partial<ClipSeed>[], tracks: Partial<Track>[] = [{ id: 'a' }]): SessionState {
  const common = { trackId: 'a', sourceId: 'half', length: rate };
  return {
    ...createSessionState({ template: tracks }),
    clips: clips.map((clip) => createClip({ ...common, ...clip })),
  };
}

/** The left channel of what is heard. */
function hear(state: SessionState, frames = 2 * rate): Float32Array {
  return renderSession(state, pool, frames, { mixer: { effects: new EffectHost(makeDsp().x, rate) } })[0];
}

const passing = [{}, { sourceId: 'quarter', start: 24000 }];

test.each<[string, SessionState, Record<number, number>]>([
  ['a crossfade', session(passing), { 12000: 0.5, 36000: 0.375, 60000: 0.25 }],
  [
    'a crossfade in place of the fade that was set there',
    session([{ fadeOut: { length: 24000 } }, passing[1]]),
    { 36000: 0.375 },
  ],
  ['no crossfade', { ...session(passing), autoCrossfade: false }, { 23999: 0.5, 36000: 0.25 }],
  [
    'the curve of the clip that comes, on both sides',
    session([{}, { ...passing[1], fadeIn: { curve: 0.5 } }]),
    { 36000: 0.5684 },
  ],
  [
    'a curve for each side',
    session([{}, { ...passing[1], fadeIn: { curve: 0.5 }, crossfade: 'asymmetric' }]),
    { 36000: 0.4395 },
  ],
  [
    'an envelope in dB',
    session([
      {
        volumeEnv: [
          { t: 0, v: -20 },
          { t: rate, v: 0 },
        ],
      },
    ]),
    { 24000: 0.1603 },
  ],
])('%s is heard as it is meant', (_, state, expected) => {
  const heard = hear(state);
  for (const [frame, level] of Object.entries(expected)) expect(heard[Number(frame)]).toBeCloseTo(level, 3);
});

/** The largest step from one frame to the next. */
function largestStep(samples: Float32Array): number {
  return samples.reduce((most, sample, i) => Math.max(most, i && Math.abs(sample - samples[i - 1])), 0);
}

test.each<[string, Partial<ClipSeed>, Record<number, number>]>([
  ['within it', { length: 12000 }, { 12096: 0.25, 23903: 0.25, 24000: 0.5 }],
  ['over its end', { length: rate, fadeIn: { xf: false } }, { 12096: 0.25, 47999: 0.25 }],
  ['for a moment', { length: 48 }, { 12024: 0.25, 12048: 0.5 }],
])('a clip that lies over another one %s begins and ends without a click', (_, clip, expected) => {
  const state = session([{ length: rate }, { sourceId: 'quarter', start: 12000, z: 1, ...clip }]);
  const heard = hear(state);
  expect(largestStep(heard.subarray(0, rate))).toBeLessThan(0.02);
  for (const [frame, level] of Object.entries({ 0: 0.5, 11999: 0.5, ...expected })) {
    expect(heard[Number(frame)]).toBeCloseTo(level, 6);
  }
});

test.each<[string, Partial<ClipSeed>, after: number]>([
  ['by its gain', { gain: -6 }, 0.2506],
  ['by its volume envelope', { volumeEnv: [{ t: 0, v: -6 }] }, 0.2506],
  ['by its pan', { panEnv: [{ t: 0, v: 100 }] }, 0],
])('the rest of a clip that was made quieter %s comes without a step', (_, quieter, after) => {
  const heard = hear(
    session([
      { length: 12000 },
      { start: 12000, offset: 12000, length: 12000, ...quieter },
      { start: 24000, offset: 24000, length: 24000 },
    ]),
  );
  expect(largestStep(heard.subarray(0, rate))).toBeLessThan(0.01);
  expect([11999, 12096, 23999, 24096].map((frame) => heard[frame])).toEqual([
    0.5,
    expect.closeTo(after, 4),
    expect.closeTo(after, 4),
    0.5,
  ]);
});

test.each<[string, Partial<ClipSeed>, Partial<ClipSeed>, number]>([
  ['the first half fades out', { fadeOut: { length: 6000 } }, {}, 12000],
  ['the rest fades in', {}, { fadeIn: { length: 6000 } }, 11999],
])('where a clip was cut and %s, the other one is heard in full without a click', (_, first, rest, frame) => {
  const heard = hear(
    session([
      { length: 12000, ...first },
      { start: 12000, offset: 12000, ...rest },
    ]),
  );
  expect(largestStep(heard.subarray(0, rate))).toBeLessThan(0.01);
  expect(heard[frame]).toBe(0.5);
});

test('time that is taken out of one of two crossfading clips leaves no click, and the rest as it was', () => {
  const whole = session([{ id: 'first' }, { ...passing[1], id: 'second' }]);
  const heard = hear(cutTimeFromClips(whole, 30_000, 40_000, { ids: ['second'] }));
  expect(largestStep(heard.subarray(0, 70_000))).toBeLessThan(0.01);
  expect([30_000, 39_999].map((frame) => heard[frame])).toEqual([0.5, 0.5]);
  const before = hear(whole);
  expect(heard.subarray(0, 29_904)).toEqual(before.subarray(0, 29_904));
  expect(heard.subarray(40_096)).toEqual(before.subarray(40_096));
});

test('whatever becomes of the pieces of a crossfade, nothing clicks where it was cut', () => {
  const cut = splitClipsAt(session(passing), null, 36_000);
  for (const { id } of cut.clips) {
    const changed = [
      removeClips(cut, [id]),
      ...edges.map((edge) => setClipFadeMode(cut, [id], edge, 'none')),
    ];
    for (const state of changed) {
      expect(largestStep(hear(state).subarray(30_000, 42_000))).toBeLessThan(0.01);
    }
  }
  // Nothing is heard of what was deleted there.
  expect(hear(removeClips(cut, [cut.clips[1].id]))[36_000]).toBe(0.25);
});

test('copies that lie on each other sound as before when they are cut', () => {
  const whole = session([{ fadeOut: { length: 6000 } }, { fadeIn: { length: 24_000 } }]);
  expect(hear(splitClipsAt(whole, null, 12_000))).toEqual(hear(whole));
});

test('a clip that begins where another one ends is there at once', () => {
  const heard = hear(session([{ length: 12000 }, { sourceId: 'quarter', start: 12000 }]));
  expect([...heard.subarray(11999, 12001)]).toEqual([0.5, 0.25]);
});

test('where time is taken out of a clip, nothing clicks, and what follows is there in full', () => {
  const [id, wave] = makeSource('wave', rate, (frame) => 0.5 * Math.cos(frame / 30));
  pool.set(id, wave);
  const whole = session([{ sourceId: id }]);
  const heard = hear(rippleDeleteTime(whole, 12_000, 12_094));
  expect(largestStep(heard.subarray(0, 40_000))).toBeLessThan(0.05);
  expect(heard.subarray(12_000, 40_000)).toEqual(hear(whole).subarray(12_094, 40_094));
});

test.each([0.8, 0.05])('a click of %f that was cut out or covered is silent, and no edge clicks', (peak) => {
  const tone = (frame: number) => 0.1 * Math.cos(frame / 30);
  const [clean, whole] = makeSource('clean', rate, tone);
  const [clicking, damaged] = makeSource('clicking', rate, (frame) => {
    return frame >= 11_900 && frame < 12_000 ? (frame % 4 < 2 ? peak : -peak) : tone(frame);
  });
  pool.set(clean, whole).set(clicking, damaged);
  const take = session([{ sourceId: clicking }]);
  const patch = createClip({ trackId: 'a', sourceId: clean, start: 11_900, offset: 11_900, length: 100 });
  for (const state of [rippleDeleteTime(take, 11_900, 12_000), addClips(take, [patch])]) {
    expect(largestStep(hear(state).subarray(0, 40_000))).toBeLessThan(0.005);
  }
});

test('effects that are late leave every clip in its place', () => {
  const fx = [createRackSlot('hardLimiter')];
  const heard = hear(session([{ sourceId: 'impulse', start: rate, fx }]), 3 * rate);
  const peak = heard.reduce(
    (best, sample, frame) => (Math.abs(sample) > Math.abs(heard[best]) ? frame : best),
    0,
  );
  expect(peak).toBe(rate + 1000);
});

describe('of a clip with effects', () => {
  /** Loud and quiet, and never at rest. */
  const [id, tone] = makeSource('tone', rate, (frame) => {
    const swell = 0.1 + 0.9 * Math.sin(frame / 9000) ** 2;
    return 0.5 * swell * Math.sin(frame / 30);
  });
  pool.set(id, tone);
  const treated = (...effects: string[]) =>
    session([{ id: 'whole', sourceId: id, fx: effects.map((effect) => createRackSlot(effect)) }]);
  const peakOf = (samples: Float32Array) => samples.reduce((peak, one) => Math.max(peak, Math.abs(one)), 0);

  test.each([['singleBandCompressor'], ['scientificFilter'], ['hardLimiter', 'phaser'], ['studioReverb']])(
    'the halves sound like the whole: %s',
    (...effects) => {
      const whole = treated(...effects);
      const halves = splitClipsAt(whole, null, 20_001);
      // Stored sessions have records of their own for each clip.
      const stored = { ...halves, clips: structuredClone(halves.clips) };
      expect(hear(stored)).toEqual(hear(whole));
    },
  );

  test('a cut below another clip changes nothing behind it', () => {
    const [whole] = treated('singleBandCompressor').clips;
    const over = createClip({ ...whole, id: 'over', start: 8000, offset: 30_000, length: 9000, z: 1 });
    const state = { ...treated(), clips: [whole, over] };
    expect(hear(splitClipsAt(state, ['whole'], 12_000))).toEqual(hear(state));
  });

  test('a clip over another one begins and ends without a click, however late its effects make it', () => {
    const [whole] = treated('phaser').clips;
    const over = createClip({ ...whole, id: 'over', start: 12_025, offset: 20_000, length: 9000, z: 1 });
    const alone = largestStep(hear({ ...treated(), clips: [whole] }).subarray(0, rate - 1));
    const heard = hear({ ...treated(), clips: [whole, over] }).subarray(0, rate - 1);
    expect(largestStep(heard)).toBeLessThan(2 * alone);
  });

  test.each<[string, string[], string[]]>([
    ['a filter swings', ['multibandCompressor'], []],
    ['a delay repeats the sound', [], ['delay']],
    ['a delay behind a late effect repeats the sound', [], ['hardLimiter', 'delay']],
  ])('one half alone has effects, and nothing clicks where %s', (_, before, behind) => {
    const whole = treated();
    const [left, right] = splitClipsAt(whole, null, 20_025).clips;
    const fxOf = (effects: string[]) => treated(...effects).clips[0].fx;
    const clips = [
      { ...left, fx: fxOf(before) },
      { ...right, fx: fxOf(behind) },
    ];
    const heard = hear({ ...whole, clips }).subarray(0, rate - 1);
    expect(largestStep(heard)).toBeLessThan(2 * largestStep(hear(whole).subarray(0, rate - 1)));
  });

  test('the rest begins in full swing when the beginning is cut off, and fades in from silence', () => {
    const whole = treated('singleBandCompressor');
    const [, rest] = splitClipsAt(whole, null, 20_001).clips;
    const expected = hear(whole).subarray(20_001, 30_000);
    const heard = hear({ ...whole, clips: [rest] });
    expect(peakOf(heard.subarray(0, 20_001))).toBe(0);
    expect(peakOf(heard.subarray(20_001, 30_000).map((sample, i) => sample - expected[i]))).toBeLessThan(
      1e-4,
    );
    for (const effect of ['singleBandCompressor', 'chorus']) {
      const { fx } = treated(effect).clips[0];
      const fading = { ...rest, fx, fadeIn: { length: 4800, curve: 0 } };
      expect(peakOf(hear({ ...whole, clips: [fading] }).subarray(0, 20_011))).toBeLessThan(0.002);
    }
  });

  test('a clip that comes in below another one does so without a click of its effects', () => {
    const [voice, wave] = makeSource('wave', rate, (frame) => 0.5 * Math.sin(frame / 20));
    pool.set(voice, wave);
    for (const effect of ['phaser', 'chorus', 'scientificFilter']) {
      const below = {
        sourceId: voice,
        start: 12_000,
        offset: 20_005,
        length: 27_000,
        fx: treated(effect).clips[0].fx,
      };
      const heard = hear(session([below, { sourceId: 'impulse', offset: 1001, length: 24_000, z: 1 }]));
      expect(largestStep(heard.subarray(11_900, 12_500)), effect).toBeLessThan(0.005);
    }
  });

  test('a leveler knows how loud the voice is, however slowly it finds that out', () => {
    const [voice, quiet] = makeSource('voice', 6 * rate, (frame) => 0.03 * Math.sin(frame / 30));
    pool.set(voice, quiet);
    const { fx } = treated('speechVolumeLeveler').clips[0];
    const whole = session([{ sourceId: voice, length: 6 * rate, fx }]);
    const [, rest] = splitClipsAt(whole, null, 5 * rate).clips;
    const level = (state: SessionState) => peakOf(hear(state, 5.2 * rate).subarray(5.1 * rate));
    expect(level({ ...whole, clips: [rest] }) / level(whole)).toBeCloseTo(1, 1);
  });

  test('what was cut out does not echo in the rest', () => {
    const whole = treated('echo');
    const [, rest] = splitClipsAt(whole, null, 20_001).clips;
    const dry = hear({ ...whole, clips: [{ ...rest, fx: [] }] }).subarray(20_001, 30_000);
    expect(hear({ ...whole, clips: [rest] }).subarray(20_001, 30_000)).toEqual(dry);
  });
});

test('a send before the fader is heard when the fader is down, and one behind it is not', () => {
  const bus = { id: 'b', type: 'bus', name: 'Bus' } as const;
  const send = { id: 's', target: 'b', level: -6, pan: 0, on: true };
  const level = (pre: boolean) =>
    hear(session([{}], [{ id: 'a', volume: -96, sends: [{ ...send, pre }] }, bus]), 4000)[3000];
  expect(level(true)).toBeCloseTo(0.5 * 0.5012, 4);
  expect(level(false)).toBe(0);
});

test('a loop comes round in its source, and a clip over a source that ends is silent from there', () => {
  const loop = session([{ length: 2 * rate + 100, offset: 30, loop: true }]);
  const [{ clips }] = buildSessionGraph(loop, pool).graph.tracks;
  expect(clips.map(({ start, offset, length }) => [start, offset, length])).toEqual([
    [0, 30, rate - 30],
    [rate - 30, 0, rate],
    [2 * rate - 30, 0, 130],
  ]);
  const late = session([{ offset: 40000 }]);
  expect(buildSessionGraph(late, pool).graph.tracks[0].clips[0].length).toBe(8000);
});

test('the metronome is on the beat after an hour, also where no beat has whole frames', () => {
  const state = { ...session([]), sampleRate: 44_100, tempo: 110, metronome: true };
  const { graph } = buildSessionGraph(state, pool, {
    metronome: metronomeBar(state),
    metronomeEnd: 3600 * state.sampleRate,
  });
  const lastBar = (110 * 60) / 4 - 1;
  const { start } = graph.tracks.at(-1)!.clips![lastBar];
  expect(start / state.sampleRate).toBeCloseTo(3600 - (4 * 60) / 110, 4);
});

test('what an edit leaves alone stays the same object', () => {
  const before = session([{}, { trackId: 'b' }], [{ id: 'a' }, { id: 'b' }]);
  const graph = buildSessionGraph(before, pool).graph;
  const same = buildSessionGraph({ ...before, markers: [] }, pool).graph;
  expect(same).toBe(graph);
  const [a, b] = before.tracks;
  const louder = { ...before, tracks: [{ ...a, volume: -3 }, b] };
  const faded = buildSessionGraph(louder, pool).graph;
  expect(faded.tracks[1]).toBe(graph.tracks[1]);
  expect(faded.tracks[0]).not.toBe(graph.tracks[0]);
  expect(faded.tracks[0].clips).toBe(graph.tracks[0].clips);
});

test('of ten thousand takes at one place, the top one is heard without a wait', () => {
  const takes = session(Array.from({ length: 10_000 }, (_, take) => ({ id: `${take}` })));
  expect(buildSessionGraph(takes, pool).graph.tracks[0].clips.map(({ id }) => id)).toEqual(['9999']);
});

test('a loop of one sample that lasts for days does not fill the memory', () => {
  const days = session([{ sourceId: 'sample', loop: true, length: 2 ** 40 }]);
  const { graph } = buildSessionGraph(days, new Map([makeSource('sample', 1, () => 0.5)]));
  expect(graph.tracks[0].clips!.length).toBeLessThan(200_000);
});
