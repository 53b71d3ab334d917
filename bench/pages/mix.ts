import type { MixTrack, PanLaw } from '../../src/engine/mix/graph';
import { Mixer } from '../../src/engine/mix/mixer';
import { packGraph } from '../../src/engine/mix/packed-graph';
import { SourceStore } from '../../src/engine/mix/source-store';
import { sourceChunkFrames } from '../../src/engine/mix/sources';
import { makeClip, makeTrack } from '../../src/engine/mix/test-graph';
import { bestOf } from '../run';

const blockFrames = 128;
/** Browsers round their clock to a tenth of a millisecond, so many blocks are timed at once. */
const blocksAtOnce = 64;

/** Milliseconds for one block of 64 stereo tracks with moving volume and pan, by the pan law. */
export function run(): { balance: number; equalPower: number } {
  return { balance: timeOfBlock(), equalPower: timeOfBlock({ mode: 'equalPower', centerDb: -3 }) };
}

function timeOfBlock(panLaw?: PanLaw): number {
  const store = new SourceStore();
  const tracks = Array.from({ length: 64 }, (_, i) => automatedTrack(`${i}`));
  for (const { id } of tracks) store.put({ key: id, index: 0, channels: [makeNoise(), makeNoise()] });
  const mixer = new Mixer(store, { metered: true });
  mixer.set(packGraph({ tracks, panLaw }));
  const outputs = [new Float32Array(blockFrames), new Float32Array(blockFrames)];
  let frame = 0;
  const time = bestOf(1000, () => {
    for (let i = 0; i < blocksAtOnce; i++, frame += blockFrames) mixer.render(frame, blockFrames, outputs);
    frame %= sourceChunkFrames;
  });
  return time / blocksAtOnce;
}

function automatedTrack(id: string): MixTrack {
  const clips = [makeClip({ id, source: id, channels: 2, length: sourceChunkFrames })];
  const zigzag = (low: number, high: number) =>
    Array.from({ length: 100 }, (_, point) => ({ t: point * 1000, v: point % 2 ? low : high }));
  return makeTrack({ id, gain: 0.5, clips, volumeEnv: zigzag(0.2, 1), panEnv: zigzag(-0.8, 0.8) });
}

function makeNoise(): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: sourceChunkFrames }, () => Math.random() - 0.5);
}
