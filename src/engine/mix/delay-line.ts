import { automationFrames } from './fader';
import type { Samples } from './signal';
import { Succession } from './succession';

const smallestRing = 1024;

/**
 * A delay line for one channel, on a ring buffer. Clearing is free, whatever its length: it resets the count of written
 * frames. A new delay crossfades in as soon as the buffer reaches back that far.
 */
export class DelayLine {
  #ring = new Float32Array(0);
  /** Frames written since it was cleared. */
  #taken = 0;
  readonly #delay = new Succession(0);
  readonly #blockFrames: number;

  /** `process` takes at most `blockFrames` frames at a time. */
  constructor(blockFrames = automationFrames) {
    this.#blockFrames = blockFrames;
  }

  /** Crossfades to the new delay over `glide` frames. 0: at once. */
  set(delay: number, glide = 0): void {
    if (delay === this.#delay.wanted) return;
    const room = delay + this.#blockFrames;
    if (room > this.#ring.length) this.#grow(room);
    this.#delay.set(delay, glide, Math.max(0, delay - this.#taken));
  }

  /** Clears the buffer and ends a crossfade. */
  clear(): void {
    this.#taken = 0;
    this.#delay.arrive();
  }

  /** Delays samples in place. */
  process(samples: Samples, at: number, frames: number): void {
    const delay = this.#delay;
    delay.move(frames);
    const { heard, next, share } = delay;
    if (heard === 0 && next === null) {
      this.#taken = 0;
      return;
    }
    const ring = this.#ring;
    const mask = ring.length - 1;
    const taken = this.#taken;
    for (let i = 0; i < frames; i++) ring[(taken + i) & mask] = samples[at + i];
    for (let i = 0, from = taken - heard; i < frames; i++, from++) {
      samples[at + i] = from < 0 ? 0 : ring[from & mask];
    }
    if (next !== null) {
      for (let i = 0, from = taken - next; i < frames; i++, from++) {
        const value = from < 0 ? 0 : ring[from & mask];
        samples[at + i] += (value - samples[at + i]) * (share.level + share.step * i);
      }
    }
    this.#taken = taken + frames;
  }

  #grow(frames: number): void {
    const ring = new Float32Array(2 ** Math.ceil(Math.log2(Math.max(smallestRing, frames))));
    for (let frame = Math.max(0, this.#taken - this.#ring.length); frame < this.#taken; frame++) {
      ring[frame & (ring.length - 1)] = this.#ring[frame & (this.#ring.length - 1)];
    }
    this.#ring = ring;
  }
}
