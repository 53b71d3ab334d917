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
import { makeSource, mixSession } from './test-render';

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

/** The left channel of a render. */
function render(state: SessionState, frames = 2 * rate): Float32Array {
  return mixSession(state, pool, frames, { mixer: { effects: new EffectHost(makeDsp().x, rate) } })[0];
}

const passing = [{}, { sourceId: 'quarter', start: 24000 }];

test.each<[string, SessionState, Record<number, number>]>([
  ['crossfades overlapping clips', session(passing), { 12000: 0.5, 36000: 0.375, 60000: 0.25 }],
  [
    'prefers a crossfade to the fade of an edge',
    session([{ fadeOut: { length: 24000 } }, passing[1]]),
    { 36000: 0.375 },
  ],
  [
    'cuts hard without automatic crossfades',
    { ...session(passing), autoCrossfade: false },
    { 23999: 0.5, 36000: 0.25 },
  ],
  [
    'uses the curve of the later clip for a symmetric crossfade',
    session([{}, { ...passing[1], fadeIn: { curve: 0.5 } }]),
    { 36000: 0.5684 },
  ],
  [
    'uses both curves for an asymmetric crossfade',
    session([{}, { ...passing[1], fadeIn: { curve: 0.5 }, crossfade: 'asymmetric' }]),
    { 36000: 0.4395 },
  ],
  [
    'interpolates a volume envelope in dB',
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
])('%s', (_, state, expected) => {
  const output = render(state);
  for (const [frame, level] of Object.entries(expected)) expect(output[Number(frame)]).toBeCloseTo(level, 3);
});

/** The largest step from one frame to the next. */
function largestStep(samples: Float32Array): number {
  return samples.reduce((max, sample, i) => Math.max(max, i && Math.abs(sample - samples[i - 1])), 0);
}

test.each<[string, Partial<ClipSeed>, Record<number, number>]>([
  ['in its middle', { length: 12000 }, { 12096: 0.25, 23903: 0.25, 24000: 0.5 }],
  ['across its end', { length: rate, fadeIn: { xf: false } }, { 12096: 0.25, 47999: 0.25 }],
  ['for 1 ms', { length: 48 }, { 12024: 0.25, 12048: 0.5 }],
])('avoids clicks when a clip covers another one %s', (_, clip, expected) => {
  const state = session([{ length: rate }, { sourceId: 'quarter', start: 12000, z: 1, ...clip }]);
  const output = render(state);
  expect(largestStep(output.subarray(0, rate))).toBeLessThan(0.02);
  for (const [frame, level] of Object.entries({ 0: 0.5, 11999: 0.5, ...expected })) {
    expect(output[Number(frame)]).toBeCloseTo(level, 6);
  }
});

test.each<[string, Partial<ClipSeed>, after: number]>([
  ['by its gain', { gain: -6 }, 0.2506],
  ['by its volume envelope', { volumeEnv: [{ t: 0, v: -6 }] }, 0.2506],
  ['by its pan', { panEnv: [{ t: 0, v: 100 }] }, 0],
])('avoids clicks when a piece of a clip is attenuated %s', (_, quieter, after) => {
  const output = render(
    session([
      { length: 12000 },
      { start: 12000, offset: 12000, length: 12000, ...quieter },
      { start: 24000, offset: 24000, length: 24000 },
    ]),
  );
  expect(largestStep(output.subarray(0, rate))).toBeLessThan(0.01);
  expect([11999, 12096, 23999, 24096].map((frame) => output[frame])).toEqual([
    0.5,
    expect.closeTo(after, 4),
    expect.closeTo(after, 4),
    0.5,
  ]);
});

test.each<[string, Partial<ClipSeed>, Partial<ClipSeed>, number]>([
  ['the first half fades out', { fadeOut: { length: 6000 } }, {}, 12000],
  ['the rest fades in', {}, { fadeIn: { length: 6000 } }, 11999],
])('keeps the level of the other piece when %s after a split', (_, first, rest, frame) => {
  const output = render(
    session([
      { length: 12000, ...first },
      { start: 12000, offset: 12000, ...rest },
    ]),
  );
  expect(largestStep(output.subarray(0, rate))).toBeLessThan(0.01);
  expect(output[frame]).toBe(0.5);
});

test('avoids clicks when time is cut out of a crossfading clip, and keeps the rest', () => {
  const whole = session([{ id: 'first' }, { ...passing[1], id: 'second' }]);
  const output = render(cutTimeFromClips(whole, 30_000, 40_000, { ids: ['second'] }));
  expect(largestStep(output.subarray(0, 70_000))).toBeLessThan(0.01);
  expect([30_000, 39_999].map((frame) => output[frame])).toEqual([0.5, 0.5]);
  const before = render(whole);
  expect(output.subarray(0, 29_904)).toEqual(before.subarray(0, 29_904));
  expect(output.subarray(40_096)).toEqual(before.subarray(40_096));
});

test('avoids clicks when pieces of a split crossfade are deleted or lose their fades', () => {
  const cut = splitClipsAt(session(passing), null, 36_000);
  for (const { id } of cut.clips) {
    const changed = [
      removeClips(cut, [id]),
      ...edges.map((edge) => setClipFadeMode(cut, [id], edge, 'none')),
    ];
    for (const state of changed) {
      expect(largestStep(render(state).subarray(30_000, 42_000))).toBeLessThan(0.01);
    }
  }
  // At the cut, only the other clip is audible.
  expect(render(removeClips(cut, [cut.clips[1].id]))[36_000]).toBe(0.25);
});

test('keeps the sound when copies on top of each other are split', () => {
  const whole = session([{ fadeOut: { length: 6000 } }, { fadeIn: { length: 24_000 } }]);
  expect(render(splitClipsAt(whole, null, 12_000))).toEqual(render(whole));
});

test('starts an adjacent clip at full level', () => {
  const output = render(session([{ length: 12000 }, { sourceId: 'quarter', start: 12000 }]));
  expect([...output.subarray(11999, 12001)]).toEqual([0.5, 0.25]);
});

test('avoids clicks when time is deleted from a clip, and keeps the attack of the rest', () => {
  const [id, wave] = makeSource('wave', rate, (frame) => 0.5 * Math.cos(frame / 30));
  pool.set(id, wave);
  const whole = session([{ sourceId: id }]);
  const output = render(rippleDeleteTime(whole, 12_000, 12_094));
  expect(largestStep(output.subarray(0, 40_000))).toBeLessThan(0.05);
  expect(output.subarray(12_000, 40_000)).toEqual(render(whole).subarray(12_094, 40_094));
});

test.each([0.8, 0.05])('silences a click of %f that was cut out or covered, without new clicks', (peak) => {
  const tone = (frame: number) => 0.1 * Math.cos(frame / 30);
  const [clean, whole] = makeSource('clean', rate, tone);
  const [clicking, damaged] = makeSource('clicking', rate, (frame) => {
    return frame >= 11_900 && frame < 12_000 ? (frame % 4 < 2 ? peak : -peak) : tone(frame);
  });
  pool.set(clean, whole).set(clicking, damaged);
  const take = session([{ sourceId: clicking }]);
  const patch = createClip({ trackId: 'a', sourceId: clean, start: 11_900, offset: 11_900, length: 100 });
  for (const state of [rippleDeleteTime(take, 11_900, 12_000), addClips(take, [patch])]) {
    expect(largestStep(render(state).subarray(0, 40_000))).toBeLessThan(0.005);
  }
});

test('compensates the latency of clip effects', () => {
  const fx = [createRackSlot('hardLimiter')];
  const output = render(session([{ sourceId: 'impulse', start: rate, fx }]), 3 * rate);
  const peak = output.reduce(
    (best, sample, frame) => (Math.abs(sample) > Math.abs(output[best]) ? frame : best),
    0,
  );
  expect(peak).toBe(rate + 1000);
});

describe('clips with effects', () => {
  /** A tone with a changing level and no silence. */
  const [id, tone] = makeSource('tone', rate, (frame) => {
    const swell = 0.1 + 0.9 * Math.sin(frame / 9000) ** 2;
    return 0.5 * swell * Math.sin(frame / 30);
  });
  pool.set(id, tone);
  const treated = (...effects: string[]) =>
    session([{ id: 'whole', sourceId: id, fx: effects.map((effect) => createRackSlot(effect)) }]);
  const peakOf = (samples: Float32Array) => samples.reduce((peak, one) => Math.max(peak, Math.abs(one)), 0);

  test.each([['singleBandCompressor'], ['scientificFilter'], ['hardLimiter', 'phaser'], ['studioReverb']])(
    'sounds the same after a split: %s',
    (...effects) => {
      const whole = treated(...effects);
      const halves = splitClipsAt(whole, null, 20_001);
      // Stored sessions have records of their own for each clip.
      const stored = { ...halves, clips: structuredClone(halves.clips) };
      expect(render(stored)).toEqual(render(whole));
    },
  );

  test('sounds the same after a split below another clip', () => {
    const [whole] = treated('singleBandCompressor').clips;
    const over = createClip({ ...whole, id: 'over', start: 8000, offset: 30_000, length: 9000, z: 1 });
    const state = { ...treated(), clips: [whole, over] };
    expect(render(splitClipsAt(state, ['whole'], 12_000))).toEqual(render(state));
  });

  test('avoids clicks when a clip whose effects have latency covers another one', () => {
    const [whole] = treated('phaser').clips;
    const over = createClip({ ...whole, id: 'over', start: 12_025, offset: 20_000, length: 9000, z: 1 });
    const alone = largestStep(render({ ...treated(), clips: [whole] }).subarray(0, rate - 1));
    const output = render({ ...treated(), clips: [whole, over] }).subarray(0, rate - 1);
    expect(largestStep(output)).toBeLessThan(2 * alone);
  });

  test.each<[string, string[], string[]]>([
    ['a filter rings', ['multibandCompressor'], []],
    ['a delay repeats the sound', [], ['delay']],
    ['a delay after an effect with latency repeats the sound', [], ['hardLimiter', 'delay']],
  ])('avoids clicks when only one piece has effects and %s', (_, before, behind) => {
    const whole = treated();
    const [left, right] = splitClipsAt(whole, null, 20_025).clips;
    const fxOf = (effects: string[]) => treated(...effects).clips[0].fx;
    const clips = [
      { ...left, fx: fxOf(before) },
      { ...right, fx: fxOf(behind) },
    ];
    const output = render({ ...whole, clips }).subarray(0, rate - 1);
    expect(largestStep(output)).toBeLessThan(2 * largestStep(render(whole).subarray(0, rate - 1)));
  });

  test('starts the rest of a trimmed clip with settled effects, and fades in from silence', () => {
    const whole = treated('singleBandCompressor');
    const [, rest] = splitClipsAt(whole, null, 20_001).clips;
    const expected = render(whole).subarray(20_001, 30_000);
    const output = render({ ...whole, clips: [rest] });
    expect(peakOf(output.subarray(0, 20_001))).toBe(0);
    expect(peakOf(output.subarray(20_001, 30_000).map((sample, i) => sample - expected[i]))).toBeLessThan(
      1e-4,
    );
    for (const effect of ['singleBandCompressor', 'chorus']) {
      const { fx } = treated(effect).clips[0];
      const fading = { ...rest, fx, fadeIn: { length: 4800, curve: 0 } };
      expect(peakOf(render({ ...whole, clips: [fading] }).subarray(0, 20_011))).toBeLessThan(0.002);
    }
  });

  test('avoids clicks of effects when a clip starts below another one', () => {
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
      const output = render(session([below, { sourceId: 'impulse', offset: 1001, length: 24_000, z: 1 }]));
      expect(largestStep(output.subarray(11_900, 12_500)), effect).toBeLessThan(0.005);
    }
  });

  test('gives a slow leveler enough pre-roll to know the level of the voice', () => {
    const [voice, quiet] = makeSource('voice', 6 * rate, (frame) => 0.03 * Math.sin(frame / 30));
    pool.set(voice, quiet);
    const { fx } = treated('speechVolumeLeveler').clips[0];
    const whole = session([{ sourceId: voice, length: 6 * rate, fx }]);
    const [, rest] = splitClipsAt(whole, null, 5 * rate).clips;
    const level = (state: SessionState) => peakOf(render(state, 5.2 * rate).subarray(5.1 * rate));
    expect(level({ ...whole, clips: [rest] }) / level(whole)).toBeCloseTo(1, 1);
  });

  test('keeps the noise floor of a trimmed clip that fades in', () => {
    let last = 1;
    const next = () => (last = (last * 48271) % 2147483647) / 2147483647;
    const [hiss, noise] = makeSource('hiss', 4 * rate, () => 0.2 * next() - 0.1);
    pool.set(hiss, noise);
    const fading = { sourceId: hiss, start: 3 * rate, offset: 3 * rate, fadeIn: { length: 480, curve: 0 } };
    const output = render(session([{ ...fading, fx: treated('denoise').clips[0].fx }]), 4 * rate);
    expect(peakOf(output.subarray(3 * rate))).toBeLessThan(0.05);
  });

  test('plays no echoes of a part that was cut off', () => {
    const whole = treated('echo');
    const [, rest] = splitClipsAt(whole, null, 20_001).clips;
    const dry = render({ ...whole, clips: [{ ...rest, fx: [] }] }).subarray(20_001, 30_000);
    expect(render({ ...whole, clips: [rest] }).subarray(20_001, 30_000)).toEqual(dry);
  });
});

