import { DelayLine } from './delay-line';
import type { Gains } from './fader';
import { LinearRamp } from './linear-ramp';
import type { MixMatrix } from './mix-matrix';
import { addSignal } from './signal';
import { makeBuffers, type Sum } from './sum';

interface RampedGain {
  from: number;
  to: number;
  gain: LinearRamp;
}

/**
 * The connection from a track to a bus or the master: gains that ramp when the matrix changes, and the delay lines of
 * latency compensation.
 */
export class Connection {
  readonly to: Sum;
  #gains: RampedGain[] = [];
  /** Delay lines for latency compensation, one per channel of the destination. Empty until they are needed. */
  #delays: DelayLine[] = [];
  #delayed: readonly Float64Array[] = [];

  constructor(to: Sum) {
    this.to = to;
  }

  /** Whether it has no gains left, so that it can be removed. */
  get idle(): boolean {
    return this.#gains.length === 0;
  }

  /** Ramps to the gains of a matrix over `rampFrames`, after `wait` frames. 0: at once. */
  set(matrix: MixMatrix, rampFrames = 0, wait = 0): void {
    for (const { from, to, gain } of this.#gains) {
      if (!matrix.some((wanted) => wanted.from === from && wanted.to === to)) gain.set(0, rampFrames, wait);
    }
    for (const { from, to, gain } of matrix) {
      let entry = this.#gains.find((known) => known.from === from && known.to === to);
      if (!entry) this.#gains.push((entry = { from, to, gain: new LinearRamp(0) }));
      entry.gain.set(gain, rampFrames, wait);
    }
  }

  delay(frames: number, rampFrames = 0): void {
    if (frames > 0 && this.#delays.length === 0) {
      this.#delays = this.to.channels.map(() => new DelayLine());
      this.#delayed = makeBuffers(this.to.channels.length);
    }
    for (const line of this.#delays) line.set(frames, rampFrames);
  }

  /** Clears the delay lines and ends all ramps. */
  restart(): void {
    for (const line of this.#delays) line.clear();
    for (const { gain } of this.#gains) gain.finish();
  }

  /** Removes gains that have faded out. Returns whether others are still fading. */
  continueChanges(): boolean {
    const isFading = ({ gain }: RampedGain) => gain.target === 0;
    if (!this.#gains.some(isFading)) return false;
    this.#gains = this.#gains.filter((entry) => !isFading(entry) || !entry.gain.isConstantAt(0));
    return this.#gains.some(isFading);
  }

  /** Adds a block to the destination. If it is silent, only the delay lines have to be processed. */
  add(signal: readonly Float64Array[], frames: number, gains: Gains, hasSound: boolean): void {
    const isDelayed = this.#delays.length > 0;
    if (!isDelayed && (!hasSound || this.#gains.length === 0)) {
      for (const { gain } of this.#gains) gain.advance(frames);
      return;
    }
    this.to.hasInput = true;
    const delayed = this.#delayed;
    if (isDelayed) for (const channel of delayed) channel.fill(0);
    for (const { from, to, gain } of this.#gains) {
      gain.advance(frames);
      const level = from === 1 ? gains.right : gains.left;
      const step = from === 1 ? gains.rightStep : gains.leftStep;
      // The product of two linear ramps is a parabola. A line between its ends is close enough for one block.
      const slope = gain.level * step + gain.step * (level + step * frames);
      const start = gain.level * level;
      if (start === 0 && slope === 0) continue;
      if (isDelayed) addSignal(delayed[to], signal[from], frames, start, slope);
      else this.to.add(to, signal, from, frames, start, slope);
    }
    for (let c = 0; c < this.#delays.length; c++) {
      this.#delays[c].process(delayed[c], 0, frames);
      this.to.add(c, delayed, c, frames, 1, 0);
    }
  }
}
