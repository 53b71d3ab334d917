import type { DspExports } from '../dsp-exports';
import { automationFrames } from './fader';
import { peakOf, roundSamples, widenSamples } from './signal';

const mostChannels = 6;
const rowBytes = automationFrames * Float64Array.BYTES_PER_ELEMENT;
const floatBytes = Float32Array.BYTES_PER_ELEMENT;

/** Where effects find their sound. */
interface EffectBlock {
  readonly dsp: DspExports;
  readonly block: number;
  readonly samples: Float32Array;
}

/**
 * Room in the module's memory for the track that is being mixed. The module's loops over it take a third of the time
 * that the browser's do, which run over all other signals.
 */
export class SignalRoom {
  readonly #effects: EffectBlock;
  readonly #address: number;
  #stereo: readonly Float64Array[] = [];
  #six: readonly Float64Array[] = [];

  /** The room needs `roomBytes` at the address. */
  constructor(effects: EffectBlock, address: number) {
    this.#effects = effects;
    this.#address = address;
  }

  /** When the module's memory grows, arrays made before it are empty. */
  signal(channels: number): readonly Float64Array[] {
    if (!this.#six[0]?.length) {
      const { buffer } = this.#effects.dsp.memory;
      const row = (c: number) => new Float64Array(buffer, this.#rowOf(c), automationFrames);
      this.#six = Array.from({ length: mostChannels }, (_, c) => row(c));
      this.#stereo = this.#six.slice(0, 2);
    }
    return channels === 2 ? this.#stereo : this.#six;
  }

  /** Rounds a signal to the effects' 32 bits. */
  toEffects(signal: readonly Float64Array[], frames: number): void {
    const { dsp, block, samples } = this.#effects;
    const isHere = this.#holds(signal, frames);
    for (let c = 0; c < signal.length; c++) {
      if (isHere) dsp.sig_round(this.#rowOf(c), block + c * frames * floatBytes, frames);
      else roundSamples(samples, c * frames, signal[c], frames);
    }
  }

  /** Takes back what the effects have made of it. */
  fromEffects(signal: readonly Float64Array[], frames: number): void {
    const { dsp, block, samples } = this.#effects;
    const isHere = this.#holds(signal, frames);
    for (let c = 0; c < signal.length; c++) {
      if (isHere) dsp.sig_widen(this.#rowOf(c), block + c * frames * floatBytes, frames);
      else widenSamples(signal[c], samples, c * frames, frames);
    }
  }

  /** The highest sample of a channel. */
  peakOf(signal: readonly Float64Array[], c: number, frames: number, gain: number, step: number): number {
    if (!this.#holds(signal, frames)) return peakOf(signal[c], frames, gain, step);
    return this.#effects.dsp.sig_peak(this.#rowOf(c), frames, gain, step);
  }

  #rowOf(c: number): number {
    return this.#address + c * rowBytes;
  }

  /** Whether the module can work on a signal: it takes whole fours. */
  #holds(signal: readonly Float64Array[], frames: number): boolean {
    return (signal === this.#stereo || signal === this.#six) && frames % 4 === 0;
  }
}

export const roomBytes = mostChannels * rowBytes;
