import type { ChainEntry } from './chain';
import type { ChainHost } from './graph';
import { addRamped, scaleRamped } from './signal';
import { makeBuffers } from './sum';

/** Changes a signal in place, at most `automationFrames` frames at a time. */
export interface Processor {
  process(channels: readonly Float32Array[], frames: number): void;
}

/** Makes a chain ready to run on 2 or 6 channels. Null when nothing in it would. */
export type ChainMaker = (entries: readonly ChainEntry[], channels: number) => Processor | null;

/** The effects of a track or of the master, with the balance of their wet and dry paths. */
export function planEffects(host: ChainHost, channels: number, makeChain: ChainMaker): Processor | null {
  const { fx = [], fxMix = 1, fxWet = 0, fxDry = 1 } = host;
  if (fx.length === 0) return null;
  if (fxMix >= 1 || fxWet <= 0) return makeChain(fx, channels);
  return new WetDry(
    makeChain(fx.slice(0, fxWet), channels),
    makeChain(fx.slice(fxWet), channels),
    Math.max(0, fxMix),
    fxDry,
    channels,
  );
}

/** Blends a chain with its own input, then runs what stands behind the blend. */
class WetDry implements Processor {
  readonly #wet: Processor | null;
  readonly #behind: Processor | null;
  readonly #mix: number;
  readonly #dryGain: number;
  readonly #input: readonly Float32Array[];

  constructor(
    wet: Processor | null,
    behind: Processor | null,
    mix: number,
    dryGain: number,
    channels: number,
  ) {
    this.#wet = wet;
    this.#behind = behind;
    this.#mix = mix;
    this.#dryGain = dryGain * (1 - mix);
    this.#input = makeBuffers(channels);
  }

  process(channels: readonly Float32Array[], frames: number): void {
    for (let c = 0; c < channels.length; c++) this.#input[c].set(channels[c]);
    this.#wet?.process(channels, frames);
    for (let c = 0; c < channels.length; c++) {
      scaleRamped(channels[c], frames, this.#mix, 0);
      addRamped(channels[c], 0, this.#input[c], 0, frames, this.#dryGain, 0);
    }
    this.#behind?.process(channels, frames);
  }
}
