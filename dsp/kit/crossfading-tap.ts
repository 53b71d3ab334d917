import { DelayLine } from './delay-line';
import { floatAt, pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';
import { smoothstep } from './smoothstep';

/** The largest block that a tap reads at a time. */
export const maxTapFrames: i32 = 256;

const fadeSeconds: f32 = 0.03;

/** Reads a delay line at a delay of whole samples. Crossfades to a new delay, which leaves the pitch unchanged. */
export class CrossfadingTap {
  private delay: i32 = 0;
  private nextDelay: i32 = 0;
  private target: i32 = 0;
  /** Frames since the crossfade began. -1: none. */
  private elapsed: i32 = -1;
  private fadeFrames: i32;
  private isCleared: bool = true;
  private copy: usize = allocateFloats(maxTapFrames);

  constructor(rate: f32) {
    this.fadeFrames = <i32>max<f32>(1, rate * fadeSeconds);
  }

  /** Applies the next delay without a crossfade. */
  clear(): void {
    this.isCleared = true;
    this.elapsed = -1;
  }

  setDelay(delay: i32): void {
    this.target = delay;
    if (this.isCleared) this.delay = delay;
    this.isCleared = false;
  }

  /** The shorter one of the delays during a crossfade. */
  get minDelay(): i32 {
    return min(this.delay, this.elapsed < 0 ? this.target : min(this.nextDelay, this.target));
  }

  /** Reads `count` samples, the first of which comes `ahead` samples before the line's next one. */
  read(line: DelayLine, ahead: i32, target: usize, count: i32): void {
    while (count > 0) {
      if (this.elapsed < 0 && this.target != this.delay) {
        this.nextDelay = this.target;
        this.elapsed = 0;
      }
      const fades = this.elapsed >= 0;
      const part = fades ? min(count, this.fadeFrames - this.elapsed) : count;
      line.read(target, this.delay + ahead, part);
      if (fades) this.fade(line, ahead, target, part);
      target = pointerTo(target, part);
      ahead -= part;
      count -= part;
    }
  }

  private fade(line: DelayLine, ahead: i32, target: usize, count: i32): void {
    line.read(this.copy, this.nextDelay + ahead, count);
    for (let i = 0; i < count; i++) {
      const gain = smoothstep(<f32>(this.elapsed + i + 1) / <f32>this.fadeFrames);
      const old = floatAt(target, i);
      setFloat(target, i, old + gain * (floatAt(this.copy, i) - old));
    }
    this.elapsed += count;
    if (this.elapsed < this.fadeFrames) return;
    this.delay = this.nextDelay;
    this.elapsed = -1;
  }
}
