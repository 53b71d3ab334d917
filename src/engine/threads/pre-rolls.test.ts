import { describe, expect, test, vi } from 'vitest';
import { builtModule } from '../../../tests/built-dsp';
import type { ChainEntry } from '../mix/chain';
import type { MixClip, MixGraph } from '../mix/graph';
import { packGraph } from '../mix/packed-graph';
import type { PlayPath } from '../mix/play-path';
import { sourceChunkFrames } from '../mix/sources';
import { makeChannel, makeClip, makeTrack } from '../mix/test-graph';
import { RenderJob } from './render-job';
import { rate, TestPlayer } from './test-player';

const flanger: ChainEntry = {
  key: 'flanger',
  kind: 71,
  params: [1, 5, 90, 50, 0.3, 0, 0, 1, 50, 0],
  enabled: true,
};
/** A high-pass filter at 100 Hz with a long tail. */
const highPass: ChainEntry = { key: 'filter', kind: 15, params: [0, 1, 8, 100, 200, 1, 0], enabled: true };
const denoise: ChainEntry = {
  key: 'denoise',
  kind: 132,
  params: [100, 0, 0, 0],
  enabled: true,
  preRoll: 96_000,
};
/** With an amount of 0, DeNoise only delays its input. */
const neutral: ChainEntry = { ...denoise, params: [0, 0, 0, 0] };
const echo: ChainEntry = { key: 'echo', kind: 60, params: [50, 50, 0, 50, 50, 0], enabled: true, tail: 9600 };

/** A clip with effects in one of the places that can have some. */
function oneClip(place: string, fx: ChainEntry[], fields: Partial<MixClip>): MixGraph {
  const clip = makeClip({ ...fields, ...(place === 'clip' && { fx, fxTail: 9600 }) });
  const track = makeTrack({ clips: [clip], output: 'bus', fx: place === 'track' ? fx : [] });
  const bus = makeTrack({ id: 'bus', bus: true, fx: place === 'bus' ? fx : [] });
  return { rate, tracks: [track, bus], master: { fx: place === 'master' ? fx : [] } };
}

const sourcesOf = (samples: Float32Array) =>
  new Map([['a', [makeChannel(samples.length, (frame) => samples[frame] ?? 0)]]]);

/** Starts to play a graph. */
function startPlayer(graph: MixGraph, samples: Float32Array, path: Partial<PlayPath & { from: number }>) {
  const test = new TestPlayer();
  test.player.receive({ type: 'init', module: builtModule });
  test.set(graph, sourcesOf(samples));
  test.player.receive({ type: 'play', from: 0, to: null, loop: null, ...path });
  return test;
}

/** Plays the beginning of a graph, without the silence before it. */
function play(graph: MixGraph, from: number, samples: Float32Array): Float32Array {
  const [left] = startPlayer(graph, samples, { from }).play(190_000);
  return left.subarray(left.findIndex((sample) => Math.abs(sample) > 1e-4));
}

/** Renders the beginning of a graph offline. */
async function render(graph: MixGraph, samples: Float32Array, end = 48_000): Promise<Float32Array> {
  const page = {
    signal: new AbortController().signal,
    tell: () => {},
    async ask({ chunks }: { type: string; chunks?: { index: number }[] }) {
      // The job continues until it needs the answer.
      await new Promise((resolve) => setTimeout(resolve));
      return chunks?.map(({ index }) => [
        samples.slice(index * sourceChunkFrames, (index + 1) * sourceChunkFrames),
      ]);
    },
  };
  const request = { graph: packGraph(graph), start: 0, end, inBlocks: false, module: builtModule };
  const [left] = await new RenderJob(request, page).run();
  return left;
}

const peakOf = (samples: Float32Array) =>
  samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);

let last = 1;
const noise = Float32Array.from({ length: 300_000 }, () => {
  last = (last * 48_271) % 2_147_483_647;
  return (0.4 * last) / 2_147_483_647 - 0.2;
});

