import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { onePoleCoefficient } from '../kit/one-pole';
import { Saturation } from '../kit/saturation';
import { maxLevelFrames } from './detector';
import { Ramp } from './ramp';

/** The cutoff frequency in Hz for the DC offset that asymmetric saturation produces. */
const offsetCutoff: f32 = 10;

/**
 * The cutoff frequency in Hz of a low-pass before the saturation, as transformers have it. It also reduces aliasing.
 */
const lowpassCutoff: f32 = 5000;

/** The highest bias. Even harmonics are strongest there. */
const maxBias: f32 = 0.5;

/**
 * Tube saturation for one channel. Only the distortion is computed, with antialiasing, and added to the input. So soft
 * samples pass unchanged and without delay.
 */
export class Tube {
  private saturation: Saturation = new Saturation();
  private driven: usize = allocateFloats(maxLevelFrames);
  /** The low-passed input of the saturation. */
  private filtered: usize = allocateFloats(maxLevelFrames);
  private last: f32 = 0;
  private filterCoefficient: f32;
  private offset: f32 = 0;
  private offsetCoefficient: f32;

  constructor(rate: f32) {
    this.filterCoefficient = onePoleCoefficient(lowpassCutoff, rate);
    this.offsetCoefficient = onePoleCoefficient(offsetCutoff, rate);
  }

  restart(): void {
    this.saturation.clear();
    this.last = 0;
    this.offset = 0;
  }

  /**
   * Works in place on up to 256 samples. They are amplified by `drive` before the saturation, and attenuated by the
   * same factor behind it, times `makeup`. `asymmetry` is from 0 to 1.
   */
  process(samples: usize, drive: Ramp, makeup: Ramp, asymmetry: f32, count: i32): void {
    const filtered = this.filtered;
    const driven = this.driven;
    let last = this.last;
    for (let i = 0; i < count; i++) {
      last += this.filterCoefficient * (floatAt(samples, i) - last);
      setFloat(filtered, i, last);
    }
    for (let i = 0; i < count; i += 4) {
      const pointer = pointerTo(0, i);
      v128.store(driven + pointer, f32x4.mul(v128.load(filtered + pointer), drive.at(i)));
    }
    this.saturation.apply(driven, count, 1, maxBias * asymmetry);
    for (let i = 0; i < count; i += 4) {
      const pointer = pointerTo(0, i);
      // The saturation delays by half a sample.
      const result = f32x4.div(v128.load(driven + pointer), drive.halfFrameBefore(i));
      v128.store(driven + pointer, f32x4.mul(result, makeup.at(i)));
    }
    for (let i = 0; i < count; i++) {
      const now = floatAt(filtered, i);
      const distortion = floatAt(driven, i) - (now + this.last) / 2;
      this.offset += this.offsetCoefficient * (distortion - this.offset);
      this.last = now;
      setFloat(samples, i, floatAt(samples, i) + distortion - this.offset);
    }
    if (abs(this.offset) < 1e-20) this.offset = 0;
    if (abs(this.last) < 1e-20) this.last = 0;
  }
}
