/**
 * A level that ramps linearly to its target, since a jump would click. Call `advance` once per block. The sample at `i`
 * then has `level + step × i`.
 */
export class LinearRamp {
  level: number;
  step = 0;
  #target: number;
  #next: number;
  #remaining = 0;
  #wait = 0;

  constructor(level: number) {
    this.level = level;
    this.#target = level;
    this.#next = level;
  }

  get target(): number {
    return this.#target;
  }

  get isRamping(): boolean {
    return this.#remaining > 0 || this.#next !== this.level;
  }

  /** Ramps to the target over `frames` frames, after `wait` frames. 0 frames: jumps there. */
  set(target: number, frames = 0, wait = 0): void {
    if (frames === 0) {
      this.#remaining = 0;
      this.#next = target;
      this.level = target;
      this.step = 0;
    } else if (target !== this.#target) {
      this.#remaining = frames;
      this.#wait = wait;
    }
    this.#target = target;
  }

  /** Jumps to the target. */
  finish(): void {
    this.set(this.#target);
  }

  advance(frames: number): void {
    this.level = this.#next;
    this.step = 0;
    if (this.#remaining === 0) return;
    if (this.#wait > 0) {
      this.#wait -= frames;
      return;
    }
    const left = this.#remaining - frames;
    this.#next =
      left > 0 ? this.level + ((this.#target - this.level) * frames) / this.#remaining : this.#target;
    this.#remaining = Math.max(0, left);
    this.step = (this.#next - this.level) / frames;
  }

  /** Whether it has a constant level during the current block. */
  isConstantAt(level: number): boolean {
    return this.level === level && !this.isRamping;
  }
}
