import { LinearRamp } from './linear-ramp';

/**
 * Crossfades between successive values of a setting that can't be interpolated, such as a delay. While one crossfade is
 * under way, the next one waits.
 */
export class Crossfade<Setting> {
  current: Setting;
  /** Null: no crossfade is under way. */
  next: Setting | null = null;
  /** The gain of `next`. The gain of `current` is 1 minus it. */
  readonly nextGain = new LinearRamp(0);
  #target: Setting;
  #rampFrames = 0;
  #wait = 0;

  constructor(setting: Setting) {
    this.current = setting;
    this.#target = setting;
  }

  /** The latest setting. */
  get target(): Setting {
    return this.#target;
  }

  /** Crossfades over `rampFrames`, after `wait` frames. 0: changes at once. */
  set(setting: Setting, rampFrames = 0, wait = 0): void {
    this.#target = setting;
    this.#rampFrames = rampFrames;
    this.#wait = wait;
    if (rampFrames === 0) this.finish();
  }

  finish(): void {
    this.current = this.#target;
    this.next = null;
    this.nextGain.set(0);
  }

  /** Advances by one block. */
  advance(frames: number): void {
    if (this.next !== null) {
      this.nextGain.advance(frames);
      if (!this.nextGain.isConstantAt(1)) return;
      this.current = this.next;
      this.next = null;
    }
    if (this.current === this.#target) return;
    this.next = this.#target;
    this.nextGain.set(0);
    this.nextGain.set(1, this.#rampFrames, this.#wait);
    this.nextGain.advance(frames);
  }
}
