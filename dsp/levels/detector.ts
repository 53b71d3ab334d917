import { clamp } from '../kit/clamp';
import { powersToDecibels } from '../kit/decibels';
import { copyFloats, floatAt, pointerTo } from '../kit/floats';
import { MovingAverage } from '../kit/moving-average';
import { SlidingMinimum } from '../kit/sliding-minimum';
import { PeakHold } from './peak-hold';

/** The largest block that is measured at a time. */
export const maxLevelFrames: i32 = 256;

/**
 * The hold times of peaks: a short one that keeps clicks short, and one with which tones from 50 Hz on have a steady
 * level.
 */
const peakSeconds: f32 = 0.001;
const holdSeconds: f32 = 0.01;
/** The window for mean powers: one period of 50 Hz, and so whole periods of its harmonics. */
const meanSeconds: f32 = 0.02;

/** Powers are limited to 60 dB over full scale. */
const maxPower = f32x4.splat(1e6);

/** The mean powers of the current block. */
const means: usize = memory.data(4 * maxLevelFrames, 16);
/** The levels of two channels, shared by all detectors: they are used before the next detector writes its own. */
const levelRows: usize = memory.data(4 * 4 * maxLevelFrames, 16);

/**
 * The envelope follower of dynamics effects: measures the level of a channel at each sample, in dB, from its peak, its
 * mean power or a mix of both. Attack and release times belong to the gain smoother.
 */
export class Detector {
  /** The levels of the last block, with the short hold time. */
  readonly levels: usize;
  /** The levels of the last block, with the long hold time. They are steady for steady tones. */
  readonly heldLevels: usize;
  private peak: SlidingMinimum;
  private hold: SlidingMinimum;
  private mean: MovingAverage;
  private peakFrames: i32;
  private holdFrames: i32;
  private meanFrames: i32;
  private meanShare: f32 = 0;
  private lastPower: f32 = 0;

  /** For channel 0 or 1. `maxHold` is the most that `restart` can add to the hold time, in frames. */
  constructor(channel: i32, rate: f32, maxHold: i32) {
    const levels = pointerTo(levelRows, 2 * channel * maxLevelFrames);
    this.levels = levels;
    this.heldLevels = pointerTo(levels, maxLevelFrames);
    const peakFrames = framesFor(peakSeconds, rate);
    const holdFrames = framesFor(holdSeconds - peakSeconds, rate);
    const meanFrames = framesFor(meanSeconds, rate);
    this.peak = new SlidingMinimum(peakFrames);
    this.hold = new SlidingMinimum(holdFrames + maxHold);
    this.mean = new MovingAverage(meanFrames);
    this.peakFrames = peakFrames;
    this.holdFrames = holdFrames;
    this.meanFrames = meanFrames;
    this.restart();
  }

  /** Restarts from silence, and holds peaks for `hold` more frames from here on. */
  restart(hold: i32 = 0): void {
    this.peak.restart(this.peakFrames, 0);
    this.hold.restart(this.holdFrames + hold, 0);
    this.mean.restart(this.meanFrames, 0);
    this.lastPower = 0;
  }

  /** Copies the state of another one that measures only peaks. */
  copyState(other: Detector): void {
    this.peak.copyState(other.peak);
    this.hold.copyState(other.hold);
    this.lastPower = other.lastPower;
  }

  /** Sets the share of the mean power, from 0 to 1. The rest is the peak. */
  setMeanShare(share: f32): void {
    // The average is paused while it isn't needed. It resumes with the power of a tone.
    if (this.meanShare == 0 && share > 0) this.mean.restart(this.meanFrames, this.lastPower / 2);
    this.meanShare = clamp(share, 0, 1);
  }

  /** Measures up to 256 samples of one channel, or of the louder one of two. */
  measure(samples: usize, others: usize, frames: i32): void {
    for (let at: usize = 0, end = pointerTo(0, frames); at < end; at += 16) {
      const four = v128.load(samples + at);
      const other = v128.load(others + at);
      const powers = f32x4.pmin(maxPower, f32x4.pmax(f32x4.mul(four, four), f32x4.mul(other, other)));
      v128.store(means + at, powers);
      // The highest power is the smallest of the negatives.
      v128.store(this.levels + at, f32x4.neg(powers));
    }
    this.peak.apply(this.levels, frames);
    copyFloats(this.heldLevels, this.levels, frames);
    this.hold.apply(this.heldLevels, frames);
    this.lastPower = -floatAt(this.heldLevels, frames - 1);
    if (this.meanShare > 0) this.mean.apply(means, frames);
    this.convertToDecibels(this.levels, frames);
    this.convertToDecibels(this.heldLevels, frames);
  }

