import { expect, test } from 'vitest';
import { builtModule } from '../../../tests/built-dsp';
import { AudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { Prefs } from '../../core/prefs';
import { renderChain } from '../../effects/apply/render-chain';
import { createRack, createRackSlot, type EffectsRack, toggleRackSlot } from '../../effects/rack/rack';
import { rackChain } from '../../effects/rack/rack-chain';
import { makeRange } from '../../effects/test-range';
import type { MixGraph } from '../../engine/mix/graph';
import { makeChannel, makeClip, makeTrack } from '../../engine/mix/test-graph';
import { TestPlayer } from '../../engine/threads/test-player';
import { buildFileGraph, fileGraphHooks } from '../../waveform/file-graph';
import { addRackToGraph } from './rack-graph';

const length = 90_000;

/** Plays a file through a rack from frame 0 on. */
function playFile(sample: (frame: number) => number) {
  const player = new TestPlayer();
  player.player.receive({ type: 'init', module: builtModule });
  const sources = new Map([['file', [makeChannel(length, sample)]]]);
  const clips = [makeClip({ source: 'file', length })];
  return {
    player,
    setRack(rack: Partial<EffectsRack>) {
      const graph: MixGraph = { tracks: [makeTrack({ id: 'file', clips })] };
      addRackToGraph(graph, { ...createRack(), ...rack }, { sampleRate: 48000 });
      player.set(graph, sources);
    },
    start: () => player.player.receive({ type: 'play', from: 0, to: null, loop: null }),
  };
}

test('the latency of an effect is compensated when dry and wet are mixed', () => {
  const { player, setRack, start } = playFile((frame) => (frame === 20_000 ? 0.5 : 0));
  setRack({ slots: [createRackSlot('denoise')], mix: 0.5 });
  start();
  const audible = [...player.play(40_000)[0].entries()].filter(([, sample]) => Math.abs(sample) > 0.01);
  expect(audible).toHaveLength(1);
});

test('playing 5.1 through a rack sounds the same as applying it', async () => {
  const channels = [3, 5, 7, 11, 13, 17].map((pitch) =>
    Float32Array.from({ length: 20_000 }, (_, i) => 0.3 * Math.sin((i * pitch) / 300)),
  );
  const rack = {
    ...createRack(),
    slots: [createRackSlot('singleBandCompressor', { threshold: -30 }), createRackSlot('surroundReverb')],
    input: 3,
  };
  const play = (samples: readonly Float32Array[]) => {
    const file = new AudioDocument({
      name: '5.1',
      sampleRate: 48000,
      channels: samples.map(SampleChannel.fromSamples),
    });
    const { graph, sources } = buildFileGraph({ previewFx: null, prefs: new Prefs(null) } as App, file);
    const player = new TestPlayer();
    player.player.receive({ type: 'init', module: builtModule });
    player.set(graph, sources);
    player.player.receive({ type: 'play', from: 0, to: null, loop: null });
    const late = player.reports.findLast((report) => report.type === 'latency')?.frames ?? 0;
    return player.play(10_240).map((side) => side.subarray(late, 9000 + late));
  };
  const throughRack = (graph: MixGraph, file: AudioDocument) => addRackToGraph(graph, rack, file);
  fileGraphHooks.add(throughRack);
  const played = play(channels);
  fileGraphHooks.delete(throughRack);

  const range = makeRange(channels);
  await renderChain(range, { type: 'chain', chain: { fx: rackChain(rack, { channels: 6 }) }, tail: 0 });
  const applied = play(range.output());
  for (const [side, samples] of played.entries()) {
    const difference = samples.map((sample, i) => Math.abs(sample - applied[side][i]));
    expect(Math.max(...difference)).toBeLessThan(1e-6);
  }
});

test('changes of slots, mix and power cause no steps in the level', () => {
  const { player, setRack, start } = playFile(() => 0.4);
  const slots = [createRackSlot('amplify', { left: -12, right: -12 }), createRackSlot('hardLimiter')];
  const off = toggleRackSlot(slots, 0);
  const changes: Partial<EffectsRack>[] = [
    ...[{ slots }, { slots: off }, { slots }, { slots, mix: 0.5 }, { slots, mix: 0.5, output: -6 }],
    ...[{ slots: slots.toReversed(), mix: 0.5 }, { slots, power: false }, { slots }],
  ];
  setRack(changes[0]);
  start();
  const levels = changes.map((rack) => {
    setRack(rack);
    const [left] = player.play(8192);
    return left;
  });
  const played = levels.flatMap((samples) => [...samples]).slice(1024);
  const steps = played.slice(1).map((sample, i) => Math.abs(sample - played[i]));
  expect(Math.max(...steps)).toBeLessThan(0.01);
  expect(levels.map((samples) => Number(samples.at(-1)!.toFixed(2)))).toEqual([
    ...[0.1, 0.4, 0.1, 0.25, 0.13, 0.25, 0.4, 0.1],
  ]);
});
