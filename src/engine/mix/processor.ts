import type { ChainEntry } from './chain';
import type { ChainHost } from './graph';
import { addRamped, scaleRamped } from './signal';
import { makeBuffers } from './sum';

/** Changes a signal in place, at most `automationFrames` frames at a time. */
export interface Processor {
  process(channels: readonly Float64Array[], frames: number): void;
}

/** Makes a chain ready to run on 2 or 6 channels. Null when nothing in it would. */
export type ChainMaker = (entries: readonly ChainEntry[], channels: number) => Processor | null;

/**
 * The effects of a track or of the master. Where the host asks for it, the first of them are blended with their
 * own input, and the others follow the blend.
 */
export function planEffects(host: ChainHost, channels: number, makeChain: ChainMaker): Processor | null {
  const { fx = [], fxMix = 1, fxWet = 0, fxDry = 1 } = host;
  if (fx.length === 0) return null;
  if (fxMix >= 1 || fxWet <= 0) return makeChain(fx, channels);
  const wet = makeChain(fx.slice(0, fxWet), channels);
  const behind = makeChain(fx.slice(fxWet), channels);
  const wetGain = Math.max(0, fxMix);
  const dryGain = (1 - wetGain) * fxDry;
  const dry = makeBuffers(channels);
  return {
    process(signal, frames) {
      for (let c = 0; c < channels; c++) dry[c].set(signal[c]);
      wet?.process(signal, frames);
      for (let c = 0; c < channels; c++) {
        scaleRamped(signal[c], frames, wetGain, 0);
        addRamped(signal[c], 0, dry[c], 0, frames, dryGain, 0);
      }
      behind?.process(signal, frames);
    },
  };
}
