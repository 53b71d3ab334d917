import type { CaptureReport } from './capture-messages';

const blockFrames = 2048;

/** The most that browsers keep of an input that nobody takes, in seconds. */
const largestReserve = 0.1;

/**
 * Gathers the input into blocks while recording, and meters it always. Every frame of a recording arrives:
 * an input that falls silent or changes its channels leaves no hole.
 */
export class Capture {
  readonly #rate: number;
  readonly #post: (report: CaptureReport, transfer?: Transferable[]) => void;
  #recording = false;
  /** Whether the recording has been announced. */
  #begun = false;
  /** What was asked for last, and in how many frames it takes effect. */
  #wanted = false;
  #wait = 0;
  /** Whether the input has been plugged in. Before that, nothing is gathered. */
  #plugged = false;
  /** How late the input is: it was unplugged for so many frames, and gathered meanwhile. */
  #reserve = 0;
  #block: Float32Array<ArrayBuffer>[] = [];
  #filled = 0;
  #left = 0;
  #right = 0;
  #metered = 0;

  constructor(rate: number, post: (report: CaptureReport, transfer?: Transferable[]) => void) {
    this.#rate = rate;
    this.#post = post;
  }

  /** From what the device hears now on, which arrives once its reserve has gone by. */
  record(on: boolean): void {
    if (on === this.#wanted) return;
    this.#switch();
    this.#wanted = on;
    this.#wait = this.#reserve;
    if (this.#wait === 0) this.#switch();
  }

  /** Ends a recording at once. Nothing more comes in. */
  close(): void {
    this.#wanted = false;
    this.#switch();
  }

  /** Takes the block of input of a time. A device that delivers nothing has no channels. */
  take(channels: readonly Float32Array[], frames: number, time = 0): void {
    if (!this.#plugged && channels.length > 0) {
      this.#plugged = true;
      this.#post({ type: 'arrival' });
    }
    if (this.#recording) {
      if (!this.#begun) this.#post({ type: 'begin', time: time - this.#reserve / this.#rate });
      this.#begun = true;
      this.#gather(channels, frames);
    } else if (this.#plugged && channels.length === 0) {
      this.#reserve = Math.min(this.#reserve + frames, Math.round(this.#rate * largestReserve));
    }
    this.#meter(channels, frames);
    this.#wait -= frames;
    if (this.#wait <= 0) this.#switch();
  }

  #switch(): void {
    if (this.#recording === this.#wanted) return;
    this.#recording = this.#wanted;
    this.#begun = false;
    if (this.#recording) return;
    this.#send();
    this.#post({ type: 'end' });
  }

  #gather(channels: readonly Float32Array[], frames: number): void {
    const count = channels.length || this.#block.length || 1;
    if (count !== this.#block.length) {
      this.#send();
      this.#block = makeBlock(count);
    }
    for (let done = 0; done < frames; ) {
      const run = Math.min(frames - done, blockFrames - this.#filled);
      for (let c = 0; c < channels.length; c++) {
        for (let i = 0; i < run; i++) this.#block[c][this.#filled + i] = channels[c][done + i];
      }
      this.#filled += run;
      done += run;
      if (this.#filled === blockFrames) this.#send();
    }
  }

  #send(): void {
    if (this.#filled === 0) return;
    const channels = this.#block.map((samples) => samples.slice(0, this.#filled));
    this.#post(
      { type: 'data', channels },
      channels.map((samples) => samples.buffer),
    );
    for (const samples of this.#block) samples.fill(0);
    this.#filled = 0;
  }

  #meter([left, right = left]: readonly Float32Array[], frames: number): void {
    for (let i = 0; left && i < frames; i++) {
      this.#left = Math.max(this.#left, Math.abs(left[i]));
      this.#right = Math.max(this.#right, Math.abs(right[i]));
    }
    this.#metered += frames;
    if (this.#metered < this.#rate / 30) return;
    this.#post({ type: 'meter', peak: [this.#left, this.#right] });
    this.#left = 0;
    this.#right = 0;
    this.#metered = 0;
  }
}

function makeBlock(channels: number): Float32Array<ArrayBuffer>[] {
  return Array.from({ length: channels }, () => new Float32Array(blockFrames));
}
