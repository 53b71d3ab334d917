import { pointerTo } from './floats';
import { interpolationLowpass } from './lowpass';
import { allocateFloats } from './memory';

/** With this many samples on each side, peaks are found within 0.2 dB at all frequencies. */
export const fullHalfWidth = 32;

/** The oversampling factor. */
const oversampling = 8;

const weightsPerPair = oversampling - 1;

/** The default attenuation of images by the interpolation filter, in dB. */
const defaultAttenuation: f64 = 45;

/**
 * Finds the peaks between samples by interpolation.
 *
 * Two points at the same distance from the middle between two samples have mirrored filters. So they are a + b and a -
 * b, where a filters the sums of mirrored samples and b their differences. The higher absolute value is |a| + |b|,
 * which takes half the time of computing both.
 */
export class TruePeak {
  /** The highest possible ratio of an interpolated point to the samples around it. */
  overshoot: f32 = 1;
  private halfWidth: i32 = 0;
  /** For each pair of mirrored samples, the inner ones first: the weights of its sum, then of its difference. */
  private weights: usize;

  constructor(
    maxHalfWidth: i32,
    private attenuation: f64 = defaultAttenuation,
  ) {
    this.weights = allocateFloats(4 * weightsPerPair * maxHalfWidth);
    this.setHalfWidth(maxHalfWidth);
  }

  /**
   * Sets the number of samples on each side to interpolate from. More extend the range towards half the sample rate.
   */
  setHalfWidth(halfWidth: i32): void {
    if (halfWidth == this.halfWidth) return;
    this.halfWidth = halfWidth;
    const filter = interpolationLowpass(halfWidth, this.attenuation);
    let overshoot: f64 = 1;
    for (let step = 1; step <= oversampling / 2; step++) {
      const time = <f64>step / oversampling;
      let total: f64 = 0;
      let sizes: f64 = 0;
      for (let pair = 0; pair < halfWidth; pair++) {
        const near = filter.at(time + pair);
        const far = filter.at(1 - time + pair);
        total += near + far;
        sizes += Math.abs(near) + Math.abs(far);
      }
      overshoot = Math.max(overshoot, sizes / total);
      for (let pair = 0; pair < halfWidth; pair++) {
        const near = filter.at(time + pair) / total;
        const far = filter.at(1 - time + pair) / total;
        this.setWeight(pair, step - 1, (near + far) / 2);
        if (step < oversampling / 2) this.setWeight(pair, oversampling / 2 + step - 1, (near - far) / 2);
      }
    }
    this.overshoot = <f32>overshoot;
  }

  /**
   * The peaks between each of four successive samples and the next one. Reads `halfWidth` - 1 samples before the first
   * of them, and `halfWidth` after the last.
   */
  peaksAfter(samples: usize): v128 {
    let sum1 = f32x4.splat(0);
    let sum2 = sum1;
    let sum3 = sum1;
    let middle = sum1;
    let difference1 = sum1;
    let difference2 = sum1;
    let difference3 = sum1;
    let before = samples;
    let after = samples + 4;
    const end = this.weights + 16 * weightsPerPair * this.halfWidth;
    for (let weights = this.weights; weights < end; weights += 16 * weightsPerPair, before -= 4, after += 4) {
      const left = v128.load(before);
      const right = v128.load(after);
      const sum = f32x4.add(left, right);
      const difference = f32x4.sub(left, right);
      sum1 = f32x4.add(sum1, f32x4.mul(sum, v128.load(weights)));
      sum2 = f32x4.add(sum2, f32x4.mul(sum, v128.load(weights, 16)));
      sum3 = f32x4.add(sum3, f32x4.mul(sum, v128.load(weights, 32)));
      middle = f32x4.add(middle, f32x4.mul(sum, v128.load(weights, 48)));
      difference1 = f32x4.add(difference1, f32x4.mul(difference, v128.load(weights, 64)));
      difference2 = f32x4.add(difference2, f32x4.mul(difference, v128.load(weights, 80)));
      difference3 = f32x4.add(difference3, f32x4.mul(difference, v128.load(weights, 96)));
    }
    const ends = f32x4.pmax(f32x4.abs(v128.load(samples)), f32x4.abs(middle));
    const outer = f32x4.add(f32x4.abs(sum1), f32x4.abs(difference1));
    const inner = f32x4.pmax(
      f32x4.add(f32x4.abs(sum2), f32x4.abs(difference2)),
      f32x4.add(f32x4.abs(sum3), f32x4.abs(difference3)),
    );
    return f32x4.pmax(ends, f32x4.pmax(outer, inner));
  }

  private setWeight(pair: i32, index: i32, weight: f64): void {
    v128.store(pointerTo(this.weights, 4 * (pair * weightsPerPair + index)), f32x4.splat(<f32>weight));
  }
}