test('plays a pre-fader send while the fader is down, but no post-fader send', () => {
  const bus = { id: 'b', type: 'bus', name: 'Bus' } as const;
  const send = { id: 's', target: 'b', level: -6, pan: 0, on: true };
  const level = (pre: boolean) =>
    render(session([{}], [{ id: 'a', volume: -96, sends: [{ ...send, pre }] }, bus]), 4000)[3000];
  expect(level(true)).toBeCloseTo(0.5 * 0.5012, 4);
  expect(level(false)).toBe(0);
});

test('repeats a looped source, and ends other clips with their source', () => {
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

test('keeps the metronome on the beat for an hour at a tempo without whole frames per beat', () => {
  const state = { ...session([]), sampleRate: 44_100, tempo: 110, metronome: true };
  const { graph } = buildSessionGraph(state, pool, {
    metronome: metronomeBar(state),
    metronomeEnd: 3600 * state.sampleRate,
  });
  const lastBar = (110 * 60) / 4 - 1;
  const { start } = graph.tracks.at(-1)!.clips![lastBar];
  expect(start / state.sampleRate).toBeCloseTo(3600 - (4 * 60) / 110, 4);
});

test('reuses the objects of unchanged parts', () => {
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

test('plays only the top one of ten thousand takes at one position', () => {
  const takes = session(Array.from({ length: 10_000 }, (_, take) => ({ id: `${take}` })));
  expect(buildSessionGraph(takes, pool).graph.tracks[0].clips.map(({ id }) => id)).toEqual(['9999']);
});

test('limits the pieces of a very long loop of one sample', () => {
  const days = session([{ sourceId: 'sample', loop: true, length: 2 ** 40 }]);
  const { graph } = buildSessionGraph(days, new Map([makeSource('sample', 1, () => 0.5)]));
  expect(graph.tracks[0].clips!.length).toBeLessThan(200_000);
});
