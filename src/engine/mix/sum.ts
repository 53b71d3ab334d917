import { automationFrames } from './fader';
import { addSignal } from './signal';
import type { SignalRoom } from './signal-room';

/** Room for one piece of mixing in each channel. Sums are rounded to samples only when they leave the mixer. */
export function makeBuffers(channels: number): readonly Float64Array[] {
  return Array.from({ length: channels }, () => new Float64Array(automationFrames));
}

/** Where signals meet: what feeds a track, or the master. */
export class Sum {
  /** Whether something has fed it in this piece. */
  fed = false;
  /** Its place in the order of mixing. What comes from behind it would arrive after it has been heard. */
  place = 0;
  /** By how many frames its latest signal is late at least, and by how many all of them are once that is made up for. */
  earliest = 0;
  late = 0;
  readonly #own: readonly Float64Array[];
  /** Where the master's is. */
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
