/**
 * A level that ramps linearly to its target, since a jump would click. Call `move` once per block. The sample at `i`
 * then has `level + step × i`.
 */
export class Glide {
  level: number;
  step = 0;
  #target: number;
  #next: number;
  #rest = 0;
  #wait = 0;

  constructor(level: number) {
    this.level = level;
    this.#target = level;
    this.#next = level;
  }

  get target(): number {
    return this.#target;
  }

  get moving(): boolean {
    return this.#rest > 0 || this.#next !== this.level;
  }

  /** Ramps to the target over `frames` frames, after `wait` frames. 0 frames: jumps there. */
  set(target: number, frames = 0, wait = 0): void {
    if (frames === 0) {
      this.#rest = 0;
      this.#next = target;
      this.level = target;
      this.step = 0;
    } else if (target !== this.#target) {
      this.#rest = frames;
      this.#wait = wait;
    }
    this.#target = target;
  }

  /** Jumps to the target. */
  arrive(): void {
    this.set(this.#target);
  }

  move(frames: number): void {
    this.level = this.#next;
    this.step = 0;
    if (this.#rest === 0) return;
    if (this.#wait > 0) {
      this.#wait -= frames;
      return;
    }
    const left = this.#rest - frames;
    this.#next = left > 0 ? this.level + ((this.#target - this.level) * frames) / this.#rest : this.#target;
    this.#rest = Math.max(0, left);
    this.step = (this.#next - this.level) / frames;
  }

  /** Whether it has a constant level during the current block. */
  restsAt(level: number): boolean {
    return this.level === level && !this.moving;
  }
}
