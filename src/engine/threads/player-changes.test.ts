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
/** Delays samples below its ceiling by 239 frames, and doesn't change them. */
const limiter: ChainEntry = { key: 'limiter', kind: 30, params: [0, 0, 5, 80, 1, 0], enabled: true };

/** Delays the signal by 10 ms, without the dry signal. */
const delay: ChainEntry = { key: 'delay', kind: 60, params: [10, 100, 0, 10, 100, 0], enabled: true };

const clip = makeClip({ source: 'half', length });
/** The rest of a clip that was split at frame 500. */
const rest = { ...clip, id: 'rest', start: 500, offset: 500, length: length - 500, fx: [delay] };
const track = (fields: Partial<MixTrack> = {}) => makeTrack({ clips: [clip], ...fields });
const bus = (fields: Partial<MixTrack> = {}) => makeTrack({ id: 'bus', bus: true, ...fields });
const oneTrack = (fields: Partial<MixTrack>): MixGraph => ({ tracks: [track(fields)] });

describe('a constant signal has no discontinuity when', () => {
  const toBus = (gain: number) => track({ sends: [{ target: 'bus', gain, pan: 0 }] });
  test.each<[string, MixGraph, MixGraph, number]>([
    ['a fader moves', oneTrack({}), oneTrack({ gain: 0.1 }), 0.05],
    ['a track is muted', oneTrack({}), oneTrack({ mute: true }), 0],
    ['a track is unmuted', oneTrack({ mute: true }), oneTrack({}), 0.5],
    [
      'another track is soloed',
      { tracks: [track(), track({ id: 'b', gain: 0.5 })] },
      { tracks: [track(), track({ id: 'b', gain: 0.5, solo: true })] },
      0.25,
    ],
    ['a send moves', { tracks: [toBus(0), bus()] }, { tracks: [toBus(0.6), bus()] }, 0.8],
    [
      'a track is routed to another bus',
      { tracks: [track(), bus()] },
      { tracks: [track({ output: 'bus' }), bus()] },
      0.5,
    ],
    ['a clip gets louder', oneTrack({}), oneTrack({ clips: [{ ...clip, gain: 1.5 }] }), 0.75],
    ['a clip is replaced', oneTrack({}), oneTrack({ clips: [{ ...clip, source: 'quarter' }] }), 0.25],
    [
      'earlier clips that share the effects of the current one are removed',
      oneTrack({
        clips: [
          { ...clip, length: 500, fx: [delay] },
          { ...rest, chain: clip.id },
        ],
      }),
      oneTrack({ clips: [rest] }),
      0.5,
    ],
    ['the polarity changes', oneTrack({}), oneTrack({ invert: true }), -0.5],
    ['an effect is added', oneTrack({}), oneTrack({ fx: [amplify(0.2)] }), 0.1],
    ['an effect with latency is added', oneTrack({}), oneTrack({ fx: [limiter, amplify(0.2)] }), 0.1],
    ['effects are removed', oneTrack({ fx: [limiter, amplify(0.2)] }), oneTrack({}), 0.5],
    [
      'an effect is switched off',
      oneTrack({ fx: [amplify(0.2)] }),
      oneTrack({ fx: [amplify(0.2, { enabled: false })] }),
      0.5,
    ],
    [
      'an effect is switched on',
      oneTrack({ fx: [{ ...limiter, enabled: false }] }),
      oneTrack({ fx: [limiter] }),
      0.5,
    ],
    [
      'the dry/wet mix of an effect changes',
      oneTrack({ fx: [amplify(0.2)] }),
      oneTrack({ fx: [amplify(0.2, { mix: 0.5 })] }),
      0.3,
    ],
    [
      'an effect is rerouted',
      oneTrack({ fx: [amplify(0.2)] }),
      oneTrack({ fx: [amplify(0.2, { route: { in: [0, 1], out: [0, -1] } })] }),
      0.1,
    ],
    [
      'effects are reordered',
      oneTrack({ fx: [amplify(0.2), limiter] }),
      oneTrack({ fx: [limiter, amplify(0.2)] }),
      0.1,
    ],
    [
      'the dry/wet mix of a rack changes',
      oneTrack({ fx: [limiter, amplify(0.2)] }),
      oneTrack({ fx: [limiter, amplify(0.2)], fxMix: 0.5, fxWet: 2 }),
      0.3,
    ],
    [
      'a clip gets an effect',
      oneTrack({}),
      oneTrack({ clips: [{ ...clip, fx: [limiter, amplify(0.2)] }] }),
      0.1,
    ],
    [
      'another track gets latency',
      { tracks: [track(), track({ id: 'b', gain: 0.5 })] },
      { tracks: [track(), track({ id: 'b', gain: 0.5, fx: [limiter] })] },
      0.75,
    ],
    [
      'a track is added to one with latency',
      oneTrack({ fx: [limiter] }),
      { tracks: [track({ fx: [limiter] }), track({ id: 'b', gain: 0.5 })] },
      0.75,
    ],
    [
      'a track is replaced by one with a delay',
      oneTrack({}),
      { tracks: [track({ id: 'b', fx: [delay] })] },
      0.5,
    ],
    ['a track is removed', { tracks: [track(), track({ id: 'b', gain: 0.5 })] }, oneTrack({}), 0.5],
  ])('%s', (_, before, after, level) => {
    const player = new TestPlayer();
    player.player.receive({ type: 'init', module: builtModule });
    player.set(before, sources);
    player.player.receive({ type: 'play', from: 1000, to: null, loop: null });
    const [start] = player.play(2048);
    player.set(after, sources);
    const [end] = player.play(8192);
    const samples = [...start.subarray(1024), ...end];
    const steps = samples.slice(1).map((sample, i) => Math.abs(sample - samples[i]));
    expect(Math.max(...steps)).toBeLessThan(0.01);
    expect(end.at(-1)).toBeCloseTo(level, 4);
  });
});

