import { SampleChannel } from '../../audio/samples';
import { Mixer, type MixerOptions } from '../../engine/mix/mixer';
import { packGraph } from '../../engine/mix/packed-graph';
import { SourceStore } from '../../engine/mix/source-store';
import { copyChunk, sourceChunkFrames } from '../../engine/mix/sources';
import type { Pool, PoolSource } from '../pool';
import type { SessionState } from '../records';
import { buildSessionGraph, type SessionGraphOptions } from './build';

export function makeSource(
  id: string,
  length: number,
  sample: (frame: number) => number,
): [string, PoolSource] {
  const channels = [SampleChannel.fromSamples(Float32Array.from({ length }, (_, i) => sample(i)))];
  return [id, { id, name: id, channels, sampleRate: 48000, docId: null, path: null, offline: false }];
}

/** Renders a session from its start, in stereo and without the latency of the mixer. */
export function mixSession(
  state: SessionState,
  pool: Pool,
  frames: number,
  { options, mixer: mixing }: { options?: SessionGraphOptions; mixer?: MixerOptions } = {},
): Float32Array[] {
  const { graph, sources } = buildSessionGraph(state, pool, options);
  const store = new SourceStore();
  for (const [key, channels] of sources) {
    for (let index = 0; index * sourceChunkFrames < channels[0].length; index++) {
      store.put(copyChunk(key, channels, index));
    }
  }
  const mixer = new Mixer(store, mixing);
  mixer.set(packGraph(graph));
  const { latency } = mixer;
  const outputs = [0, 1].map(() => new Float32Array(frames + latency));
  for (let at = 0; at < frames + latency; at += 128) {
    mixer.render(at, Math.min(128, frames + latency - at), outputs, at);
  }
  return outputs.map((output) => output.subarray(latency));
}
