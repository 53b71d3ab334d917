import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { onePoleCoefficient } from '../kit/one-pole';
import { Saturation } from '../kit/saturation';
import { levelPiece } from './detector';
import { Ramp } from './ramp';

/** The cutoff frequency in Hz for the DC offset that asymmetric saturation produces. */
const lowestTone: f32 = 10;

/**
 * The cutoff frequency in Hz of a low-pass before the saturation, as transformers have it. It also reduces aliasing.
 */
const highestTone: f32 = 5000;

/** The highest bias. Even harmonics are strongest there. */
const mostBias: f32 = 0.5;

/**
 * Tube saturation for one channel. Only the distortion is computed, with antialiasing, and added to the input. So soft
 * samples pass unchanged and without delay.
 */
export class Tube {
  private saturation: Saturation = new Saturation();
  private driven: usize = allocateFloats(levelPiece);
  /** The low-passed sound, which is saturated. */
  private bent: usize = allocateFloats(levelPiece);
  private last: f32 = 0;
  private bentShare: f32;
  private offset: f32 = 0;
  private offsetShare: f32;

  constructor(rate: f32) {
    this.bentShare = onePoleCoefficient(highestTone, rate);
    this.offsetShare = onePoleCoefficient(lowestTone, rate);
  }

  restart(): void {
    this.saturation.clear();
    this.last = 0;
    this.offset = 0;
  }

  /**
   * Works in place on up to 256 samples. They are amplified by `drive` before the saturation, and attenuated by the
   * same factor behind it, times `makeup`. `unevenness` is the asymmetry, from 0 to 1.
   */
  process(samples: usize, drive: Ramp, makeup: Ramp, unevenness: f32, count: i32): void {
    const bent = this.bent;
    const driven = this.driven;
    let last = this.last;
    for (let i = 0; i < count; i++) {
      last += this.bentShare * (floatAt(samples, i) - last);
      setFloat(bent, i, last);
    }
    for (let i = 0; i < count; i += 4) {
      const place = pointerTo(0, i);
      v128.store(driven + place, f32x4.mul(v128.load(bent + place), drive.at(i)));
    }
    this.saturation.apply(driven, count, 1, mostBias * unevenness);
    for (let i = 0; i < count; i += 4) {
      const place = pointerTo(0, i);
      // The saturation delays by half a sample.
      const result = f32x4.div(v128.load(driven + place), drive.before(i));
      v128.store(driven + place, f32x4.mul(result, makeup.at(i)));
    }
    for (let i = 0; i < count; i++) {
      const now = floatAt(bent, i);
      const added = floatAt(driven, i) - (now + this.last) / 2;
      this.offset += this.offsetShare * (added - this.offset);
      this.last = now;
      setFloat(samples, i, floatAt(samples, i) + added - this.offset);
    }
    if (abs(this.offset) < 1e-20) this.offset = 0;
    if (abs(this.last) < 1e-20) this.last = 0;
  }
}
