import { sweepFrames } from './sweep';

/** A value that moves evenly over each 32 frames. */
export class Glide {
  from: f32 = 0;
  to: f32 = 0;

  /** Where it is to be after the next 32 frames, or at once. */
  moveTo(value: f32, atOnce: bool): void {
    this.from = atOnce ? value : this.to;
    this.to = value;
  }

  at(frame: i32): f32 {
    return this.from + ((this.to - this.from) * <f32>(frame + 1)) / <f32>sweepFrames;
  }
}
