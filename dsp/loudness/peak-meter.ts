import { clearFloats, copyFloats, maxLane, peakOf, pointerTo, sanitizeSamples } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { fullHalfWidth, TruePeak } from '../kit/true-peak';

/** Samples before and after a sample that the points behind it are interpolated from. */
const before = fullHalfWidth - 1;
const after = fullHalfWidth;

/** Blocks of this many samples are skipped if they are too soft for a new true peak. */
const skippedBlock = 64;

/** Measures the sample peak and the true peak of one channel. */
export class PeakMeter {
  samplePeak: f32 = 0;
  /** The true peak so far, without the last few samples: their interpolation needs those that follow. */
  truePeak: f32 = 0;
  /** The latest samples, and the previous ones that are still needed. */
  private samples: usize;
  private length: i32 = before + after;
  /** The number of them that have been measured, a multiple of 4. */
  private done: i32 = 0;

  constructor(
    private finder: TruePeak,
    longest: i32,
  ) {
    this.samples = allocateFloats(longest + 3 * (before + after));
  }

  /** Clears the peaks. Points before the next sample no longer count. */
  forgetPeaks(): void {
    this.samplePeak = 0;
    this.truePeak = 0;
    this.done = this.length - before;
  }

  restart(): void {
    this.forgetPeaks();
    this.length = before + after;
    this.done = 0;
    clearFloats(this.samples, this.length);
  }

  /** Measures at most `longest` samples. Returns the address of a copy without invalid samples, until the next call. */
  take(samples: usize, count: i32): usize {
    const kept = this.length - this.done;
    copyFloats(this.samples, pointerTo(this.samples, this.done), kept);
    const copy = pointerTo(this.samples, kept);
    copyFloats(copy, samples, count);
    sanitizeSamples(copy, count);
    this.length = kept + count;
    this.done = max(0, this.length - before - after) & ~3;
    this.samplePeak = max(this.samplePeak, peakOf(copy, count));
    this.truePeak = this.highest(0, this.done);
    return copy;
  }

  /** The true peak up to the last sample. `next` contains the `count` samples after it. Behind them is silence. */
  finalTruePeak(next: usize, count: i32): f32 {
    const following = pointerTo(this.samples, this.length);
    const known = min(count, after);
    clearFloats(following, before + after);
    copyFloats(following, next, known);
    sanitizeSamples(following, known);
    return max(this.samplePeak, this.highest(this.done, this.length - before));
  }

  /** The highest interpolated point behind the samples from `from` to `to`, or the true peak so far. */
  private highest(from: i32, to: i32): f32 {
    let highest = this.truePeak;
    for (; from < to; from += skippedBlock) {
      const count = min(skippedBlock, to - from);
      const first = pointerTo(this.samples, from);
      if (peakOf(first, before + count + after) * this.finder.overshoot <= highest) continue;
      let peaks = f32x4.splat(0);
      for (let i = 0; i < count; i += 4) {
        const isWanted = i32x4.lt_s(i32x4(0, 1, 2, 3), i32x4.splat(count - i));
        peaks = f32x4.pmax(peaks, v128.and(this.finder.peaksAfter(pointerTo(first, before + i)), isWanted));
      }
      highest = max(highest, maxLane(peaks));
    }
    return highest;
  }
}
