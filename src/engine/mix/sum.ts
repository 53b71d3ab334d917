import { automationFrames } from './fader';
import { addSignal } from './signal';
import type { SignalRoom } from './signal-room';

/** Buffers for one block. Signals are summed in 64 bits, and converted to 32 only for effects and the output. */
export function makeBuffers(channels: number): readonly Float64Array[] {
  return Array.from({ length: channels }, () => new Float64Array(automationFrames));
}

/** A summing point: the input of a bus or of the master. */
export class Sum {
  /** Whether any signal was added in this block. */
  fed = false;
  /** Its index in the order of mixing. Signals from later tracks are lost: its block has been processed by then. */
  place = 0;
  /** The latency of its slowest input, and that of all inputs after latency compensation, in frames. */
  earliest = 0;
  late = 0;
  readonly #own: readonly Float64Array[];
  /** Holds the channels of the master. Undefined for tracks. */
  readonly #room: SignalRoom | undefined;

  constructor(channels: number, room?: SignalRoom) {
    this.#own = makeBuffers(channels);
    this.#room = room;
  }

  get channels(): readonly Float64Array[] {
    return this.#room?.master(this.#own.length) ?? this.#own;
  }

  clear(): void {
    if (this.fed || this.#room) for (const channel of this.channels) channel.fill(0);
    this.fed = false;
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
    if (this.#room) this.#room.addToMaster(to, signal, from, frames, gain, step);
    else addSignal(this.#own[to], signal[from], frames, gain, step);
  }
}
