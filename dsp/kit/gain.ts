import { decibelsToGain } from './decibels';
import { pointerTo } from './floats';

/** A gain with linear ramps, which avoid clicks. */
export class Gain {
  private value: f32 = 1;
  /** The change per frame. 0: steady. */
  private slope: f32 = 0;

  /** Ramps to `target` in `frames` frames, or sets it at once if that is 0. */
  rampTo(target: f32, frames: i32): void {
    if (frames > 0) {
      this.slope = (target - this.value) / <f32>frames;
    } else {
      this.value = target;
      this.slope = 0;
    }
  }

  isConstantAt(value: f32): bool {
    return this.value == value && this.slope == 0;
  }

  rampToDecibels(decibels: f32, frames: i32): void {
    this.rampTo(decibelsToGain(decibels), frames);
  }

  /** Multiplies all channels in place, of which channel c starts at `samples + c * stride`. */
  applyToChannels(samples: usize, stride: usize, channels: i32, frames: i32): void {
    const value = this.value;
    for (let channel = 0; channel < channels; channel++) {
      this.value = value;
      this.apply(samples + <usize>channel * stride, frames);
    }
  }

  /** Multiplies one channel in place. */
  apply(samples: usize, frames: i32): void {
    const end = pointerTo(samples, frames);
    const slope = this.slope;
    let value = this.value;
    if (slope != 0) {
      for (; samples < end; samples += 4) {
        value += slope;
        store<f32>(samples, load<f32>(samples) * value);
      }
      this.value = value;
      return;
    }
    if (value == 1) return;
    const values = f32x4.splat(value);
    for (; samples + 16 <= end; samples += 16) {
      v128.store(samples, f32x4.mul(v128.load(samples), values));
    }
    for (; samples < end; samples += 4) store<f32>(samples, load<f32>(samples) * value);
  }
}
