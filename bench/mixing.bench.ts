import type { MixGraph, MixTrack } from '../src/engine/mix/graph';
import { Mixer } from '../src/engine/mix/mixer';
import { SourceStore } from '../src/engine/mix/source-store';
import { sourceChunkFrames } from '../src/engine/mix/sources';
import { type BenchEntry, bestOf } from './run';

const rate = 48000;
const blockFrames = 128;

export const automatedTracks: BenchEntry = {
  name: 'Mix 64 stereo tracks with volume and pan envelopes',
  goal: 'under a tenth of the time that the block sounds, 0.267 ms at 48 kHz and 0.067 ms at 192 kHz',
  run() {
    const store = new SourceStore();
    const tracks = Array.from({ length: 64 }, (_, i): MixTrack => {
      const source = noiseSource(store, `track ${i}`);
      const ramp = (low: number, high: number) =>
        Array.from({ length: 100 }, (_, point) => ({ t: point * 1000, v: point % 2 ? low : high }));
      return { ...plainTrack(source), volumeEnv: ramp(0.2, 1), panEnv: ramp(-0.8, 0.8) };
    });
    const outputs = [new Float32Array(blockFrames), new Float32Array(blockFrames)];
    const milliseconds = (panLaw?: MixGraph['panLaw']) => {
      const mixer = new Mixer({ rate, tracks, panLaw }, store, { meters: new Map() });
      let frame = 0;
      const eight = bestOf(2000, () => {
        for (let i = 0; i < 8; i++, frame += blockFrames) mixer.render(frame, blockFrames, outputs);
        frame %= sourceChunkFrames;
      });
      return (eight / 8).toFixed(3);
    };
    const balance = milliseconds();
    const equalPower = milliseconds({ mode: 'equalPower', centerDb: -3 });
    return `${balance} ms a block, ${equalPower} ms with equal-power panning`;
  },
};

export const offlineMix: BenchEntry = {
  name: 'Mix a minute of a stereo file offline',
  goal: 'at least 500 times faster than it plays',
  run() {
    const store = new SourceStore();
    const source = noiseSource(store, 'file', 60 * rate);
    const mixer = new Mixer({ rate, tracks: [plainTrack(source, 60 * rate)] }, store);
    const outputs = [new Float32Array(60 * rate), new Float32Array(60 * rate)];
    const time = bestOf(5, () => mixer.render(0, 60 * rate, outputs));
    return `${(60000 / time).toFixed(0)} times faster than it plays`;
  },
};

function plainTrack(source: string, length = sourceChunkFrames): MixTrack {
  const clip = {
    id: source,
    source,
    channels: 2,
    start: 0,
    offset: 0,
    length,
    gain: 1,
    fadeIn: 0,
    fadeOut: 0,
  };
  return { id: source, gain: 0.5, pan: 0, clips: [clip] };
}

function noiseSource(store: SourceStore, key: string, frames = sourceChunkFrames): string {
  for (let index = 0; index * sourceChunkFrames < frames; index++) {
    const channels = [0, 1].map(() =>
      Float32Array.from({ length: sourceChunkFrames }, () => Math.random() - 0.5),
    );
    store.put({ key, index, channels });
  }
  return key;
}
