import { Glide } from './glide';

/**
 * Fades from one setting to its successor where there is nothing in between, such as another delay. Both are heard
 * meanwhile, and a third one waits for its turn.
 */
export class Succession<Setting> {
  heard: Setting;
  /** Null while only one is heard. */
  next: Setting | null = null;
  /** Of the next one. The one before has the rest. */
  readonly share = new Glide(0);
  #wanted: Setting;
  #glide = 0;
  #wait = 0;

  constructor(setting: Setting) {
    this.heard = setting;
    this.#wanted = setting;
  }

  /** What is heard in the end. */
  get wanted(): Setting {
    return this.#wanted;
  }

  /** Fades over in so many frames, or at once for none, and begins after `wait` frames. */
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

  /** Call it once for every piece that is mixed. */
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
