import { FilterDesign } from '../kit/filter-design';
import { copyFloats, floatAt, pointerTo } from '../kit/floats';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { MovingAverage } from '../kit/moving-average';
import { Sections } from '../kit/sections';
import { Detector, levelPiece, StereoDetector } from './detector';
import { Follower } from './follower';
import { applyFactors, toFactors } from './gain-row';
import { LevelCurve } from './level-curve';

/** The Q of the filters that limit the detector's band, with 12 dB per octave. */
const q = Math.SQRT1_2;

/**
 * Dynamics processing of two channels by a transfer curve. With a lookahead, the sound is delayed against its gain,
 * which is averaged over that time: it reaches its target together with the peak.
 */
export class DrawnDynamics {
  readonly detector: StereoDetector;
  /** The lookahead in frames. -1: not started yet. */
  lookahead: i32 = -1;
  private ear: Sections = new Sections(2);
  private left: Side;
  private right: Side;

  constructor(rate: f32, longestLookahead: i32) {
    this.detector = new StereoDetector(rate, longestLookahead);
    this.left = new Side(rate, longestLookahead);
    this.right = new Side(rate, longestLookahead);
  }

  /** Restarts from silence. */
  restart(lookahead: i32): void {
    this.lookahead = lookahead;
    // Peaks are held until the delayed sound reaches them.
    this.detector.restart(lookahead);
    this.ear.clear();
    this.left.restart(lookahead);
    this.right.restart(lookahead);
  }

  /** In ms. */
  setTimes(attack: f32, release: f32): void {
    this.left.follower.set(attack, release);
    this.right.follower.set(attack, release);
  }

  /** Limits the detector to a band of frequencies, or removes the limits. Glides within `frames` frames. */
  limitEar(design: FilterDesign, isLimited: bool, low: f32, high: f32, frames: i32): void {
    const lowCut = this.ear.at(0);
    const highCut = this.ear.at(1);
    if (isLimited) {
      design.highpass(lowCut, low, q, frames);
      design.lowpass(highCut, high, q, frames);
    } else {
      lowCut.rampToBypass(frames);
      highCut.rampToBypass(frames);
    }
  }

  /** Works in place on up to 256 frames. */
  process(left: usize, right: usize, curve: LevelCurve, frames: i32): void {
    this.left.listen(left, frames);
    this.right.listen(right, frames);
    this.ear.process(this.left.heard, this.right.heard, frames);
    this.detector.measure(this.left.heard, this.right.heard, frames);
    this.left.shape(left, this.detector.left, curve, frames);
    this.right.shape(right, this.detector.right, curve, frames);
  }

  /** The current gain of the louder channel, in dB. */
  get gain(): f32 {
    return this.detector.leftIsLouder ? this.left.gain : this.right.gain;
  }
}

class Side {
  readonly follower: Follower;
  readonly heard: usize = allocateFloats(levelPiece);
  gain: f32 = 0;
  private approach: MovingAverage;
  private delay: History;
  private lookahead: i32 = 0;

  constructor(rate: f32, longestLookahead: i32) {
    this.follower = new Follower(rate);
    this.approach = new MovingAverage(longestLookahead + 1);
    this.delay = new History(longestLookahead, levelPiece);
  }

  restart(lookahead: i32): void {
    this.lookahead = lookahead;
    this.follower.restart(0);
    this.approach.restart(lookahead + 1, 0);
    this.delay.clear();
    this.gain = 0;
  }

  listen(samples: usize, frames: i32): void {
    copyFloats(this.heard, samples, frames);
  }

  shape(samples: usize, levels: Detector, curve: LevelCurve, frames: i32): void {
    this.follower.follow(levels, curve, frames);
    const gains = this.follower.gains;
    this.approach.apply(gains, frames);
    this.gain = floatAt(gains, frames - 1);
    const latest = this.delay.advance(frames);
    copyFloats(latest, samples, frames);
    copyFloats(samples, latest - pointerTo(0, this.lookahead), frames);
    toFactors(gains, frames);
    applyFactors(samples, gains, frames);
  }
}
