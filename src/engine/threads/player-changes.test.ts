import { describe, expect, test } from 'vitest';
import { builtModule } from '../../../tests/built-dsp';
import type { ChainEntry } from '../mix/chain';
import type { MixGraph, MixTrack } from '../mix/graph';
import { packGraph } from '../mix/packed-graph';
import { copyChunk, type SourceMap } from '../mix/sources';
import { makeChannel, makeClip, makeTrack } from '../mix/test-graph';
import type { MixerCommand } from './mixer-messages';
import { RenderJob } from './render-job';
import type { RenderProtocol } from './render-messages';
import { TestPlayer } from './test-player';

const length = 90_000;
const sources = new Map([
  ['half', [makeChannel(length, () => 0.5)]],
  ['quarter', [makeChannel(length, () => 0.25)]],
]);

const decibels = (gain: number) => 20 * Math.log10(gain);
const amplify = (gain: number, fields: Partial<ChainEntry> = {}): ChainEntry => ({
  key: `by ${gain}`,
  kind: 1,
  params: [decibels(gain), decibels(gain), 1],
  enabled: true,
  ...fields,
});
/** Passes what is below its ceiling, 239 frames later. */
const limiter: ChainEntry = { key: 'limiter', kind: 30, params: [0, 0, 5, 80, 1, 0], enabled: true };

/** All that is heard is 10 ms old. */
const delay: ChainEntry = { key: 'delay', kind: 60, params: [10, 100, 0, 10, 100, 0], enabled: true };

const clip = makeClip({ source: 'half', length });
/** What follows the first 500 frames of a clip that was split there. */
const rest = { ...clip, id: 'rest', start: 500, offset: 500, length: length - 500, fx: [delay] };
const track = (fields: Partial<MixTrack> = {}) => makeTrack({ clips: [clip], ...fields });
const bus = (fields: Partial<MixTrack> = {}) => makeTrack({ id: 'bus', bus: true, ...fields });
const one = (fields: Partial<MixTrack>): MixGraph => ({ tracks: [track(fields)] });

describe('a steady level has no step when', () => {
  const toBus = (gain: number) => track({ sends: [{ target: 'bus', gain, pan: 0 }] });
  test.each<[string, MixGraph, MixGraph, number]>([
    ['a fader moves', one({}), one({ gain: 0.1 }), 0.05],
    ['a track is muted', one({}), one({ mute: true }), 0],
    ['a track is heard again', one({ mute: true }), one({}), 0.5],
    [
      'another track is soloed',
      { tracks: [track(), track({ id: 'b', gain: 0.5 })] },
      { tracks: [track(), track({ id: 'b', gain: 0.5, solo: true })] },
      0.25,
    ],
    ['a send moves', { tracks: [toBus(0), bus()] }, { tracks: [toBus(0.6), bus()] }, 0.8],
    [
      'a track goes to another bus',
      { tracks: [track(), bus()] },
      { tracks: [track({ output: 'bus' }), bus()] },
      0.5,
    ],
    ['a clip gets louder', one({}), one({ clips: [{ ...clip, gain: 1.5 }] }), 0.75],
    ['a clip is replaced', one({}), one({ clips: [{ ...clip, source: 'quarter' }] }), 0.25],
    [
      'clips before the one that is heard go, with which it shared its effects',
      one({
        clips: [
          { ...clip, length: 500, fx: [delay] },
          { ...rest, chain: clip.id },
        ],
      }),
      one({ clips: [rest] }),
      0.5,
    ],
    ['the polarity changes', one({}), one({ invert: true }), -0.5],
    ['an effect comes', one({}), one({ fx: [amplify(0.2)] }), 0.1],
    ['an effect with latency comes', one({}), one({ fx: [limiter, amplify(0.2)] }), 0.1],
    ['effects leave', one({ fx: [limiter, amplify(0.2)] }), one({}), 0.5],
    [
      'an effect is switched off',
      one({ fx: [amplify(0.2)] }),
      one({ fx: [amplify(0.2, { enabled: false })] }),
      0.5,
    ],
    ['an effect is switched on', one({ fx: [{ ...limiter, enabled: false }] }), one({ fx: [limiter] }), 0.5],
    [
      'the mix of an effect moves',
      one({ fx: [amplify(0.2)] }),
      one({ fx: [amplify(0.2, { mix: 0.5 })] }),
      0.3,
    ],
    [
      'an effect takes another route',
      one({ fx: [amplify(0.2)] }),
      one({ fx: [amplify(0.2, { route: { in: [0, 1], out: [0, -1] } })] }),
      0.1,
    ],
    [
      'effects change places',
      one({ fx: [amplify(0.2), limiter] }),
      one({ fx: [limiter, amplify(0.2)] }),
      0.1,
    ],
    [
      'the mix of a rack moves',
      one({ fx: [limiter, amplify(0.2)] }),
      one({ fx: [limiter, amplify(0.2)], fxMix: 0.5, fxWet: 2 }),
      0.3,
    ],
    ['a clip gets an effect', one({}), one({ clips: [{ ...clip, fx: [limiter, amplify(0.2)] }] }), 0.1],
    [
      'a neighbour gets latency',
      { tracks: [track(), track({ id: 'b', gain: 0.5 })] },
      { tracks: [track(), track({ id: 'b', gain: 0.5, fx: [limiter] })] },
      0.75,
    ],
    [
      'a track comes beside one with latency',
      one({ fx: [limiter] }),
      { tracks: [track({ fx: [limiter] }), track({ id: 'b', gain: 0.5 })] },
      0.75,
    ],
    [
      'a track takes the place of another, with a delay',
      one({}),
      { tracks: [track({ id: 'b', fx: [delay] })] },
      0.5,
    ],
    ['a track goes', { tracks: [track(), track({ id: 'b', gain: 0.5 })] }, one({}), 0.5],
  ])('%s', (_, before, after, level) => {
    const player = new TestPlayer();
    player.player.receive({ type: 'init', module: builtModule });
    player.set(before, sources);
    player.player.receive({ type: 'play', from: 1000, to: null, loop: null });
    const [start] = player.play(2048);
    player.set(after, sources);
    const [end] = player.play(8192);
    const all = [...start.subarray(1024), ...end];
    const steps = all.slice(1).map((sample, i) => Math.abs(sample - all[i]));
    expect(Math.max(...steps)).toBeLessThan(0.01);
    expect(end.at(-1)).toBeCloseTo(level, 4);
  });
});

