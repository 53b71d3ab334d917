import { clearFloats, copyFloats, maxLane, peakOf, pointerTo, sanitizeSamples } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { fullHalfWidth, TruePeak } from '../kit/true-peak';

/** Samples before and after a sample that the points behind it are interpolated from. */
const samplesBefore = fullHalfWidth - 1;
const samplesAfter = fullHalfWidth;

/** Blocks of this many samples are skipped if they are too soft for a new true peak. */
const skippedBlock = 64;

/** Measures the sample peak and the true peak of one channel. */
export class PeakMeter {
  samplePeak: f32 = 0;
  /** The true peak so far, without the last few samples: their interpolation needs those that follow. */
  truePeak: f32 = 0;
  /** The latest samples, and the previous ones that are still needed. */
  private samples: usize;
  private length: i32 = samplesBefore + samplesAfter;
  /** The number of them that have been measured, a multiple of 4. */
  private measured: i32 = 0;

  constructor(
    private interpolator: TruePeak,
    maxCount: i32,
  ) {
    this.samples = allocateFloats(maxCount + 3 * (samplesBefore + samplesAfter));
  }

  /** Clears the peaks. Points before the next sample no longer count. */
  clearPeaks(): void {
    this.samplePeak = 0;
    this.truePeak = 0;
    this.measured = this.length - samplesBefore;
  }

  restart(): void {
    this.clearPeaks();
    this.length = samplesBefore + samplesAfter;
    this.measured = 0;
    clearFloats(this.samples, this.length);
  }

  /**
   * Measures at most `maxCount` samples. Returns the address of a copy without invalid samples, until the next call.
   */
  measure(samples: usize, count: i32): usize {
    const kept = this.length - this.measured;
    copyFloats(this.samples, pointerTo(this.samples, this.measured), kept);
    const copy = pointerTo(this.samples, kept);
    copyFloats(copy, samples, count);
    sanitizeSamples(copy, count);
    this.length = kept + count;
    this.measured = max(0, this.length - samplesBefore - samplesAfter) & ~3;
    this.samplePeak = max(this.samplePeak, peakOf(copy, count));
    this.truePeak = this.findTruePeak(0, this.measured);
    return copy;
  }

  /** The true peak up to the last sample. `next` contains the `count` samples after it. Behind them is silence. */
  finalTruePeak(next: usize, count: i32): f32 {
    const following = pointerTo(this.samples, this.length);
    const known = min(count, samplesAfter);
    clearFloats(following, samplesBefore + samplesAfter);
    copyFloats(following, next, known);
    sanitizeSamples(following, known);
    return max(this.samplePeak, this.findTruePeak(this.measured, this.length - samplesBefore));
  }

  /** The highest interpolated point behind the samples from `from` to `to`, or the true peak so far. */
  private findTruePeak(from: i32, to: i32): f32 {
    let highest = this.truePeak;
    for (; from < to; from += skippedBlock) {
      const count = min(skippedBlock, to - from);
      const first = pointerTo(this.samples, from);
      if (peakOf(first, samplesBefore + count + samplesAfter) * this.interpolator.overshoot <= highest)
        continue;
      let peaks = f32x4.splat(0);
      for (let i = 0; i < count; i += 4) {
        const isInRange = i32x4.lt_s(i32x4(0, 1, 2, 3), i32x4.splat(count - i));
        peaks = f32x4.pmax(
          peaks,
          v128.and(this.interpolator.peaksAfter(pointerTo(first, samplesBefore + i)), isInRange),
        );
      }
      highest = max(highest, maxLane(peaks));
    }
    return highest;
  }
}
