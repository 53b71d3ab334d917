import { expect, test } from 'vitest';
import { builtModule } from '../../tests/built-dsp';
import type { ChainEntry } from '../engine/mix/chain';
import { makeChannel, makeClip, makeTrack } from '../engine/mix/test-graph';
import { rate, TestPlayer } from '../engine/threads/test-player';
import { catalogue } from './catalogue';
import { makeChainEntry } from './chain-entry';
import { effectLatency, isRealtime } from './registry';
import { effectDefaults } from './values';

/** The frames that are played after each change: long enough for the echo of a click. */
const framesPerChange = 30_080;
const clip = makeClip({ length: 10 * rate });
const sources = new Map([['a', [makeChannel(10 * rate, () => 0.5)]]]);

test.each(catalogue.filter(isRealtime).map((definition) => [definition.name, definition] as const))(
  '%s is added, bypassed and removed without a click during playback',
  (_, definition) => {
    const values = effectDefaults(definition);
    const entry = makeChainEntry(definition, values, { rate });
    const player = new TestPlayer();
    const largestStepWith = (fx: ChainEntry[]) => {
      player.set({ rate, tracks: [makeTrack({ clips: [clip], fx })] }, sources);
      return largestStep(player.play(framesPerChange));
    };
    player.player.receive({ type: 'init', module: builtModule });
    player.set({ rate, tracks: [makeTrack({ clips: [clip] })] }, sources);
    player.player.receive({ type: 'play', from: 1000, to: null, loop: null });
    player.play(1024);

    const stepWhenAdded = largestStepWith([entry]);
    const steadyStep = largestStep(player.play(framesPerChange));
    const steps = [
      stepWhenAdded,
      largestStepWith([{ ...entry, enabled: false }]),
      largestStepWith([entry]),
      largestStepWith([]),
    ];
    expect(Math.max(...steps)).toBeLessThan(Math.max(0.01, 1.5 * steadyStep));
    const latencies = player.reports.filter((report) => report.type === 'latency');
    expect(latencies[0]?.frames ?? 0).toBe(effectLatency(definition, values, rate));
  },
);

function largestStep(channels: readonly Float32Array[]): number {
  let largest = 0;
  for (const samples of channels) {
    for (let i = 1; i < samples.length; i++) {
      largest = Math.max(largest, Math.abs(samples[i] - samples[i - 1]));
    }
  }
  return largest;
}
