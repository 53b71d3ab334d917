import type { DspExports } from '../dsp-exports';
import { automationFrames } from './fader';
import { addSignal, peakOf, roundSamples, widenSamples } from './signal';

const maxChannels = 6;
const rowBytes = automationFrames * Float64Array.BYTES_PER_ELEMENT;

/** The DSP module, with the block of samples that effects process in place. */
interface EffectBlock {
  readonly dsp: DspExports;
  readonly blockAddress: number;
  readonly samples: Float32Array;
}

/** Views of the same channels for signals of 2 and of 6 channels. */
type Rows = Readonly<Record<2 | 6, readonly Float64Array[]>>;

/**
 * Two signal buffers in the DSP module's memory: the track that is being mixed, and the input of the master. The
 * module's loops over them take a third of the time of the browser's, which process all other signals. Mixers with the
 * same effect host share the buffers, since they keep nothing from one block to the next.
 */
export class SignalBuffers {
  readonly #effects: EffectBlock;
  readonly #address: number;
  #track: Rows = { 2: [], 6: [] };
  #master: Rows = { 2: [], 6: [] };

  /** `address` points to `signalBufferBytes` bytes. */
  constructor(effects: EffectBlock, address: number) {
    this.#effects = effects;
    this.#address = address;
  }

  track(channels: number): readonly Float64Array[] {
    if (!this.#track[6][0]?.length) this.#createViews();
    return this.#track[channels === 2 ? 2 : 6];
  }

  master(channels: number): readonly Float64Array[] {
    if (!this.#master[6][0]?.length) this.#createViews();
    return this.#master[channels === 2 ? 2 : 6];
  }

  /** Runs linked effects in one call. Returns false, and does nothing, for a signal outside of these buffers. */
  process(first: number, signal: readonly Float64Array[], frames: number): boolean {
    if (!this.#canProcess(signal, frames)) return false;
    this.#effects.dsp.fx_pass(first, this.#address, this.#effects.blockAddress, frames);
    return true;
  }

  /** Converts a signal to 32 bits and writes it to the effects' block. */
  toEffects(signal: readonly Float64Array[], frames: number): void {
    if (this.#canProcess(signal, frames)) {
      this.#effects.dsp.sig_round(this.#address, this.#effects.blockAddress, signal.length * frames);
      return;
    }
    const { samples } = this.#effects;
    for (let c = 0; c < signal.length; c++) roundSamples(samples, c * frames, signal[c], frames);
  }

  /** Converts the effects' block back to the signal. */
  fromEffects(signal: readonly Float64Array[], frames: number): void {
    if (this.#canProcess(signal, frames)) {
      this.#effects.dsp.sig_widen(this.#address, this.#effects.blockAddress, signal.length * frames);
      return;
    }
    const { samples } = this.#effects;
    for (let c = 0; c < signal.length; c++) widenSamples(signal[c], samples, c * frames, frames);
  }

  /** The absolute peak of a channel. */
  peakOf(signal: readonly Float64Array[], c: number, frames: number, gain: number, step: number): number {
    if (!this.#canProcess(signal, frames)) return peakOf(signal[c], frames, gain, step);
    return this.#effects.dsp.sig_peak(this.#addressOf(c), frames, gain, step);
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
    if (this.#canProcess(signal, frames)) {
      this.#effects.dsp.sig_add(this.#addressOf(maxChannels + to), this.#addressOf(from), frames, gain, step);
    } else addSignal(this.master(6)[to], signal[from], frames, gain, step);
  }

  /** The address of a channel: first those of the track, then those of the master. */
  #addressOf(index: number): number {
    return this.#address + index * rowBytes;
  }

  /** Creates the views. Needed again whenever the module's memory has grown, which detaches them. */
  #createViews(): void {
    const { buffer } = this.#effects.dsp.memory;
    const make = (first: number) => {
      const row = (_: unknown, c: number) =>
        new Float64Array(buffer, this.#addressOf(first + c), automationFrames);
      const six = Array.from({ length: maxChannels }, row);
      return { 2: six.slice(0, 2), 6: six };
    };
    this.#track = make(0);
    this.#master = make(maxChannels);
  }

  /**
   * Whether the module can process a signal: it must be the track's buffer and fill it, so that the channels are
   * contiguous.
   */
  #canProcess(signal: readonly Float64Array[], frames: number): boolean {
    return (signal === this.#track[2] || signal === this.#track[6]) && frames === automationFrames;
  }
}

export const signalBufferBytes = 2 * maxChannels * rowBytes;
