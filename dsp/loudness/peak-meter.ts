import { admitSamples, clearFloats, copyFloats, largestLane, largestSize, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { fullReach, TruePeak } from '../kit/true-peak';

/** What the points after a sample are worked out from: so many samples before it and after it. */
const before = fullReach - 1;
const after = fullReach;

/** True peaks are passed over where this many samples are too soft to reach a new one. */
const stretch = 64;

/** Keeps the highest sample and the highest point between samples of one channel. */
export class PeakMeter {
  samplePeak: f32 = 0;
  /** The highest point between samples whose surroundings have all come. */
  truePeak: f32 = 0;
  /** The samples that came last, with those before them that are still needed. */
  private samples: usize;
  private length: i32 = before + after;
  /** How many of them have been looked at; always a multiple of four. */
  private done: i32 = 0;

  constructor(
    private finder: TruePeak,
    longest: i32,
  ) {
    this.samples = allocateFloats(longest + 3 * (before + after));
  }

  forgetPeaks(): void {
    this.samplePeak = 0;
    this.truePeak = 0;
  }

  restart(): void {
    this.forgetPeaks();
    this.length = before + after;
    this.done = 0;
    clearFloats(this.samples, this.length);
  }

  /** Takes in at most `longest` samples, and answers where a sound copy of them lies until the next call. */
  take(samples: usize, count: i32): usize {
    const kept = this.length - this.done;
    copyFloats(this.samples, pointerTo(this.samples, this.done), kept);
    const copy = pointerTo(this.samples, kept);
    copyFloats(copy, samples, count);
    admitSamples(copy, count);
    this.length = kept + count;
    this.done = (this.length - before - after) & ~3;
    this.samplePeak = max(this.samplePeak, largestSize(copy, count));
    this.truePeak = this.highest(0, this.done);
    return copy;
  }

  /** The highest point so far, as if silence followed. */
  currentTruePeak(): f32 {
    clearFloats(pointerTo(this.samples, this.length), before + after);
    return max(this.samplePeak, this.highest(this.done, this.length - before));
  }

  /** The highest of the points after samples `from` to `to`, or the true peak so far. */
  private highest(from: i32, to: i32): f32 {
    let highest = this.truePeak;
    for (; from < to; from += stretch) {
      const count = min(stretch, to - from);
      const first = pointerTo(this.samples, from);
      if (largestSize(first, before + count + after) * this.finder.overshoot <= highest) continue;
      let peaks = f32x4.splat(0);
      for (let i = 0; i < count; i += 4) {
        peaks = f32x4.pmax(peaks, this.finder.after(pointerTo(first, before + i)));
      }
      highest = max(highest, largestLane(peaks));
    }
    return highest;
  }
}