test('a later clip starts with effects that were added before it', () => {
  const later = { ...clip, start: 6000 };
  const player = new TestPlayer();
  player.player.receive({ type: 'init', module: builtModule });
  player.set(oneTrack({ clips: [later] }), sources);
  player.player.receive({ type: 'play', from: 0, to: null, loop: null });
  player.play(1024);
  player.set(oneTrack({ clips: [{ ...later, fx: [limiter, amplify(0.2)] }] }), sources);
  const [output] = player.play(8192);
  expect(output.findIndex((sample) => sample !== 0)).toBe(6000 - 1024 + 239);
  expect(Math.max(...output)).toBeCloseTo(0.1, 4);
});

describe('latency compensation aligns the dry and wet signals of a click', () => {
  const clickFrame = 5000;
  const clicks = new Map([
    ['click', [0, 1].map(() => makeChannel(length, (frame) => (frame === clickFrame ? 0.5 : 0)))],
  ]);
  const click = makeClip({ source: 'click', channels: 2, length });
  const limited = (fields: Partial<ChainEntry> = {}): ChainEntry => ({ ...limiter, ...fields });
  test.each<[string, Partial<MixTrack>[], number]>([
    ['with a dry/wet mix of the limiter', [{ fx: [limited({ mix: 0.5 })] }], 0.5],
    ['with a dry/wet mix of the rack', [{ fx: [limited()], fxMix: 0.5, fxWet: 1 }], 0.5],
    ['with one side routed around it', [{ fx: [limited({ route: { in: [0, 1], out: [0, -1] } })] }], 0.5],
    ['on one of two tracks', [{ fx: [limited()] }, { id: 'b' }], 1],
    ['bypassed on one of two tracks', [{ fx: [limited({ enabled: false })] }, { id: 'b' }], 1],
    [
      'on one of two clips',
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
      'on a bus that a send feeds',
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
      const output = [...samples.entries()].filter(([, sample]) => Math.abs(sample) > 1e-4);
      expect(output).toEqual([[clickFrame - 4000, expect.closeTo(level, 3)]]);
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

describe('with effects that have latency', () => {
  const ramp = new Map([['ramp', [makeChannel(length, (frame) => frame / 2 ** 17)]]]);
  const latentTrack = (fields: Partial<MixTrack> = {}) =>
    makeTrack({ clips: [makeClip({ source: 'ramp', length })], fx: [limiter], ...fields });
  const start = (graph: MixGraph, path: Omit<Extract<MixerCommand, { type: 'play' }>, 'type'>) => {
    const player = new TestPlayer();
    player.player.receive({ type: 'init', module: builtModule });
    player.set(graph, ramp);
    player.player.receive({ type: 'play', ...path });
    return player;
  };
  const frames = (samples: Float32Array) => [...samples].map((sample) => Math.round(sample * 2 ** 17));

  test('playback ends after the latency of its last frame', () => {
    const player = start({ tracks: [latentTrack()] }, { from: 300, to: 400, loop: null });
    const output = frames(player.play(512)[0]);
    expect(output.slice(0, 239)).toEqual(Array(239).fill(0));
    expect(output.slice(239, 339)).toEqual(Array.from({ length: 100 }, (_, i) => 300 + i));
    expect(output.slice(339)).toEqual(Array(512 - 339).fill(0));
    expect(player.reports.at(-1)).toMatchObject({ type: 'ended', frame: 400 });
  });

  describe('and a tail', () => {
    const echo = { ...delay, tail: 480 };
    const chord = makeClip({ source: 'half', length: 1000, fx: [echo], fxTail: 480 });
    const click = makeTrack({ id: 'click', soloSafe: true, clips: [{ ...chord, start: 1000, fx: [] }] });
    const tracks = [makeTrack({ clips: [chord] }), click];
    test.each<[string, MixGraph, number, number]>([
      ['a session plays the tail', { tracks, playsTail: true }, 1000, 1480],
      ['a selection that cuts off a clip has no tail', { tracks, playsTail: true }, 900, 900],
      ['a file has no tail', { tracks }, 1000, 1000],
    ])('%s', (_, graph, to, end) => {
      const player = new TestPlayer();
      player.player.receive({ type: 'init', module: builtModule });
      player.set(graph, sources);
      player.player.receive({ type: 'play', from: 0, to, loop: null });
      const [output] = player.play(2048);
      expect(output).toEqual(Float32Array.from({ length: 2048 }, (_, i) => (i >= 480 && i < end ? 0.5 : 0)));
      expect(player.reports.filter(({ type }) => type === 'ended')).toMatchObject([{ frame: to }]);
    });
  });

  const loop = (start: number, end: number): MixerCommand => ({ type: 'loop', loop: { start, end } });
  test.each<[string, ...MixerCommand[]]>([
    ['a new loop', loop(1000, 3000)],
    ['two new loops', loop(20_000, 23_000), loop(1000, 3000)],
    ['a skip of the current range', { type: 'skip', skip: { start: 10_000, end: 85_000 } }],
    ['a seek', { type: 'seek', frame: 20_000 }],
  ])('there is no discontinuity after %s', (_, ...commands) => {
    const player = start({ tracks: [latentTrack()] }, { from: 40_030, to: null, loop: null });
    const output = [...player.play(1024)[0].subarray(512)];
    for (const command of commands) {
      player.player.receive(command);
      output.push(...player.play(128)[0]);
    }
    output.push(...player.play(1024)[0]);
    const steps = output.slice(1).map((sample, i) => Math.abs(sample - output[i]));
    expect(Math.max(...steps)).toBeLessThan(0.01);
  });

  test('removed audio before a clip causes no echo in it', () => {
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

  test('a loop has no gap, also on tracks without effects', () => {
    const tracks = [latentTrack(), latentTrack({ id: 'b', fx: [] })];
    const player = start({ tracks }, { from: 1000, to: null, loop: { start: 1000, end: 1200 } });
    const output = frames(player.play(1024)[0].subarray(239));
    expect(output).toEqual(output.map((_, i) => 2 * (1000 + (i % 200))));
  });

  test.each([0, 500])(
    'a loop plays the end of a clip that begins in it, with a pre-roll of %i frames',
    (preRoll) => {
      const inside = makeClip({ source: 'ramp', start: 1100, offset: 1100, length, fx: [limiter], preRoll });
      const path = { from: 1000, to: null, loop: { start: 1000, end: 2000 } };
      const output = frames(
        start({ tracks: [makeTrack({ clips: [inside] })] }, path)
          .play(4096)[0]
          .subarray(239),
      );
      expect(output).toEqual(output.map((_, i) => (i % 1000 < 100 ? 0 : 1000 + (i % 1000))));
    },
  );
});
