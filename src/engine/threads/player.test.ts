import { describe, expect, test } from 'vitest';
import { builtModule } from '../../../tests/built-dsp';
import type { MixGraph } from '../mix/graph';
import { makeClip, makeTrack } from '../mix/test-graph';
import type { MixerCommand, MixerReport } from './mixer-messages';
import { rate, TestPlayer } from './test-player';

const graph: MixGraph = { tracks: [makeTrack({ id: 'track', clips: [makeClip({ length: 8192 })] })] };

/** Creates a player with a source whose samples are their frame numbers, and collects its reports. */
function makePlayer({ supplied = true } = {}) {
  const test = new TestPlayer();
  const { player, reports } = test;
  test.set(graph);
  const channels = [Float32Array.from({ length: 8192 }, (_, i) => i)];
  if (supplied) player.receive({ type: 'chunk', key: 'a', index: 0, channels });
  const playBlock = () => {
    const [left, right] = test.play(128);
    expect(right).toEqual(left);
    return [...left];
  };
  const reported = <Type extends MixerReport['type']>(type: Type) =>
    reports.filter((report): report is Extract<MixerReport, { type: Type }> => report.type === type);
  return { player, setGraph: (next: MixGraph) => test.set(next), playBlock, reported };
}

const framesBetween = (from: number, to: number) => Array.from({ length: to - from }, (_, i) => from + i);
const silence = (frames: number) => new Array(frames).fill(0);

