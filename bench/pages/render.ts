import { SampleChannel } from '../../src/audio/samples';
import type { MixGraph } from '../../src/engine/mix/graph';
import { makeClip, makeTrack } from '../../src/engine/mix/test-graph';
import { renderGraph } from '../../src/engine/offline';
import { bestOfAsync } from '../run';

const seconds = 60;
const length = seconds * 48000;

export interface RenderSpeed {
  /**
   * Milliseconds to render a minute of a stereo file: a single one, with a page that is busy half of the time, and
   * eight at once. `kept` includes storing the result, where allocating memory takes most of the time.
   */
  one: number;
  busy: number;
  eight: number;
  kept: number;
}

export async function run(): Promise<RenderSpeed> {
  const channels = [0, 1].map(() => SampleChannel.fromSamples(new Float32Array(length).fill(0.5)));
  const graph: MixGraph = {
    rate: 48000,
    tracks: [makeTrack({ gain: 0.5, clips: [makeClip({ channels: 2, length })] })],
  };
  const sources = new Map([['a', channels]]);
  const render = () => renderGraph(graph, sources, { end: length, onData: (_, mix) => mix });
  const one = await bestOfAsync(30, render);
  const eight = await bestOfAsync(10, () => Promise.all(Array.from({ length: 8 }, render)));
  const timer = setInterval(() => {
    const end = performance.now() + 20;
    while (performance.now() < end);
  }, 40);
  const busy = await bestOfAsync(10, render);
  clearInterval(timer);
  const kept = await bestOfAsync(30, () => renderGraph(graph, sources, { end: length }));
  return { one, busy, eight, kept };
}
