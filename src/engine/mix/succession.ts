import { Glide } from './glide';

/**
 * Crossfades between successive values of a setting that can't be interpolated, such as a delay. While one crossfade is
 * under way, the next one waits.
 */
export class Succession<Setting> {
  heard: Setting;
  /** Null: no crossfade is under way. */
  next: Setting | null = null;
  /** The gain of `next`. That of `heard` is the rest to 1. */
  readonly share = new Glide(0);
  #wanted: Setting;
  #glide = 0;
  #wait = 0;

  constructor(setting: Setting) {
    this.heard = setting;
    this.#wanted = setting;
  }

  /** The latest setting. */
  get wanted(): Setting {
    return this.#wanted;
  }

  /** Crossfades over `glide` frames, after `wait` frames. 0: changes at once. */
  set(setting: Setting, glide = 0, wait = 0): void {
    this.#wanted = setting;
    this.#glide = glide;
    this.#wait = wait;
    if (glide === 0) this.arrive();
  }

  arrive(): void {
    this.heard = this.#wanted;
    this.next = null;
    this.share.set(0);
  }

  /** Advances by one block. */
  move(frames: number): void {
    if (this.next !== null) {
      this.share.move(frames);
      if (!this.share.restsAt(1)) return;
      this.heard = this.next;
      this.next = null;
    }
    if (this.heard === this.#wanted) return;
    this.next = this.#wanted;
    this.share.set(0);
    this.share.set(1, this.#glide, this.#wait);
    this.share.move(frames);
  }
}
