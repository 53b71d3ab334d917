import { SampleChannel } from '../../src/audio/samples';
import { makeClip, makeTrack } from '../../src/engine/mix/test-graph';
import { renderGraph } from '../../src/engine/offline';
import { bestOfAsync } from '../run';

const seconds = 60;
const length = seconds * 48000;

/** How many times faster than it plays a stereo file is rendered. */
export async function run(): Promise<number> {
  const channels = [0, 1].map(() => SampleChannel.fromSamples(new Float32Array(length).fill(0.5)));
  const clips = [makeClip({ channels: 2, length })];
  const graph = { rate: 48000, tracks: [makeTrack({ gain: 0.5, clips })] };
  const render = () => renderGraph(graph, new Map([['a', channels]]), { end: length });
  return (1000 * seconds) / (await bestOfAsync(30, render));
}
