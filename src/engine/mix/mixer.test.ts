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

/** Returns a clip with a constant source, which is named after its level on each channel. */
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

  test('the pan law does not attenuate a clip that is panned to the centre', () => {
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
    ['a power curve close to the value for cosine', 1.9, 0.40655, 0.45086],
    ['slow', -0.5, 0.01563, 0.08839],
  ])('fades in: %s', (_, fadeInCurve, quarter, half) => {
    const clips = [clip('0.5', { fadeIn: 48000, fadeInCurve })];
    const [left] = render({ tracks: [track('a', { clips })] }, 48001);
    expect([left[0], left[12000], left[24000], left[48000]]).toEqual(
      [0, quarter, half, 0.5].map((level) => expect.closeTo(level, 4)),
    );
  });

  test('continues fades and envelopes across the pieces of a split clip', () => {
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
  const trackAt = (id: string, level: string, fields: Partial<MixTrack> = {}) =>
    track(id, { clips: [clip(level)], ...fields });

  test.each<[string, MixTrack[], number]>([
    ['a muted track is silent', [trackAt('a', '0.1', { mute: true }), trackAt('b', '0.2')], 0.2],
    [
      'a muted bus silences its inputs',
      [trackAt('a', '0.1', { output: 'bus' }), track('bus', { bus: true, mute: true }), trackAt('b', '0.2')],
      0.2,
    ],
    ['solo silences the others', [trackAt('a', '0.1', { solo: true }), trackAt('b', '0.2')], 0.1],
    ['a muted solo stays muted', [trackAt('a', '0.1', { solo: true, mute: true }), trackAt('b', '0.2')], 0],
    [
      'the metronome is audible beside a soloed track, and its own solo mutes nothing',
      [
        trackAt('a', '0.1', { solo: true }),
        trackAt('b', '0.2'),
        trackAt('click', '0.01', { soloSafe: true, solo: true }),
      ],
      0.11,
    ],
    [
      'a solo-safe track alone mutes nothing',
      [trackAt('a', '0.1'), trackAt('click', '0.01', { soloSafe: true, solo: true })],
      0.11,
    ],
    [
      'a soloed track is audible through its buses, without their other inputs',
      [
        trackAt('a', '0.1', { output: 'one', solo: true }),
        trackAt('b', '0.2', { output: 'one' }),
        track('two', { bus: true }),
        track('one', { bus: true, output: 'two' }),
      ],
      0.1,
    ],
    [
      'a soloed bus plays all that feeds it, by output or send, and nothing else',
      [
        trackAt('a', '0.1', { output: 'one' }),
        trackAt('b', '0.2', { sends: [{ target: 'two', gain: 0.5, pan: 0 }] }),
        trackAt('c', '0.4'),
        track('two', { bus: true, solo: true }),
        track('one', { bus: true, output: 'two' }),
      ],
      0.2,
    ],
    [
      'a soloed reverb plays with its nested group, and without the dry signal of either',
      [
        trackAt('a', '0.1', { output: 'group' }),
        trackAt('b', '0.2', { output: 'group' }),
        track('group', { bus: true, sends: [{ target: 'reverb', gain: 0.5, pan: 0, pre: true }] }),
        track('reverb', { bus: true, solo: true }),
      ],
      0.15,
    ],
    [
      'a soloed track beside a soloed reverb plays dry and with reverb',
      [
        trackAt('a', '0.1', {
          solo: true,
          output: 'group',
          sends: [{ target: 'reverb', gain: 0.5, pan: 0 }],
        }),
        trackAt('b', '0.2', { output: 'group', sends: [{ target: 'reverb', gain: 0.5, pan: 0 }] }),
        track('group', { bus: true }),
        track('reverb', { bus: true, solo: true }),
      ],
      0.25,
    ],
    [
      'an output that is not a bus is replaced by the master',
      [trackAt('a', '0.1', { output: 'b' }), trackAt('b', '0.2', { output: 'b' })],
      0.3,
    ],
    [
      'pre-fader sends ignore the fader, and post-fader sends follow it',
      [
        trackAt('a', '0.1', {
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
      'buses in a feedback loop are mixed once',
      [
        trackAt('a', '0.1', { output: 'one' }),
        track('one', { bus: true, sends: [{ target: 'two', gain: 1, pan: 0 }] }),
        track('two', { bus: true, sends: [{ target: 'one', gain: 1, pan: 0 }] }),
      ],
      0.2,
    ],
  ])('%s', (_, tracks, expected) => {
    expect(levels({ tracks })).toEqual([expected, expected]);
  });

  test('meters muted tracks post-fader', () => {
    const tracks = [
      trackAt('a', '0.5 0.25', { gain: 0.5, mute: true, output: 'bus' }),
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
  test('plays the available source audio, and reports the missing part once per block', () => {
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

  test('converts tracks and clips to mono, and inverts the polarity', () => {
    const graph = { tracks: [track('a', { mono: true, invert: true, clips: [clip('0.5 0.1')] })] };
    expect(levels(graph)).toEqual([-0.3, -0.3]);
    const clipLevels = (source: string, mono: boolean) =>
      levels({ tracks: [track('a', { clips: [clip(source, { mono })] })] });
    expect(clipLevels('0.5 0.1', true)).toEqual([0.3, 0.3]);
    expect(clipLevels('0.1 0 0.2 1 0 0.4', false)).toEqual([0.24142, 0.42426]);
    expect(clipLevels('0.1 0 0.2 1 0 0.4', true)).toEqual([0.33284, 0.33284]);
    expect(clipLevels('0.1 0 0 0 0 0 0.2 0.4', false)).toEqual([0.24142, 0.28284]);
  });
});

describe('effects', () => {
  const louder = (key: string, gain: number) => {
    const decibels = 20 * Math.log10(gain);
    return { key, kind: 1, params: [decibels, decibels, 1], enabled: true };
  };
  const withEffects = () => ({ effects: new EffectHost(makeDsp().x, 48000) });

  test('the first effects of a chain are mixed with their input, and the others process the mix', () => {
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
    ['a track with a dry/wet mix', {}, { fx, fxWet: 1, fxMix: 0.5, fxDry: 10 }, {}],
  ])('runs the effects of %s on each of its signals', (_, ofClip, ofTrack, master) => {
    const clips = [clip('0.01 0.02 0.03 0.04 0.05 0.06', ofClip)];
    const graph = { surround: true, tracks: [track('a', { six: true, clips, ...ofTrack })], master };
    const effects = new EffectHost(makeDsp().x, 48000);
    expect(levels(graph, { effects })).toEqual([0.1, 0.2, 0.3, 0.4, 0.5, 0.6]);
  });

  test('runs six-channel effects and stereo effects in one chain', () => {
    const quieter = { key: 'quieter', kind: 1, params: [-20, -20, 1], enabled: true };
    const clips = [clip('0.1 0.2 0.3 0.4 0.5 0.6')];
    // This effect only changes the first two of six channels.
    const wide = { ...fx[0], channels: 6 } as const;
    const graph = { surround: true, tracks: [track('a', { six: true, fx: [quieter, wide], clips })] };
    const effects = new EffectHost(makeDsp().x, 48000);
    expect(levels(graph, { effects })).toEqual([0.1, 0.2, 0.03, 0.04, 0.05, 0.06]);
  });

  test.each([
    ['two channels', 2, [0.1, 0.02, 0.03, 0.4, 0.05, 0.6]],
    // This effect only changes the first two of six channels.
    ['six channels', 6, [0.1, 0.02, 0.03, 0.04, 0.05, 0.06]],
  ])('effects for %s do not change the channels that are routed around them', (_, channels, expected) => {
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
      'a stereo track, whose pan has no effect',
      [track('a', { pan: 1, clips: [clip('0.1 0.2')] })],
      [0.1, 0.2, 0, 0, 0, 0],
    ],
    [
      'a mono track in the surround panner',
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
      'a 5.1 track on a stereo bus, downmixed without its LFE',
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
