import { Crossfade } from './crossfade';
import { automationFrames } from './fader';
import type { Samples } from './signal';

const minRingLength = 1024;

/**
 * A delay line for one channel, on a ring buffer. Clearing is free, whatever its length: it resets the count of written
 * frames. A new delay crossfades in as soon as the buffer reaches back that far.
 */
export class DelayLine {
  #ring = new Float32Array(0);
  /** Frames written since it was cleared. */
  #written = 0;
  readonly #delay = new Crossfade(0);
  readonly #blockFrames: number;

  /** `process` takes at most `blockFrames` frames at a time. */
  constructor(blockFrames = automationFrames) {
    this.#blockFrames = blockFrames;
  }

  /** Crossfades to the new delay over `rampFrames`. 0: at once. */
  set(delay: number, rampFrames = 0): void {
    if (delay === this.#delay.target) return;
    const neededFrames = delay + this.#blockFrames;
    if (neededFrames > this.#ring.length) this.#grow(neededFrames);
    this.#delay.set(delay, rampFrames, Math.max(0, delay - this.#written));
  }

  /** Clears the buffer and ends a crossfade. */
  clear(): void {
    this.#written = 0;
    this.#delay.finish();
  }

  /** Delays samples in place. */
  process(samples: Samples, at: number, frames: number): void {
    const delay = this.#delay;
    delay.advance(frames);
    const { current, next, nextGain } = delay;
    if (current === 0 && next === null) {
      this.#written = 0;
      return;
    }
    const ring = this.#ring;
    const mask = ring.length - 1;
    const start = this.#written;
    for (let i = 0; i < frames; i++) ring[(start + i) & mask] = samples[at + i];
    for (let i = 0, from = start - current; i < frames; i++, from++) {
      samples[at + i] = from < 0 ? 0 : ring[from & mask];
    }
    if (next !== null) {
      for (let i = 0, from = start - next; i < frames; i++, from++) {
        const value = from < 0 ? 0 : ring[from & mask];
        samples[at + i] += (value - samples[at + i]) * (nextGain.level + nextGain.step * i);
      }
    }
    this.#written = start + frames;
  }

  #grow(frames: number): void {
    const ring = new Float32Array(2 ** Math.ceil(Math.log2(Math.max(minRingLength, frames))));
    for (let frame = Math.max(0, this.#written - this.#ring.length); frame < this.#written; frame++) {
      ring[frame & (ring.length - 1)] = this.#ring[frame & (this.#ring.length - 1)];
    }
    this.#ring = ring;
  }
}
