import { sweepFrames } from './sweep';

/** A value that moves evenly over each 32 frames, and is asked for once a frame. */
export class Glide {
  private value: f32 = 0;
  private target: f32 = 0;
  private slope: f32 = 0;

  /** Where it is to be after the next 32 frames, or at once. */
  moveTo(target: f32, atOnce: bool): void {
    this.value = atOnce ? target : this.target;
    this.target = target;
    this.slope = (target - this.value) / <f32>sweepFrames;
  }

  restsAt(value: f32): bool {
    return this.value == value && this.slope == 0;
  }

  next(): f32 {
    this.value += this.slope;
    return this.value;
  }
}
