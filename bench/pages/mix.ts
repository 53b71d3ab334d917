import { makeChainEntry } from '../../src/effects/chain-entry';
import { getEffect } from '../../src/effects/registry';
import { effectDefaults } from '../../src/effects/values';
import { compileDspModule } from '../../src/engine/dsp';
import type { DspExports } from '../../src/engine/dsp-exports';
import { EffectHost } from '../../src/engine/mix/effect-host';
import type { MixTrack, PanLaw } from '../../src/engine/mix/graph';
import { Mixer } from '../../src/engine/mix/mixer';
import { packGraph } from '../../src/engine/mix/packed-graph';
import { SourceStore } from '../../src/engine/mix/source-store';
import { sourceChunkFrames } from '../../src/engine/mix/sources';
import { makeClip, makeTrack } from '../../src/engine/mix/test-graph';
import { bestOf } from '../run';

const rate = 48000;
const blockFrames = 128;
/** Several blocks are timed together, since browsers round their clock to 0.1 ms. */
const blocksPerTiming = 64;

interface Settings {
  panLaw?: PanLaw;
  /** Effects on each track. */
  count?: number;
}

/** An equalizer, a compressor, a stereo expander and a limiter. */
const effects = ['parametricEq', 'singleBandCompressor', 'stereoExpander', 'hardLimiter'];

export interface MixSpeed {
  /** Milliseconds for a block of 64 stereo tracks with volume and pan automation, for both pan laws. */
  balance: number;
  equalPower: number;
  /** Milliseconds for a block with an effect on each track, and with four. */
  oneEffect: number;
  fourEffects: number;
}

export async function run(): Promise<MixSpeed> {
  const { exports } = new WebAssembly.Instance(await compileDspModule(), {});
  // Shared by all mixers, as in the audio thread: the browser optimizes its code for a single module.
  const host = new EffectHost(exports as unknown as DspExports, rate);
  return {
    balance: timeOfBlock(host),
    equalPower: timeOfBlock(host, { panLaw: { mode: 'equalPower', centerDb: -3 } }),
    oneEffect: timeOfBlock(host, { count: 1 }),
    fourEffects: timeOfBlock(host, { count: effects.length }),
  };
}

function timeOfBlock(host: EffectHost, { panLaw, count = 0 }: Settings = {}): number {
  const store = new SourceStore();
  const tracks = Array.from({ length: 64 }, (_, i) => automatedTrack(`${i}`, count));
  for (const { id } of tracks) store.put({ key: id, index: 0, channels: [makeNoise(), makeNoise()] });
  const mixer = new Mixer(store, { effects: host, metered: true });
  mixer.set(packGraph({ tracks, panLaw }));
  const outputs = [new Float32Array(blockFrames), new Float32Array(blockFrames)];
  // An arbitrary position, as after a click on the timeline.
  const start = 37;
  let frame = start;
  const time = bestOf(1000, () => {
    for (let i = 0; i < blocksPerTiming; i++, frame += blockFrames) {
      mixer.render(frame, blockFrames, outputs, 0, Number.POSITIVE_INFINITY);
    }
    if (frame + blocksPerTiming * blockFrames > sourceChunkFrames) frame = start;
  });
  return time / blocksPerTiming;
}

function automatedTrack(id: string, count: number): MixTrack {
  const clips = [makeClip({ id, source: id, channels: 2, length: sourceChunkFrames })];
  const zigzag = (low: number, high: number) =>
    Array.from({ length: 100 }, (_, point) => ({ t: point * 1000, v: point % 2 ? low : high }));
  const fx = effects.slice(0, count).map((name) => {
    const definition = getEffect(name)!;
    return makeChainEntry(definition, effectDefaults(definition), { key: name, rate });
  });
  return makeTrack({ id, gain: 0.5, fx, clips, volumeEnv: zigzag(0.2, 1), panEnv: zigzag(-0.8, 0.8) });
}

function makeNoise(): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: sourceChunkFrames }, () => Math.random() - 0.5);
}