describe('Player', () => {
  test('loops sample-accurately', () => {
    const { player, playBlock, reported } = makePlayer();
    player.receive({ type: 'play', from: 1050, to: null, loop: { start: 1000, end: 1100 } });
    expect(playBlock()).toEqual([...framesBetween(1050, 1100), ...framesBetween(1000, 1078)]);
    expect(reported('pos').map(({ frame }) => frame)).toEqual([1050, 1000]);
  });

  test('reports the jumps of a short loop once per block', () => {
    const { player, playBlock, reported } = makePlayer();
    player.receive({ type: 'play', from: 5, to: null, loop: { start: 5, end: 6 } });
    expect(playBlock()).toEqual(new Array(128).fill(5));
    expect(reported('pos')).toHaveLength(2);
  });

  test('ends at the exact frame', () => {
    const { player, playBlock, reported } = makePlayer();
    player.receive({ type: 'play', run: 7, from: 300, to: 400, loop: null });
    expect(playBlock()).toEqual([...framesBetween(300, 400), ...silence(28)]);
    expect(reported('ended')).toEqual([{ type: 'ended', run: 7, frame: 400 }]);
    expect(playBlock()).toEqual(silence(128));
    // A seek that was sent before the end was reported restarts playback.
    player.receive({ type: 'seek', run: 8, frame: 350, plays: true });
    expect(playBlock()).toEqual([...framesBetween(350, 400), ...silence(78)]);
    expect(reported('ended').at(-1)).toEqual({ type: 'ended', run: 8, frame: 400 });
  });

  test('skips a range without a gap', () => {
    const { player, playBlock, reported } = makePlayer();
    player.receive({ type: 'play', from: 100, to: 3100, loop: null, skip: { start: 150, end: 3000 } });
    expect(playBlock()).toEqual([...framesBetween(100, 150), ...framesBetween(3000, 3078)]);
    expect(playBlock()).toEqual([...framesBetween(3078, 3100), ...silence(106)]);
    expect(reported('ended')).toHaveLength(1);
    player.receive({ type: 'play', from: 100, to: 3000, loop: null, skip: { start: 150, end: 3000 } });
    expect(playBlock()).toEqual([...framesBetween(100, 150), ...silence(78)]);
    expect(reported('ended').at(-1)?.frame).toBe(3000);
  });

  test.each<[string, MixerCommand, number]>([
    ['a seek', { type: 'seek', frame: 1000 }, 1000],
    ['a new loop', { type: 'loop', loop: { start: 1000, end: 3000 } }, 1000],
    ['a skip of the current range', { type: 'skip', skip: { start: 5000, end: 7000 } }, 7000],
  ])('has no discontinuity after %s during playback', (_, command, to) => {
    const { player, playBlock } = makePlayer();
    player.receive({ type: 'play', from: 6000, to: null, loop: null });
    const [last] = playBlock().slice(-1);
    player.receive(command);
    const played = [playBlock(), playBlock(), playBlock()].flat();
    expect(played[0]).toBe(last);
    expect(Math.max(...played.slice(1).map((sample, i) => Math.abs(sample - played[i])))).toBeLessThan(40);
    expect(played.slice(240)).toEqual(framesBetween(to + 240, to + 384));
  });

  test('the crossfade of a jump does not exceed full scale', () => {
    const { player, playBlock } = makePlayer();
    const wave = Float32Array.from({ length: 8192 }, (_, i) => Math.cos(i / 30));
    player.receive({ type: 'chunk', key: 'a', index: 0, channels: [wave] });
    player.receive({ type: 'play', from: 0, to: null, loop: null });
    for (let frame = 0; frame < 6000; frame += 100) {
      const played = [...playBlock(), ...playBlock()];
      expect(Math.max(...played.map(Math.abs)), `${frame}`).toBeLessThanOrEqual(1);
      player.receive({ type: 'seek', frame });
    }
  });

  test('a seek before the first block fades in from silence, and not from the previous playback', () => {
    const { player, playBlock } = makePlayer();
    player.receive({ type: 'play', from: 6000, to: null, loop: null });
    playBlock();
    player.receive({ type: 'stop' });
    player.receive({ type: 'play', from: 5000, to: null, loop: null });
    player.receive({ type: 'seek', frame: 2000 });
    expect(playBlock()[0]).toBe(0);
  });

  test('reports no missing audio for a graph that was replaced after a stop', () => {
    const { player, setGraph, playBlock, reported } = makePlayer();
    player.receive({ type: 'play', from: 0, to: null, loop: null });
    playBlock();
    player.receive({ type: 'stop' });
    setGraph({ tracks: [makeTrack({ id: 'next', clips: [makeClip({ source: 'b', length: 8192 })] })] });
    for (let i = 0; i < 4; i++) playBlock();
    expect(reported('underrun')).toEqual([]);
  });

  test('reports missing audio once per playback, with its position in the source and on the timeline', () => {
    const { player, setGraph, playBlock, reported } = makePlayer({ supplied: false });
    const moved = { ...graph.tracks[0], clips: [{ ...graph.tracks[0].clips[0], start: 1000, offset: 10 }] };
    setGraph({ tracks: [moved] });
    for (let play = 1; play <= 2; play++) {
      player.receive({ type: 'play', from: 960, to: null, loop: null });
      expect([...playBlock(), ...playBlock()]).toEqual(silence(256));
      expect(reported('underrun')).toHaveLength(play);
    }
    expect(reported('underrun')[0]).toEqual({ type: 'underrun', key: 'a', frame: 10, at: 1000 });
  });

  test('reports meters and the output tap, and fades out after a stop', () => {
    const { player, playBlock, reported } = makePlayer();
    player.receive({ type: 'tap', on: true });
    player.receive({ type: 'play', from: 0, to: null, loop: null });
    for (let i = 0; i < 19; i++) playBlock();
    expect(reported('meters')).toEqual([
      expect.objectContaining({
        frame: 1664,
        time: 1664 / rate,
        master: [1663, 1663],
        tracks: [['track', 1663, 1663]],
      }),
    ]);
    const [tap] = reported('tap');
    expect([tap.frame, tap.L.length, tap.L[0], tap.R.at(-1)]).toEqual([2432, 16384, 0, 2431]);
    player.receive({ type: 'stop' });
    const released = [playBlock(), playBlock(), playBlock()].flat();
    expect(
      Math.max(...released.map((sample, i) => Math.abs(sample - (released[i - 1] ?? 2431)))),
    ).toBeLessThan(20);
    expect([released[0], ...released.slice(240)]).toEqual([2432, ...silence(144)]);
    expect(reported('meters')).toHaveLength(1);
    player.receive({ type: 'play', from: 0, to: null, loop: null });
    for (let i = 0; i < 19; i++) playBlock();
    expect(reported('meters')[1].master[0]).toBeLessThan(1663);
    const { L } = reported('tap')[1];
    expect(L.findIndex((sample) => sample > 0)).toBeGreaterThan(16384 - 2432);
  });

  test('adds the effects of the graph when it gets the DSP module', () => {
    const amplify = 1;
    const { player, setGraph, playBlock } = makePlayer();
    const amplified = (decibels: number): MixGraph => ({
      tracks: [
        {
          ...graph.tracks[0],
          fx: [{ key: 'fx', kind: amplify, params: [decibels, decibels, 0], enabled: true }],
        },
      ],
    });
    setGraph(amplified(20));
    player.receive({ type: 'play', from: 0, to: null, loop: null });
    expect(playBlock()[100]).toBe(100);
    player.receive({ type: 'init', module: builtModule });
    player.receive({ type: 'seek', frame: 0 });
    expect([playBlock(), playBlock(), playBlock()][2][100]).toBeCloseTo(3560, 0);
  });

  test('the warm-up before playback does not change the output', () => {
    const delay = { key: 'delay', kind: 60, params: [1, 50, 50, 1, 50, 50], enabled: true };
    const delayed: MixGraph = { tracks: [{ ...graph.tracks[0], fx: [delay] }] };
    const [immediate, warmedUp] = [makePlayer(), makePlayer()];
    for (const { player, setGraph } of [immediate, warmedUp]) {
      player.receive({ type: 'init', module: builtModule });
      setGraph(delayed);
    }
    // The JIT warm-up takes 1000 blocks before that.
    for (let i = 0; i < 1010; i++) expect(warmedUp.playBlock()).toEqual(silence(128));
    for (const { player } of [immediate, warmedUp])
      player.receive({ type: 'play', from: 500, to: null, loop: null });
    for (let i = 0; i < 30; i++) expect(warmedUp.playBlock()).toEqual(immediate.playBlock());
    expect(warmedUp.reported('meters')).toEqual(
      immediate.reported('meters').map((report) => ({ ...report, time: expect.any(Number) })),
    );
    expect([warmedUp.reported('error'), warmedUp.reported('underrun')]).toEqual([[], []]);
  });

  test('ramps to the new gain of a fader', () => {
    const { player, setGraph, playBlock } = makePlayer();
    const moved = (gain: number): MixGraph => ({ tracks: [{ ...graph.tracks[0], gain }] });
    player.receive({ type: 'chunk', key: 'a', index: 0, channels: [new Float32Array(8192).fill(1)] });
    player.receive({ type: 'play', from: 64, to: null, loop: null });
    expect([...playBlock()]).toEqual(new Array(128).fill(1));
    setGraph(moved(0.5));
    const ramped = [playBlock(), playBlock(), playBlock(), playBlock(), playBlock()].flat();
    // 64 frames had been mixed ahead.
    expect([ramped[64], ramped[304], ramped[576]]).toEqual([1, expect.closeTo(0.75, 5), 0.5]);
    player.receive({ type: 'stop' });
    setGraph(moved(0.25));
    player.receive({ type: 'play', from: 0, to: null, loop: null });
    expect(playBlock()).toEqual(new Array(128).fill(0.25));
  });

  test('outputs silence for a block that fails, reports it once, and continues', () => {
    const { player, playBlock, reported } = makePlayer();
    const unreadable = new Proxy(new Float32Array(128), {});
    player.receive({ type: 'chunk', key: 'a', index: 0, channels: [unreadable] });
    player.receive({ type: 'play', from: 0, to: null, loop: null });
    expect([...playBlock(), ...playBlock()]).toEqual(silence(256));
    expect(reported('error')).toHaveLength(1);
    player.receive({ type: 'chunk', key: 'a', index: 0, channels: [new Float32Array(8192).fill(1)] });
    expect(playBlock()).toEqual(new Array(128).fill(1));
  });
});