  private convertToDecibels(peaks: usize, frames: i32): void {
    const meanShare = f32x4.splat(this.meanShare);
    const peakShare = f32x4.splat(this.meanShare - 1);
    // Logarithms are slow, and held peaks mostly stay the same.
    let lastPowers = f32x4.splat(0);
    let levels = powersToDecibels(lastPowers);
    for (let at: usize = 0, end = pointerTo(0, frames); at < end; at += 16) {
      const peak = f32x4.mul(peakShare, v128.load(peaks + at));
      const mean = f32x4.mul(meanShare, v128.load(means + at));
      const powers = f32x4.add(peak, mean);
      if (!i32x4.all_true(f32x4.eq(powers, lastPowers))) levels = powersToDecibels((lastPowers = powers));
      v128.store(peaks + at, levels);
    }
  }
}

function framesFor(seconds: f32, rate: f32): i32 {
  return <i32>max<f32>(1, rate * seconds);
}

/** Measures two channels separately, or linked: then the louder one counts for both. */
export class StereoDetector {
  /** The louder channel, in dB. */
  readonly input: PeakHold = new PeakHold(-200);
  leftIsLouder: bool = true;
  private first: Detector;
  private second: Detector;
  private link: f32 = 1;
  /** Whether the first detector measures both channels, which is equivalent for linked peaks. */
  private isShared: bool = true;

  constructor(rate: f32, maxHold: i32 = 0) {
    this.first = new Detector(0, rate, maxHold);
    this.second = new Detector(1, rate, maxHold);
  }

  restart(hold: i32 = 0): void {
    this.first.restart(hold);
    this.second.restart(hold);
    this.input.restart();
  }

  /**
   * Sets the share of the mean power in a level, of which the rest is the peak, and how far the channels are linked,
   * both from 0 to 1.
   */
  set(mean: f32, link: f32): void {
    this.link = clamp(link, 0, 1);
    const isShared = this.link == 1 && mean <= 0;
    if (this.isShared && !isShared) this.second.copyState(this.first);
    this.isShared = isShared;
    this.first.setMeanShare(mean);
    this.second.setMeanShare(mean);
  }

  get left(): Detector {
    return this.first;
  }

  get right(): Detector {
    return this.isShared ? this.first : this.second;
  }

  /** Whether both channels have the same levels. */
  get isLinked(): bool {
    return this.link == 1;
  }

  /** Measures up to 256 frames. */
  measure(left: usize, right: usize, frames: i32): void {
    if (this.isShared) {
      this.first.measure(left, right, frames);
      this.input.add(floatAt(this.first.heldLevels, frames - 1));
      return;
    }
    this.first.measure(left, left, frames);
    this.second.measure(right, right, frames);
    const leftLevel = floatAt(this.first.heldLevels, frames - 1);
    const rightLevel = floatAt(this.second.heldLevels, frames - 1);
    this.leftIsLouder = leftLevel >= rightLevel;
    this.input.add(max(leftLevel, rightLevel));
    if (this.link == 0) return;
    this.linkLevels(this.first.levels, this.second.levels, frames);
    this.linkLevels(this.first.heldLevels, this.second.heldLevels, frames);
  }

  private linkLevels(lefts: usize, rights: usize, frames: i32): void {
    const link = f32x4.splat(this.link);
    for (let at: usize = 0, end = pointerTo(0, frames); at < end; at += 16) {
      const left = v128.load(lefts + at);
      const right = v128.load(rights + at);
      const loudest = f32x4.pmax(left, right);
      v128.store(lefts + at, f32x4.add(left, f32x4.mul(link, f32x4.sub(loudest, left))));
      v128.store(rights + at, f32x4.add(right, f32x4.mul(link, f32x4.sub(loudest, right))));
    }
  }
}
