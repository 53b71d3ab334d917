import { describe, expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import type { ChannelRoute } from './chain';
import { EffectHost } from './effect-host';
import { cosineCurve } from './fade';
import type { MixClip, MixGraph, MixTrack } from './graph';
import { Mixer, type MixerOptions } from './mixer';
import { packGraph } from './packed-graph';
import { SourceStore } from './source-store';
import { sourceChunkFrames } from './sources';
import { makeClip, makeTrack } from './test-graph';

/** Clips play constant sources, named after their level on each channel. */
function clip(source: string, fields: Partial<MixClip> = {}): MixClip {
  return makeClip({ id: source, source, channels: source.split(' ').length, ...fields });
}

const track = (id: string, fields: Partial<MixTrack> = {}) => makeTrack({ id, ...fields });

function render(
  graph: MixGraph,
  frames: number,
  options: MixerOptions & { from?: number; block?: number } = {},
) {
  const store = new SourceStore();
  for (const { source, length } of graph.tracks.flatMap(({ clips }) => clips)) {
    const levels = source.split(' ').map(Number);
    for (let index = 0; index * sourceChunkFrames < length; index++) {
      store.put({
        key: source,
        index,
        channels: levels.map((level) => new Float32Array(sourceChunkFrames).fill(level)),
      });
    }
  }
  const mixer = new Mixer(store, options);
  mixer.set(packGraph(graph));
  const outputs = Array.from({ length: mixer.channels }, () => new Float32Array(frames));
  const { from = 0, block = frames } = options;
  for (let at = 0; at < frames; at += block) {
    mixer.render(from + at, Math.min(block, frames - at), outputs, at);
  }
  return outputs;
}

/** The level of each output once all ramps have ended. */
function levels(graph: MixGraph, options?: MixerOptions): number[] {
  return render(graph, 128, options).map((output) => Number(output[100].toFixed(5)));
}

describe('gains', () => {
  test.each([
    ['balance, centre', 0, undefined, [0.5, 0.5]],
    ['balance, half right', 0.5, undefined, [0.25, 0.5]],
    ['balance, hard left', -1, undefined, [0.5, 0]],
    ['equal power, centre', 0, -3, [0.35397, 0.35397]],
    ['equal power, half right', 0.5, -3, [0.19197, 0.46206]],
    ['equal power, lowest centre', 0, -20, [0.12559, 0.12559]],
    ['equal power, highest centre', 0, 3, [0.47203, 0.47203]],
  ])('pans: %s', (_, pan, centerDb, expected) => {
    const panLaw = centerDb === undefined ? undefined : { mode: 'equalPower', centerDb };
    expect(levels({ panLaw, tracks: [track('a', { pan, clips: [clip('0.5')] })] })).toEqual(expected);
  });

  test('leaves a clip that is panned to the centre at its own level', () => {
    const panned = clip('0.5', { panEnv: [{ t: 0, v: 0 }] });
    const plain = levels({
      panLaw: { mode: 'equalPower', centerDb: -6 },
      tracks: [track('a', { clips: [clip('0.5')] })],
    });
    const graph = { panLaw: { mode: 'equalPower', centerDb: -6 }, tracks: [track('a', { clips: [panned] })] };
    expect(levels(graph)).toEqual(plain);
  });

  test.each([
    ['linear', 0, 0.125, 0.25],
    ['fast', 0.5, 0.28717, 0.37893],
    ['cosine', cosineCurve, 0.07322, 0.25],
    ['nearly cosine, and still a power', 1.9, 0.40655, 0.45086],
    ['slow', -0.5, 0.01563, 0.08839],
  ])('fades in: %s', (_, fadeInCurve, quarter, half) => {
    const clips = [clip('0.5', { fadeIn: 48000, fadeInCurve })];
    const [left] = render({ tracks: [track('a', { clips })] }, 48001);
    expect([left[0], left[12000], left[24000], left[48000]]).toEqual(
      [0, quarter, half, 0.5].map((level) => expect.closeTo(level, 4)),
    );
  });

  test('goes on with fades and envelopes from piece to piece of a clip', () => {
    const whole = clip('0.5', {
      length: 3000,
      fadeIn: 2000,
      fadeOut: 2500,
      gainEnv: [
        { t: 0, v: 1 },
        { t: 2500, v: 0.2 },
      ],
    });
    const pieces = [0, 1000, 2000].map((base) => ({ ...whole, start: base, base, length: 1000, full: 3000 }));
    const [expected] = render({ tracks: [track('a', { clips: [whole] })] }, 3100);
    const [cut] = render({ tracks: [track('a', { clips: pieces })] }, 3100);
    expect(cut).toEqual(expected);
    expect(expected[3000]).toBe(0);
  });
});

describe('automation', () => {
  const muted = [
    { t: 50000, v: 1 },
    { t: 50001, v: 0 },
    { t: 52399, v: 0 },
    { t: 52400, v: 1 },
  ];

  test.each([128, 8192, 1000])('is the same in blocks of %i frames', (block) => {
    const graph = { tracks: [track('a', { volumeEnv: muted, clips: [clip('0.5')] })] };
    const [left] = render(graph, 60000, { block });
    expect(left.subarray(0, 49920).every((sample) => sample === 0.5)).toBe(true);
    expect(left.subarray(50048, 52352).every((sample) => sample === 0)).toBe(true);
    expect(left.subarray(52480).every((sample) => sample === 0.5)).toBe(true);
    expect(left).toEqual(render(graph, 60000)[0]);
  });

  test('fades the master without a step', () => {
    const volumeEnv = [
      { t: 48000, v: 1 },
      { t: 96000, v: 0 },
    ];
    const [left] = render({ tracks: [track('a', { clips: [clip('1')] })], master: { volumeEnv } }, 100000);
    const steps = left.subarray(1).map((sample, i) => Math.abs(sample - left[i]));
    expect(Math.max(...steps.subarray(0, 60000))).toBeLessThan(0.00003);
    expect([left[48000], left[72000], left[96000]]).toEqual([1, 0.5, 0]);
  });
});

describe('routing', () => {
  const at = (id: string, level: string, fields: Partial<MixTrack> = {}) =>
    track(id, { clips: [clip(level)], ...fields });

  test.each<[string, MixTrack[], number]>([
    ['a muted track is silent', [at('a', '0.1', { mute: true }), at('b', '0.2')], 0.2],
    [
      'a muted bus is silent with what it carries',
      [at('a', '0.1', { output: 'bus' }), track('bus', { bus: true, mute: true }), at('b', '0.2')],
      0.2,
    ],
    ['solo silences the others', [at('a', '0.1', { solo: true }), at('b', '0.2')], 0.1],
    ['a muted solo stays muted', [at('a', '0.1', { solo: true, mute: true }), at('b', '0.2')], 0],
    [
      'the metronome is heard beside a solo, and is none itself',
      [at('a', '0.1', { solo: true }), at('b', '0.2'), at('click', '0.01', { soloSafe: true, solo: true })],
      0.11,
    ],
    [
      'a safe solo alone silences nothing',
      [at('a', '0.1'), at('click', '0.01', { soloSafe: true, solo: true })],
      0.11,
    ],
    [
      'a soloed track is heard through its buses, whatever else they carry',
      [
        at('a', '0.1', { output: 'one', solo: true }),
        at('b', '0.2', { output: 'one' }),
        track('two', { bus: true }),
        track('one', { bus: true, output: 'two' }),
      ],
      0.1,
    ],
    [
      'a soloed bus plays all that feeds it, by output or send, and nothing else',
      [
        at('a', '0.1', { output: 'one' }),
        at('b', '0.2', { sends: [{ target: 'two', gain: 0.5, pan: 0 }] }),
        at('c', '0.4'),
        track('two', { bus: true, solo: true }),
        track('one', { bus: true, output: 'two' }),
      ],
      0.2,
    ],
    [
      'a soloed reverb plays with its nested group, and without the dry signal of either',
      [
        at('a', '0.1', { output: 'group' }),
        at('b', '0.2', { output: 'group' }),
        track('group', { bus: true, sends: [{ target: 'reverb', gain: 0.5, pan: 0, pre: true }] }),
        track('reverb', { bus: true, solo: true }),
      ],
      0.15,
    ],
    [
      'a soloed track beside a soloed reverb plays dry and with reverb',
      [
        at('a', '0.1', { solo: true, output: 'group', sends: [{ target: 'reverb', gain: 0.5, pan: 0 }] }),
        at('b', '0.2', { output: 'group', sends: [{ target: 'reverb', gain: 0.5, pan: 0 }] }),
        track('group', { bus: true }),
        track('reverb', { bus: true, solo: true }),
      ],
      0.25,
    ],
    [
      'an output that is no bus is the master',
      [at('a', '0.1', { output: 'b' }), at('b', '0.2', { output: 'b' })],
      0.3,
    ],
    [
      'sends before the fader ignore it, those behind it follow',
      [
        at('a', '0.1', {
          gain: 0,
          sends: [
            { target: 'bus', gain: 1, pan: 0, pre: true },
            { target: 'bus', gain: 10, pan: 0 },
          ],
        }),
        track('bus', { bus: true }),
      ],
      0.1,
    ],
    [
      'buses in a ring are mixed once',
      [
        at('a', '0.1', { output: 'one' }),
        track('one', { bus: true, sends: [{ target: 'two', gain: 1, pan: 0 }] }),
        track('two', { bus: true, sends: [{ target: 'one', gain: 1, pan: 0 }] }),
      ],
      0.2,
    ],
  ])('%s', (_, tracks, expected) => {
    expect(levels({ tracks })).toEqual([expected, expected]);
  });

  test('meters tracks that are not heard, behind their faders', () => {
    const tracks = [
      at('a', '0.5 0.25', { gain: 0.5, mute: true, output: 'bus' }),
      track('bus', { bus: true }),
    ];
    const store = new SourceStore();
    store.put({
      key: '0.5 0.25',
      index: 0,
      channels: [new Float32Array(128).fill(-0.5), new Float32Array(128)],
    });
    const mixer = new Mixer(store, { metered: true });
    mixer.set(packGraph({ tracks }));
    const outputs = [new Float32Array(128)];
    mixer.render(0, 128, outputs);
    expect(mixer.tracks.get('a')?.meter).toMatchObject({ left: 0.25, right: 0 });
    expect(mixer.tracks.get('bus')?.meter).toMatchObject({ left: 0, right: 0 });
    expect(outputs[0][0]).toBe(0);
  });
});

describe('sources', () => {
  test('plays what is there and tells once a block what is missing', () => {
    const missing: unknown[] = [];
    const store = new SourceStore();
    store.put({ key: 'a', index: 1, channels: [new Float32Array(30).fill(1)] });
    const gap = clip('a', { start: 1000, offset: sourceChunkFrames - 10, length: 100 });
    const mixer = new Mixer(store, { missing: (...args) => missing.push(args) });
    mixer.set(packGraph({ tracks: [track('t', { clips: [gap] })] }));
    const outputs = [new Float32Array(200)];
    mixer.render(1000, 20, outputs);
    mixer.render(1020, 180, outputs, 20);
    expect(missing).toEqual([['a', sourceChunkFrames - 10, 1000]]);
    expect([...outputs[0]]).toEqual(Array.from({ length: 200 }, (_, i) => (i >= 10 && i < 40 ? 1 : 0)));
    mixer.render(1043, 3, outputs);
    expect(outputs[0][0]).toBe(0);
  });

  test('folds to mono and inverts before the effects', () => {
    const graph = { tracks: [track('a', { mono: true, invert: true, clips: [clip('0.5 0.1')] })] };
    expect(levels(graph)).toEqual([-0.3, -0.3]);
    const heard = (source: string, mono: boolean) =>
      levels({ tracks: [track('a', { clips: [clip(source, { mono })] })] });
    expect(heard('0.5 0.1', true)).toEqual([0.3, 0.3]);
    expect(heard('0.1 0 0.2 1 0 0.4', false)).toEqual([0.24142, 0.42426]);
    expect(heard('0.1 0 0.2 1 0 0.4', true)).toEqual([0.33284, 0.33284]);
    expect(heard('0.1 0 0 0 0 0 0.2 0.4', false)).toEqual([0.24142, 0.28284]);
  });
});

describe('effects', () => {
  const louder = (key: string, gain: number) => {
    const decibels = 20 * Math.log10(gain);
    return { key, kind: 1, params: [decibels, decibels, 1], enabled: true };
  };
  const withEffects = () => ({ effects: new EffectHost(makeDsp().x, 48000) });

  test('blend the wet part of a chain with its input, then run the rest', () => {
    const fields = { fx: [louder('a', 2), louder('b', 3)], fxWet: 1, fxMix: 0.25, fxDry: 0.5 };
    const graph = { tracks: [track('a', { ...fields, clips: [clip('0.5')] })] };
    expect(levels(graph, withEffects())).toEqual([1.3125, 1.3125]);
    expect(levels(graph)).toEqual([0.5, 0.5]);
  });
});

describe('5.1', () => {
  const fx = [{ key: 'louder', kind: 1, params: [20, 20, 1], enabled: true }];
  test.each<[string, Partial<MixClip>, Partial<MixTrack>, MixGraph['master']]>([
    ['a clip', { fx }, {}, {}],
    ['a track', {}, { fx }, {}],
    ['the master', {}, {}, { fx }],
    ['a track that are blended with their input', {}, { fx, fxWet: 1, fxMix: 0.5, fxDry: 10 }, {}],
  ])('runs the effects of %s on each of its signals', (_, ofClip, ofTrack, master) => {
    const clips = [clip('0.01 0.02 0.03 0.04 0.05 0.06', ofClip)];
    const graph = { surround: true, tracks: [track('a', { six: true, clips, ...ofTrack })], master };
    const effects = new EffectHost(makeDsp().x, 48000);
    expect(levels(graph, { effects })).toEqual([0.1, 0.2, 0.3, 0.4, 0.5, 0.6]);
  });

  test('runs effects that know six channels beside those that do not', () => {
    const quieter = { key: 'quieter', kind: 1, params: [-20, -20, 1], enabled: true };
    const clips = [clip('0.1 0.2 0.3 0.4 0.5 0.6')];
    // This one changes the first two of six.
    const wide = { ...fx[0], channels: 6 } as const;
    const graph = { surround: true, tracks: [track('a', { six: true, fx: [quieter, wide], clips })] };
    const effects = new EffectHost(makeDsp().x, 48000);
    expect(levels(graph, { effects })).toEqual([0.1, 0.2, 0.03, 0.04, 0.05, 0.06]);
  });

  test.each([
    ['two channels', 2, [0.1, 0.02, 0.03, 0.4, 0.05, 0.6]],
    // This one changes the first two of six.
    ['six channels', 6, [0.1, 0.02, 0.03, 0.04, 0.05, 0.06]],
  ])('effects for %s leave those alone that their route leaves dry', (_, channels, expected) => {
    const route = { in: [0, 1], out: [0, -1, -1, 3, -1, 5] } satisfies ChannelRoute;
    const clips = [clip('0.01 0.02 0.03 0.04 0.05 0.06')];
    const tracks = [track('a', { six: true, fx: [{ ...fx[0], channels, route }], clips })];
    const effects = new EffectHost(makeDsp().x, 48000);
    expect(levels({ surround: true, tracks }, { effects })).toEqual(expected);
  });

  const six = '0.1 0.2 0.3 0.4 0.5 0.6';
  test.each<[string, MixTrack[], number[]]>([
    ['a six-channel file', [track('a', { six: true, clips: [clip(six)] })], [0.1, 0.2, 0.3, 0.4, 0.5, 0.6]],
    ['a mono clip on a 5.1 track', [track('a', { six: true, clips: [clip('0.1')] })], [0, 0, 0.1, 0, 0, 0]],
    [
      'a stereo track, whose pan rests',
      [track('a', { pan: 1, clips: [clip('0.1 0.2')] })],
      [0.1, 0.2, 0, 0, 0, 0],
    ],
    [
      'a mono track at its angle',
      [
        track('a', {
          monoIn: true,
          surround: { angle: 15, spread: 60, radius: 100, center: 100, lfe: 50 },
          clips: [clip('0.5')],
        }),
      ],
      [0, 0.35355, 0.35355, 0.25, 0, 0],
    ],
    [
      'a 5.1 track on a stereo bus, folded down without its LFE',
      [
        track('a', { six: true, output: 'bus', clips: [clip('0.1 0 0.2 1 0 0.4')] }),
        track('bus', { bus: true }),
      ],
      [0.24142, 0.42426, 0, 0, 0, 0],
    ],
    [
      'a 5.1 track that is sent to a stereo bus, panned and without its LFE',
      [
        track('a', {
          six: true,
          gain: 0,
          sends: [{ target: 'bus', gain: 0.5, pan: 0.5, pre: true }],
          clips: [clip('0.1 0 0.2 1 0 0.4')],
        }),
        track('bus', { bus: true }),
      ],
      [0.06036, 0.21213, 0, 0, 0, 0],
    ],
    [
      'a 5.1 track that is sent to a 5.1 bus',
      [
        track('a', {
          six: true,
          gain: 0,
          sends: [{ target: 'bus', gain: 0.5, pan: 0, pre: true }],
          clips: [clip(six)],
        }),
        track('bus', { bus: true, six: true }),
      ],
      [0.05, 0.1, 0.15, 0.2, 0.25, 0.3],
    ],
  ])('%s', (_, tracks, expected) => {
    expect(levels({ surround: true, tracks })).toEqual(expected);
  });
});
