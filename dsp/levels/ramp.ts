const laneOffsets = f32x4(1, 2, 3, 4);

/** A linear ramp, read for four frames at a time. */
export class Ramp {
  private slope: f32 = 0;

  constructor(private value: f32) {}

  /** Reaches `target` in `frames` frames, or at once if that is 0. */
  rampTo(target: f32, frames: i32): void {
    this.slope = frames > 0 ? (target - this.value) / <f32>frames : 0;
    if (frames == 0) this.value = target;
  }

  /** Whether it is steady at `value`. */
  isConstantAt(value: f32): bool {
    return this.value == value && this.slope == 0;
  }

  /** The values of four frames, the first of which is `frame` frames from now. */
  at(frame: i32): v128 {
    const frames = f32x4.add(laneOffsets, f32x4.splat(<f32>frame));
    return f32x4.add(f32x4.splat(this.value), f32x4.mul(f32x4.splat(this.slope), frames));
  }

  /** The values half a frame earlier. */
  halfFrameBefore(frame: i32): v128 {
    return f32x4.sub(this.at(frame), f32x4.splat(this.slope / 2));
  }

  advance(frames: i32): void {
    this.value += this.slope * <f32>frames;
  }
}
