import { automationFrames } from './fader';
import type { Samples } from './signal';
import { Succession } from './succession';

const smallestRing = 1024;

/**
 * Delays one channel. It remembers how much it has taken in, so that starting over costs nothing however long it is. A
 * new delay fades in as soon as the line reaches back that far.
 */
export class DelayLine {
  #ring = new Float32Array(0);
  /** Frames taken in since it started over. */
  #taken = 0;
  readonly #delay = new Succession(0);
  readonly #blockFrames: number;

  /** `process` takes at most `blockFrames` frames at a time. */
  constructor(blockFrames = automationFrames) {
    this.#blockFrames = blockFrames;
  }

  /** With `glide`, the sound fades over to the new delay in so many frames. */
  set(delay: number, glide = 0): void {
    if (delay === this.#delay.wanted) return;
    const room = delay + this.#blockFrames;
    if (room > this.#ring.length) this.#grow(room);
    this.#delay.set(delay, glide, Math.max(0, delay - this.#taken));
  }

  /** Starts over from silence. */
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