test('a clip that is still to come begins with the effects that it gets meanwhile', () => {
  const later = { ...clip, start: 6000 };
  const player = new TestPlayer();
  player.player.receive({ type: 'init', module: builtModule });
  player.set(one({ clips: [later] }), sources);
  player.player.receive({ type: 'play', from: 0, to: null, loop: null });
  player.play(1024);
  player.set(one({ clips: [{ ...later, fx: [limiter, amplify(0.2)] }] }), sources);
  const [heard] = player.play(8192);
  expect(heard.findIndex((sample) => sample !== 0)).toBe(6000 - 1024 + 239);
  expect(Math.max(...heard)).toBeCloseTo(0.1, 4);
});

describe('a click through a limiter is one click, at its own frame', () => {
  const at = 5000;
  const clicks = new Map([
    ['click', [0, 1].map(() => makeChannel(length, (frame) => (frame === at ? 0.5 : 0)))],
  ]);
  const click = makeClip({ source: 'click', channels: 2, length });
  const limited = (fields: Partial<ChainEntry> = {}): ChainEntry => ({ ...limiter, ...fields });
  test.each<[string, Partial<MixTrack>[], number]>([
    ['with half of the effect', [{ fx: [limited({ mix: 0.5 })] }], 0.5],
    ['with half of the rack', [{ fx: [limited()], fxMix: 0.5, fxWet: 1 }], 0.5],
    ['with one side past it', [{ fx: [limited({ route: { in: [0, 1], out: [0, -1] } })] }], 0.5],
    ['on one of two tracks', [{ fx: [limited()] }, { id: 'b' }], 1],
    ['bypassed on one of two tracks', [{ fx: [limited({ enabled: false })] }, { id: 'b' }], 1],
    [
      'on a clip beside another',
      [
        {
          clips: [
            { ...click, fx: [limited()] },
            { ...click, id: 'other' },
          ],
        },
      ],
      1,
    ],
    [
      'on a bus beside the direct way',
      [{ sends: [{ target: 'bus', gain: 1, pan: 0 }] }, { id: 'bus', bus: true, clips: [], fx: [limited()] }],
      1,
    ],
  ])('%s', async (_, tracks, level) => {
    const graph = { tracks: tracks.map((fields) => makeTrack({ clips: [click], ...fields })) };
    const player = new TestPlayer();
    player.player.receive({ type: 'init', module: builtModule });
    player.set(graph, clicks);
    player.player.receive({ type: 'play', from: 4000, to: null, loop: null });
    const latency = player.reports.find((report) => report.type === 'latency')?.frames;
    expect(latency).toBe(239);
    const live = player.play(4096).map((samples) => samples.subarray(latency));
    const offline = await renderOffline(graph, clicks, 4000, 8096 - latency!);
    expect(live).toEqual(offline);
    for (const samples of offline) {
      const heard = [...samples.entries()].filter(([, sample]) => Math.abs(sample) > 1e-4);
      expect(heard).toEqual([[at - 4000, expect.closeTo(level, 3)]]);
    }
  });
});

function renderOffline(graph: MixGraph, sources: SourceMap, start: number, end: number) {
  const request = { graph: packGraph(graph), start, end, inBlocks: false, module: builtModule };
  const ask = async (part: RenderProtocol['part']) =>
    part.type === 'need'
      ? part.chunks.map(({ key, index }) => copyChunk(key, sources.get(key)!, index).channels)
      : undefined;
  return new RenderJob(request, { signal: new AbortController().signal, tell: () => {}, ask }).run();
}

