import { lfoFrames } from './lfo';

/** A value that moves linearly over each block of 32 frames, and is read once per frame. */
export class LinearRamp {
  private value: f32 = 0;
  private target: f32 = 0;
  private slope: f32 = 0;

  /** Sets the value at the end of the next 32 frames, or sets it at once. */
  rampTo(target: f32, atOnce: bool): void {
    this.value = atOnce ? target : this.target;
    this.target = target;
    this.slope = (target - this.value) / <f32>lfoFrames;
  }

  isConstantAt(value: f32): bool {
    return this.value == value && this.slope == 0;
  }

  next(): f32 {
    this.value += this.slope;
    return this.value;
  }
}
