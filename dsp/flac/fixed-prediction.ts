import { sumLanes } from '../kit/floats';

/**
 * The five fixed predictors, whose coefficients are not stored. The residual of order k is the k-th difference of the
 * samples.
 */
export class FixedPrediction {
  /** The order of the predictor with the smallest residual, and the sum of its magnitudes. */
  taps: i32 = 0;
  sum: f32 = 0;

  /** Compares all five on the frames from the fifth on. */
  choose(samples: usize, frames: i32): void {
    const end = samples + 4 * frames;
    let sums0 = f32x4.splat(0);
    let sums1 = sums0;
    let sums2 = sums0;
    let sums3 = sums0;
    let sums4 = sums0;
    for (let at = samples + 16; at + 16 <= end; at += 16) {
      const now = v128.load(at);
      const back1 = v128.load(at - 4);
      const back2 = v128.load(at - 8);
      const back3 = v128.load(at - 12);
      const first1 = i32x4.sub(now, back1);
      const first2 = i32x4.sub(back1, back2);
      const first3 = i32x4.sub(back2, back3);
      const first4 = i32x4.sub(back3, v128.load(at - 16));
      const second1 = i32x4.sub(first1, first2);
      const second2 = i32x4.sub(first2, first3);
      const second3 = i32x4.sub(first3, first4);
      const third1 = i32x4.sub(second1, second2);
      const third2 = i32x4.sub(second2, second3);
      sums0 = addMagnitudes(sums0, now);
      sums1 = addMagnitudes(sums1, first1);
      sums2 = addMagnitudes(sums2, second1);
      sums3 = addMagnitudes(sums3, third1);
      sums4 = addMagnitudes(sums4, i32x4.sub(third1, third2));
    }
    this.taps = 0;
    this.sum = sumLanes(sums0);
    this.consider(1, sumLanes(sums1));
    this.consider(2, sumLanes(sums2));
    this.consider(3, sumLanes(sums3));
    this.consider(4, sumLanes(sums4));
  }

  /** Computes the residual, one value a frame. The first `taps` values are undefined. */
  writeErrors(samples: usize, frames: i32, errors: usize): void {
    const taps = this.taps;
    const factor1 = i32x4.splat(taps);
    const factor2 = i32x4.splat((taps * (1 - taps)) / 2);
    const factor3 = i32x4.splat((taps * (taps - 1) * (taps - 2)) / 6);
    const factor4 = i32x4.splat(taps == 4 ? -1 : 0);
    const end = samples + 4 * frames;
    // The four samples before the first one are read, too, but only affect undefined values.
    for (; samples < end; samples += 16, errors += 16) {
      const near = i32x4.add(
        i32x4.mul(factor1, v128.load(samples - 4)),
        i32x4.mul(factor2, v128.load(samples - 8)),
      );
      const far = i32x4.add(
        i32x4.mul(factor3, v128.load(samples - 12)),
        i32x4.mul(factor4, v128.load(samples - 16)),
      );
      v128.store(errors, i32x4.sub(v128.load(samples), i32x4.add(near, far)));
    }
  }

  private consider(taps: i32, sum: f32): void {
    if (sum >= this.sum) return;
    this.taps = taps;
    this.sum = sum;
  }
}

function addMagnitudes(sums: v128, numbers: v128): v128 {
  return f32x4.add(sums, f32x4.convert_i32x4_s(i32x4.abs(numbers)));
}
