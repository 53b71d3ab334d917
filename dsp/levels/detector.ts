import { powersToDecibels } from '../kit/decibels';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { MovingAverage } from '../kit/moving-average';
import { within } from '../kit/range';
import { SlidingMinimum } from '../kit/sliding-minimum';
import { Highest } from './highest';

/** The longest piece that is measured at a time. */
export const levelPiece: i32 = 256;

/** A peak counts for so long, which holds the level of tones from 50 Hz on still. */
const peakSeconds: f32 = 0.01;
/** Powers are averaged over a whole round of 50 Hz, and with it over whole rounds of its overtones. */
const meanSeconds: f32 = 0.02;

/** What is more than 60 dB over full scale counts as no louder. */
const mostPower: f32 = 1e6;

/**
 * Tells how loud a channel is at each sample, in dB: by its highest sample in the last moments, or by their mean
 * power. Both hold still for a steady tone, so that a gain that follows them distorts nothing.
 */
export class Detector {
  /** The levels of the last piece. */
  readonly levels: usize = allocateFloats(levelPiece);
  private means: usize = allocateFloats(levelPiece);
  private peak: SlidingMinimum;
  private mean: MovingAverage;
  private peakFrames: i32;
  private meanFrames: i32;
  private meanShare: f32 = 0;
  private lastPower: f32 = 0;

  /** With a `longestHold`, peaks can be made to count for so many frames more. */
  constructor(rate: f32, longestHold: i32 = 0) {
    const peakFrames = <i32>max<f32>(1, rate * peakSeconds);
    const meanFrames = <i32>max<f32>(1, rate * meanSeconds);
    this.peak = new SlidingMinimum(peakFrames + longestHold);
    this.mean = new MovingAverage(meanFrames);
    this.peakFrames = peakFrames;
    this.meanFrames = meanFrames;
    this.restart();
  }

  /** Starts over from silence. Peaks count for `hold` frames more from here on. */
  restart(hold: i32 = 0): void {
    this.peak.restart(this.peakFrames + hold, 0);
    this.mean.restart(this.meanFrames, 0);
    this.lastPower = 0;
  }

  /** How much the mean power counts, from 0 to 1; the rest is the peak. */
  countMean(share: f32): void {
    // The average stands still while it isn't needed. It begins as if a tone had been there.
    if (this.meanShare == 0 && share > 0) this.mean.restart(this.meanFrames, this.lastPower / 2);
    this.meanShare = within(share, 0, 1);
  }

  /** Measures up to 256 samples. */
  measure(samples: usize, frames: i32): void {
    for (let i = 0; i < frames; i++) {
      const sample = floatAt(samples, i);
      const power = min(mostPower, sample * sample);
      setFloat(this.means, i, power);
      // The highest power is the smallest of the negatives.
      setFloat(this.levels, i, -power);
    }
    this.peak.apply(this.levels, frames);
    this.lastPower = -floatAt(this.levels, frames - 1);
    if (this.meanShare > 0) this.mean.apply(this.means, frames);
    const meanShare = f32x4.splat(this.meanShare);
    const peakShare = f32x4.splat(this.meanShare - 1);
    for (let at: usize = 0, end = pointerTo(0, frames); at < end; at += 16) {
      const peak = f32x4.mul(peakShare, v128.load(this.levels + at));
      const mean = f32x4.mul(meanShare, v128.load(this.means + at));
      v128.store(this.levels + at, powersToDecibels(f32x4.add(peak, mean)));
    }
  }
}

/** Two detectors, each for a channel of its own or both for the louder one. */
export class StereoDetector {
  /** The louder channel, in dB. */
  readonly input: Highest = new Highest(-200);
  leftIsLouder: bool = true;
  private first: Detector;
  private second: Detector;
  private link: f32 = 1;

  constructor(rate: f32, longestHold: i32 = 0) {
    this.first = new Detector(rate, longestHold);
    this.second = new Detector(rate, longestHold);
  }

  restart(hold: i32 = 0): void {
    this.first.restart(hold);
    this.second.restart(hold);
    this.input.restart();
  }

  /** How much the mean power counts against the peak, and the louder channel against the own, from 0 to 1. */
  set(mean: f32, link: f32): void {
    this.first.countMean(mean);
    this.second.countMean(mean);
    this.link = within(link, 0, 1);
  }

  /** The levels of the left channel in the last piece. */
  get left(): usize {
    return this.first.levels;
  }

  get right(): usize {
    return this.second.levels;
  }

  /** Measures up to 256 frames. */
  measure(left: usize, right: usize, frames: i32): void {
    this.first.measure(left, frames);
    this.second.measure(right, frames);
    const leftLevel = floatAt(this.left, frames - 1);
    const rightLevel = floatAt(this.right, frames - 1);
    this.leftIsLouder = leftLevel >= rightLevel;
    this.input.note(max(leftLevel, rightLevel));
    if (this.link == 0) return;
    const link = f32x4.splat(this.link);
    for (let at: usize = 0, end = pointerTo(0, frames); at < end; at += 16) {
      const lefts = v128.load(this.left + at);
      const rights = v128.load(this.right + at);
      const loudest = f32x4.pmax(lefts, rights);
      v128.store(this.left + at, f32x4.add(lefts, f32x4.mul(link, f32x4.sub(loudest, lefts))));
      v128.store(this.right + at, f32x4.add(rights, f32x4.mul(link, f32x4.sub(loudest, rights))));
    }
  }
}