describe.each(['clip', 'track', 'bus', 'master'])('with effects of a %s', (place) => {
  test.each([
    ['with playback', { start: 0, from: 0 }],
    ['before playback', { start: 0, from: 50_000 }],
    ['soon after that', { start: 50_000, from: 0 }],
    ['later', { start: 130_000, from: 0 }],
    ['later, with a pre-roll of its own', { start: 130_000, offset: 30_000, preRoll: 30_000, from: 0 }],
  ])('there is no loud noise at the beginning of a clip that starts %s', (_, { from, ...fields }) => {
    const output = play(oneClip(place, [highPass, denoise], { length: 200_000, ...fields }), from, noise);
    expect(output.length).toBeGreaterThan(50_000);
    expect(peakOf(output)).toBeLessThan(0.04);
  });

  test('there is no loud noise in a short clip before a gap', () => {
    const graph = oneClip(place, [denoise], { length: 24_000 });
    const [track, ...others] = graph.tracks;
    const clips = [...track.clips, makeClip({ id: 'later', start: 150_000 })];
    const output = play({ ...graph, tracks: [{ ...track, clips }, ...others] }, 0, noise);
    expect(peakOf(output.subarray(0, 24_000))).toBeLessThan(0.04);
  });

  test('there is no loud noise at the beginning of a mixdown', async () => {
    const output = await render(oneClip(place, [highPass, denoise], { length: 200_000 }), noise);
    expect(peakOf(output)).toBeGreaterThan(0.0001);
    expect(peakOf(output)).toBeLessThan(0.04);
  });

  test('there is no loud noise in a mixdown of short clips with gaps', async () => {
    const graph = oneClip(place, [denoise], { start: 200_000, length: 8000 });
    const [track, ...others] = graph.tracks;
    const later = makeClip({ id: 'later', start: 260_000, offset: 196_500, length: 90_000 });
    const tracks = [{ ...track, clips: [...track.clips, later] }, ...others];
    expect(peakOf(await render({ ...graph, tracks }, noise, 208_000))).toBeLessThan(0.04);
  });

  test('a pre-roll does not change other effects', async () => {
    const sawtooth = Float32Array.from({ length: 40_000 }, (_, frame) => (frame % 256) / 512);
    const withPreRoll = (preRoll: number) =>
      oneClip(place, [flanger, { ...neutral, preRoll }, echo], { length: sawtooth.length });
    const [unchanged, graph] = [withPreRoll(0), withPreRoll(96_000)];
    for (const [expected, output] of [
      [await render(unchanged, sawtooth), await render(graph, sawtooth)],
      [play(unchanged, 0, sawtooth), play(graph, 0, sawtooth)],
    ]) {
      expect(peakOf(expected.subarray(0, 1000))).toBeGreaterThan(0.1);
      const difference = output.map((sample, i) => sample - (expected[i] ?? 0));
      expect(peakOf(difference)).toBeLessThan(1e-5);
    }
  });
});

test('a pre-roll is not audible behind a long latency', () => {
  const fx = Array.from({ length: 8 }, (_, i) => ({ ...neutral, key: `${i}` }));
  const output = play(oneClip('track', fx, { length: 150_000 }), 10_000, noise);
  expect(peakOf(output.subarray(0, 50_000).map((sample, i) => sample - noise[10_000 + i]))).toBeLessThan(
    1e-4,
  );
});

describe('a pre-roll does not change clips that begin before it is over', () => {
  const later = makeClip({ id: 'later', start: 150_000 });
  const latency = 2048;
  /** Expects a clip from a frame on. */
  const expectClip = ([left]: Float32Array[], start: number) => {
    const output = left.subarray(start + latency, start + 70_000);
    expect(peakOf(output.map((sample, i) => sample - noise[i]))).toBeLessThan(1e-5);
  };

  test.each([
    ['stereo', false],
    ['surround', true],
  ])('after a jump in a %s mix', (_, surround) => {
    const tracks = [makeTrack({ clips: [{ ...later, channels: 2 }], six: surround, fx: [neutral] })];
    const skip = { start: 10_000, end: 140_000 };
    expectClip(startPlayer({ rate, surround, tracks }, noise, { skip }).play(90_000), 20_000);
  });

  test('when one is inserted during playback', () => {
    const graphOf = (...clips: MixClip[]) => ({ rate, tracks: [makeTrack({ clips, fx: [neutral] })] });
    const test = startPlayer(graphOf(later), noise, {});
    test.play(12_800);
    test.set(graphOf(makeClip({ id: 'inserted', start: 20_000 }), later), sourcesOf(noise));
    expectClip(test.play(90_000), 20_000 - 12_800);
  });
});

test('a cut clip keeps its own pre-roll when a loop returns to it', () => {
  const clip = { start: 100_000, length: 20_000, offset: 96_000, preRoll: 96_000 };
  const loop = { start: 0, end: 150_000 };
  const test = startPlayer(oneClip('clip', [denoise], clip), noise, { from: 130_000, loop });
  const [left] = test.play(140_000);
  expect(peakOf(left)).toBeGreaterThan(0.0001);
  expect(peakOf(left)).toBeLessThan(0.04);
});

test('the playhead waits for a pre-roll, and playback that is stopped meanwhile stays silent', () => {
  let now = 0;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now++);
  const leveler = { key: 'leveler', kind: 36, params: [], enabled: true, preRoll: 144_000 };
  const test = startPlayer(oneClip('track', [leveler], {}), noise, {});
  test.play(256);
  expect(test.reports.at(-1)).toMatchObject({ type: 'pos', frame: 0, time: 256 / rate });
  test.player.receive({ type: 'stop' });
  expect(peakOf(test.play(1280)[0])).toBe(0);
  clock.mockRestore();
});

test('a mixdown has the audio for pre-rolls before that of a cut clip', async () => {
  const clip = makeClip({ start: 90_000, offset: 90_000, preRoll: 90_000, fx: [highPass] });
  const output = await render(
    { rate, tracks: [makeTrack({ clips: [clip], fx: [denoise] })] },
    noise,
    120_000,
  );
  expect(peakOf(output)).toBeGreaterThan(0.0001);
  expect(peakOf(output)).toBeLessThan(0.04);
});