describe('with effects that come late', () => {
  const ramp = new Map([['ramp', [makeChannel(length, (frame) => frame / 2 ** 17)]]]);
  const late = (fields: Partial<MixTrack> = {}) =>
    makeTrack({ clips: [makeClip({ source: 'ramp', length })], fx: [limiter], ...fields });
  const start = (graph: MixGraph, path: Omit<Extract<MixerCommand, { type: 'play' }>, 'type'>) => {
    const player = new TestPlayer();
    player.player.receive({ type: 'init', module: builtModule });
    player.set(graph, ramp);
    player.player.receive({ type: 'play', ...path });
    return player;
  };
  const frames = (samples: Float32Array) => [...samples].map((sample) => Math.round(sample * 2 ** 17));

  test('playback ends when its last frame has been heard', () => {
    const player = start({ tracks: [late()] }, { from: 300, to: 400, loop: null });
    const heard = frames(player.play(512)[0]);
    expect(heard.slice(0, 239)).toEqual(Array(239).fill(0));
    expect(heard.slice(239, 339)).toEqual(Array.from({ length: 100 }, (_, i) => 300 + i));
    expect(heard.slice(339)).toEqual(Array(512 - 339).fill(0));
    expect(player.reports.at(-1)).toMatchObject({ type: 'ended', frame: 400 });
  });

  describe('and ring on', () => {
    const echo = { ...delay, tail: 480 };
    const chord = makeClip({ source: 'half', length: 1000, fx: [echo], fxTail: 480 });
    const click = makeTrack({ id: 'click', soloSafe: true, clips: [{ ...chord, start: 1000, fx: [] }] });
    const tracks = [makeTrack({ clips: [chord] }), click];
    test.each<[string, MixGraph, number, number]>([
      ['a session is heard to the end', { tracks, playsTail: true }, 1000, 1480],
      ['a selection ends where it ends', { tracks, playsTail: true }, 900, 900],
      ['a file ends where it ends', { tracks }, 1000, 1000],
    ])('%s', (_, graph, to, end) => {
      const player = new TestPlayer();
      player.player.receive({ type: 'init', module: builtModule });
      player.set(graph, sources);
      player.player.receive({ type: 'play', from: 0, to, loop: null });
      const [heard] = player.play(2048);
      expect(heard).toEqual(Float32Array.from({ length: 2048 }, (_, i) => (i >= 480 && i < end ? 0.5 : 0)));
      expect(player.reports.filter(({ type }) => type === 'ended')).toMatchObject([{ frame: to }]);
    });
  });

  const loop = (start: number, end: number): MixerCommand => ({ type: 'loop', loop: { start, end } });
  test.each<[string, ...MixerCommand[]]>([
    ['loops another part', loop(1000, 3000)],
    ['loops one part after the other', loop(20_000, 23_000), loop(1000, 3000)],
    ['leaves out what is heard', { type: 'skip', skip: { start: 10_000, end: 85_000 } }],
    ['goes to another place', { type: 'seek', frame: 20_000 }],
  ])('there is no step where somebody %s', (_, ...commands) => {
    const player = start({ tracks: [late()] }, { from: 40_030, to: null, loop: null });
    const heard = [...player.play(1024)[0].subarray(512)];
    for (const command of commands) {
      player.player.receive(command);
      heard.push(...player.play(128)[0]);
    }
    heard.push(...player.play(1024)[0]);
    const steps = heard.slice(1).map((sample, i) => Math.abs(sample - heard[i]));
    expect(Math.max(...steps)).toBeLessThan(0.01);
  });

  test('what was cut off before a clip does not echo in it', () => {
    const cut = new Map([['cut', [makeChannel(length, (frame) => (frame < 1000 ? 0.5 : 0))]]]);
    const echo = { ...delay, tail: 6000 };
    const rest = makeClip({
      source: 'cut',
      start: 1000,
      offset: 1000,
      length: 5000,
      fx: [echo],
      preRoll: 1000,
    });
    const player = new TestPlayer();
    player.player.receive({ type: 'init', module: builtModule });
    player.set({ tracks: [makeTrack({ clips: [rest] })] }, cut);
    player.player.receive({ type: 'play', from: 0, to: null, loop: null });
    expect(player.play(4096)[0]).toEqual(new Float32Array(4096));
  });

  test('a loop goes round without a gap, on tracks without effects too', () => {
    const tracks = [late(), late({ id: 'b', fx: [] })];
    const player = start({ tracks }, { from: 1000, to: null, loop: { start: 1000, end: 1200 } });
    const heard = frames(player.play(1024)[0].subarray(239));
    expect(heard).toEqual(heard.map((_, i) => 2 * (1000 + (i % 200))));
  });

  test.each([0, 500])(
    'a loop keeps the end of a clip that begins in it, after a run-in of %i frames',
    (preRoll) => {
      const inside = makeClip({ source: 'ramp', start: 1100, offset: 1100, length, fx: [limiter], preRoll });
      const path = { from: 1000, to: null, loop: { start: 1000, end: 2000 } };
      const heard = frames(
        start({ tracks: [makeTrack({ clips: [inside] })] }, path)
          .play(4096)[0]
          .subarray(239),
      );
      expect(heard).toEqual(heard.map((_, i) => (i % 1000 < 100 ? 0 : 1000 + (i % 1000))));
    },
  );
});
