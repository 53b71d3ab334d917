import { powersToDecibels } from '../kit/decibels';
import { copyFloats, floatAt, pointerTo } from '../kit/floats';
import { MovingAverage } from '../kit/moving-average';
import { within } from '../kit/range';
import { SlidingMinimum } from '../kit/sliding-minimum';
import { Highest } from './highest';

/** The longest piece that is measured at a time. */
export const levelPiece: i32 = 256;

/** How long a peak counts: at least, so that a click stays short, and to hold the level of tones from 50 Hz on still. */
const peakSeconds: f32 = 0.001;
const holdSeconds: f32 = 0.01;
/** Powers are averaged over a whole round of 50 Hz, and with it over whole rounds of its overtones. */
const meanSeconds: f32 = 0.02;

/** What is more than 60 dB over full scale counts as no louder. */
const mostPower = f32x4.splat(1e6);

/** The mean powers of the piece at hand. */
const means: usize = memory.data(4 * levelPiece, 16);
/** The levels of two channels. All detectors write to them: what one has measured is used before the next one measures. */
const levelRows: usize = memory.data(4 * 4 * levelPiece, 16);

/** Tells how loud a channel is at each sample, in dB: by its highest samples, or by their mean power. */
export class Detector {
  /** The levels of the last piece, which rise and fall with the sound. */
  readonly now: usize;
  /** The same, held for a moment, so that they stand still for a steady tone. */
  readonly held: usize;
  private peak: SlidingMinimum;
  private hold: SlidingMinimum;
  private mean: MovingAverage;
  private peakFrames: i32;
  private holdFrames: i32;
  private meanFrames: i32;
  private meanShare: f32 = 0;
  private lastPower: f32 = 0;

  /** For channel 0 or 1. With a `longestHold`, peaks can be held for so many frames more. */
  constructor(channel: i32, rate: f32, longestHold: i32) {
    const now = pointerTo(levelRows, 2 * channel * levelPiece);
    this.now = now;
    this.held = pointerTo(now, levelPiece);
    const peakFrames = framesFor(peakSeconds, rate);
    const holdFrames = framesFor(holdSeconds - peakSeconds, rate);
    const meanFrames = framesFor(meanSeconds, rate);
    this.peak = new SlidingMinimum(peakFrames);
    this.hold = new SlidingMinimum(holdFrames + longestHold);
    this.mean = new MovingAverage(meanFrames);
    this.peakFrames = peakFrames;
    this.holdFrames = holdFrames;
    this.meanFrames = meanFrames;
    this.restart();
  }

  /** Starts over from silence. Peaks are held for `hold` frames more from here on. */
  restart(hold: i32 = 0): void {
    this.peak.restart(this.peakFrames, 0);
    this.hold.restart(this.holdFrames + hold, 0);
    this.mean.restart(this.meanFrames, 0);
    this.lastPower = 0;
  }

  /** Goes on from where another one is that hears peaks alone. */
  continueFrom(other: Detector): void {
    this.peak.continueFrom(other.peak);
    this.hold.continueFrom(other.hold);
    this.lastPower = other.lastPower;
  }

  /** How much the mean power counts, from 0 to 1; the rest is the peak. */
  countMean(share: f32): void {
    // The average stands still while it isn't needed. It begins as if a tone had been there.
    if (this.meanShare == 0 && share > 0) this.mean.restart(this.meanFrames, this.lastPower / 2);
    this.meanShare = within(share, 0, 1);
  }

  /** Measures up to 256 samples of one channel, or of whichever of two is louder. */
  measure(samples: usize, others: usize, frames: i32): void {
    for (let at: usize = 0, end = pointerTo(0, frames); at < end; at += 16) {
      const four = v128.load(samples + at);
      const other = v128.load(others + at);
      const powers = f32x4.pmin(mostPower, f32x4.pmax(f32x4.mul(four, four), f32x4.mul(other, other)));
      v128.store(means + at, powers);
      // The highest power is the smallest of the negatives.
      v128.store(this.now + at, f32x4.neg(powers));
    }
    this.peak.apply(this.now, frames);
    copyFloats(this.held, this.now, frames);
    this.hold.apply(this.held, frames);
    this.lastPower = -floatAt(this.held, frames - 1);
    if (this.meanShare > 0) this.mean.apply(means, frames);
    this.toLevels(this.now, frames);
    this.toLevels(this.held, frames);
  }

  private toLevels(peaks: usize, frames: i32): void {
    const meanShare = f32x4.splat(this.meanShare);
    const peakShare = f32x4.splat(this.meanShare - 1);
    // Peaks hold still most of the time, and logarithms take long.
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

/** Measures two channels, each on its own or both as the louder one. */
export class StereoDetector {
  /** The louder channel, in dB. */
  readonly input: Highest = new Highest(-200);
  leftIsLouder: bool = true;
  private first: Detector;
  private second: Detector;
  private link: f32 = 1;
  /** Whether the first detector hears both channels, which comes to the same for linked peaks. */
  private isShared: bool = true;

  constructor(rate: f32, longestHold: i32 = 0) {
    this.first = new Detector(0, rate, longestHold);
    this.second = new Detector(1, rate, longestHold);
  }

  restart(hold: i32 = 0): void {
    this.first.restart(hold);
    this.second.restart(hold);
    this.input.restart();
  }

  /** How much the mean power counts against the peak, and the louder channel against the own, from 0 to 1. */
  set(mean: f32, link: f32): void {
    this.link = within(link, 0, 1);
    const isShared = this.link == 1 && mean <= 0;
    if (this.isShared && !isShared) this.second.continueFrom(this.first);
    this.isShared = isShared;
    this.first.countMean(mean);
    this.second.countMean(mean);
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
      this.input.note(floatAt(this.first.held, frames - 1));
      return;
    }
    this.first.measure(left, left, frames);
    this.second.measure(right, right, frames);
    const leftLevel = floatAt(this.first.held, frames - 1);
    const rightLevel = floatAt(this.second.held, frames - 1);
    this.leftIsLouder = leftLevel >= rightLevel;
    this.input.note(max(leftLevel, rightLevel));
    if (this.link == 0) return;
    this.join(this.first.now, this.second.now, frames);
    this.join(this.first.held, this.second.held, frames);
  }

  private join(lefts: usize, rights: usize, frames: i32): void {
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
