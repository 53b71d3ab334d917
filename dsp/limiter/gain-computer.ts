import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { MovingAverage } from '../kit/moving-average';
import { SlidingMinimum } from '../kit/sliding-minimum';

const none = f32x4.splat(0);
const one = f32x4.splat(1);

/** The highest ratio of the gains for two peaks of the same tone. */
const similarPeakRatio: f64 = 1.05;
/** The tolerance within which a gain still belongs to a peak. */
const peakTolerance: f64 = 1.001;

/**
 * The gain of a lookahead limiter. It falls over the whole lookahead before a peak, holds until the peak has passed,
 * and recovers.
 */
export class GainComputer {
  private minimum: SlidingMinimum;
  private first: MovingAverage;
  private second: MovingAverage;
  private gain: f64 = 1;
  private isPeak: bool = false;
  /** The gain at the end of the last peak. */
  private lastPeak: f64 = 1;
  /** Frames until the gain recovers. */
  private waitFrames: i32 = 0;
  /**
   * The number of frames for which a peak affects the gain, and how many of them are left for the last peak. After
   * these, all gains are 1.
   */
  private peakInfluence: i32 = 0;
  private activeFrames: i32 = 0;

  /** `peakWait` is the time to wait for the next peak of a low tone. Both are in frames. */
  constructor(
    maxLookahead: i32,
    private peakWait: i32,
  ) {
    this.minimum = new SlidingMinimum(maxLookahead + 2);
    this.first = new MovingAverage(maxLookahead / 2 + 2);
    this.second = new MovingAverage(maxLookahead / 2 + 2);
  }

  restart(lookahead: i32, hold: i32): void {
    // The two averages in series are as long as the lookahead.
    const half = lookahead / 2 + 1;
    this.minimum.restart(hold, 1);
    this.first.restart(half, 1);
    this.second.restart(lookahead + 2 - half, 1);
    this.gain = 1;
    this.isPeak = false;
    this.lastPeak = 1;
    this.waitFrames = 0;
    this.peakInfluence = hold + lookahead + 2;
    this.activeFrames = 0;
  }

  /**
   * Replaces the absolute values of samples by the gains for the delayed samples. `releaseCoefficient` is the release
   * per frame, as a share of the reduction. After two equal peaks, the gain waits for a third one: it is constant
   * during a low tone, which it would distort otherwise. Returns false if all gains are 1.
   */
  apply(row: usize, ceilings: usize, count: i32, releaseCoefficient: f64): bool {
    const end = pointerTo(0, count);
    let peaks = none;
    for (let at: usize = 0; at < end; at += 16) {
      peaks = v128.or(peaks, f32x4.gt(v128.load(row + at), v128.load(ceilings + at)));
    }
    if (v128.any_true(peaks) || <f32>this.gain < 1) this.activeFrames = this.peakInfluence;
    else if (this.activeFrames > 0) this.activeFrames -= count;
    else return false;
    for (let at: usize = 0; at < end; at += 16) {
      const sizes = v128.load(row + at);
      const ceiling = v128.load(ceilings + at);
      v128.store(row + at, v128.bitselect(f32x4.div(ceiling, sizes), one, f32x4.gt(sizes, ceiling)));
    }
    this.minimum.apply(row, count);
    let gain = this.gain;
    let waitFrames = this.waitFrames;
    let isPeak = this.isPeak;
    let lastPeak = this.lastPeak;
    for (let i = 0; i < count; i++) {
      const target: f64 = floatAt(row, i);
      if (target < 1 && target <= gain * peakTolerance) {
        isPeak = true;
        gain += (target - gain) * releaseCoefficient;
      } else if (isPeak) {
        isPeak = false;
        waitFrames = isSimilar(gain, lastPeak) ? this.peakWait : 0;
        lastPeak = gain;
      } else if (waitFrames > 0) waitFrames--;
      else gain += (1 - gain) * releaseCoefficient;
      if (target < gain) gain = target;
      setFloat(row, i, <f32>gain);
    }
    this.gain = gain;
    this.waitFrames = waitFrames;
    this.isPeak = isPeak;
    this.lastPeak = lastPeak;
    this.first.apply(row, count);
    this.second.apply(row, count);
    return true;
  }
}

function isSimilar(gain: f64, other: f64): bool {
  return gain < other * similarPeakRatio && other < gain * similarPeakRatio;
}
