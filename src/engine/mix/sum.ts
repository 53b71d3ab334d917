import { automationFrames } from './fader';
import { addSignal } from './signal';
import type { SignalBuffers } from './signal-buffers';

/** Buffers for one block. Signals are summed in 64 bits, and converted to 32 only for effects and the output. */
export function makeBuffers(channels: number): readonly Float64Array[] {
  return Array.from({ length: channels }, () => new Float64Array(automationFrames));
}

/** A summing point: the input of a bus or of the master. */
export class Sum {
  /** Whether any signal was added in this block. */
  hasInput = false;
  /**
   * The index of the bus in the order of mixing. Signals from later tracks are lost: its block has been processed by
   * then.
   */
  order = 0;
  /** The latency of its slowest input, and that of all inputs after latency compensation, in frames. */
  minLatency = 0;
  latency = 0;
  readonly #channels: readonly Float64Array[];
  /** Holds the channels of the master. Undefined for tracks. */
  readonly #masterBuffers: SignalBuffers | undefined;

  constructor(channels: number, masterBuffers?: SignalBuffers) {
    this.#channels = makeBuffers(channels);
    this.#masterBuffers = masterBuffers;
  }

  get channels(): readonly Float64Array[] {
    return this.#masterBuffers?.master(this.#channels.length) ?? this.#channels;
  }

  clear(): void {
    if (this.hasInput || this.#masterBuffers) for (const channel of this.channels) channel.fill(0);
    this.hasInput = false;
  }

  /** Adds a channel of a signal to the one at `to`. */
  add(
    to: number,
    signal: readonly Float64Array[],
    from: number,
    frames: number,
    gain: number,
    step: number,
  ): void {
    if (this.#masterBuffers) this.#masterBuffers.addToMaster(to, signal, from, frames, gain, step);
    else addSignal(this.#channels[to], signal[from], frames, gain, step);
  }
}
