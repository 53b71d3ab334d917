import type { DspExports } from '../dsp-exports';
import { automationFrames } from './fader';
import { addSignal, peakOf, roundSamples, widenSamples } from './signal';

const mostChannels = 6;
const rowBytes = automationFrames * Float64Array.BYTES_PER_ELEMENT;

/** Where effects find their sound. */
interface EffectBlock {
  readonly dsp: DspExports;
  readonly block: number;
  readonly samples: Float32Array;
}

/** The same rows for 2 and for 6 channels. */
type Rows = Readonly<Record<2 | 6, readonly Float64Array[]>>;

/**
 * Room in the module's memory for the track that is being mixed and for what the master has got so far. The module's
 * loops over them take a third of the time that the browser's do, which run over all other signals. Mixers that share
 * the effects share the room: it keeps nothing from one piece to the next.
 */
export class SignalRoom {
  readonly #effects: EffectBlock;
  readonly #address: number;
  #track: Rows = { 2: [], 6: [] };
  #master: Rows = { 2: [], 6: [] };

  /** The room needs `roomBytes` at the address. */
  constructor(effects: EffectBlock, address: number) {
    this.#effects = effects;
    this.#address = address;
  }

  track(channels: number): readonly Float64Array[] {
    if (!this.#track[6][0]?.length) this.#makeRows();
    return this.#track[channels === 2 ? 2 : 6];
  }

  master(channels: number): readonly Float64Array[] {
    if (!this.#master[6][0]?.length) this.#makeRows();
    return this.#master[channels === 2 ? 2 : 6];
  }

  /** Takes a signal through linked effects in one call. False: it lies elsewhere, and is left as it is. */
  pass(first: number, signal: readonly Float64Array[], frames: number): boolean {
    if (!this.#holds(signal, frames)) return false;
    this.#effects.dsp.fx_pass(first, this.#address, this.#effects.block, frames);
    return true;
  }

  /** Rounds a signal to the effects' 32 bits. */
  toEffects(signal: readonly Float64Array[], frames: number): void {
    if (this.#holds(signal, frames)) {
      this.#effects.dsp.sig_round(this.#address, this.#effects.block, signal.length * frames);
      return;
    }
    const { samples } = this.#effects;
    for (let c = 0; c < signal.length; c++) roundSamples(samples, c * frames, signal[c], frames);
  }

  /** Takes back what the effects have made of it. */
  fromEffects(signal: readonly Float64Array[], frames: number): void {
    if (this.#holds(signal, frames)) {
      this.#effects.dsp.sig_widen(this.#address, this.#effects.block, signal.length * frames);
      return;
    }
    const { samples } = this.#effects;
    for (let c = 0; c < signal.length; c++) widenSamples(signal[c], samples, c * frames, frames);
  }

  /** The highest sample of a channel. */
  peakOf(signal: readonly Float64Array[], c: number, frames: number, gain: number, step: number): number {
    if (!this.#holds(signal, frames)) return peakOf(signal[c], frames, gain, step);
    return this.#effects.dsp.sig_peak(this.#rowOf(c), frames, gain, step);
  }

  /** Adds a channel of a signal to one of the master. */
  addToMaster(
    to: number,
    signal: readonly Float64Array[],
    from: number,
    frames: number,
    gain: number,
    step: number,
  ): void {
    if (this.#holds(signal, frames)) {
      this.#effects.dsp.sig_add(this.#rowOf(mostChannels + to), this.#rowOf(from), frames, gain, step);
    } else addSignal(this.master(6)[to], signal[from], frames, gain, step);
  }

  /** The track's channels, and the master's behind them. */
  #rowOf(index: number): number {
    return this.#address + index * rowBytes;
  }

  /** When the module's memory grows, arrays made before it are empty. */
  #makeRows(): void {
    const { buffer } = this.#effects.dsp.memory;
    const make = (first: number) => {
      const row = (_: unknown, c: number) =>
        new Float64Array(buffer, this.#rowOf(first + c), automationFrames);
      const six = Array.from({ length: mostChannels }, row);
      return { 2: six.slice(0, 2), 6: six };
    };
    this.#track = make(0);
    this.#master = make(mostChannels);
  }

  /** Whether the module can work on a signal: it takes whole pieces, whose channels follow each other. */
  #holds(signal: readonly Float64Array[], frames: number): boolean {
    return (signal === this.#track[2] || signal === this.#track[6]) && frames === automationFrames;
  }
}

export const roomBytes = 2 * mostChannels * rowBytes;
