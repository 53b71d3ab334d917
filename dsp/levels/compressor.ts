import { clearFloats, floatAt } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { levelPiece, StereoDetector } from './detector';
import { Follower } from './follower';
import { applyFactors, scaleDecibels, toFactors } from './gain-row';
import { Highest } from './highest';
import { addCompression } from './level-curve';
import { Ramp } from './ramp';

/** How far a limiter stays under its threshold, for what rounding adds. */
const rounding: f32 = 0.0001;

/** Turns two channels down where they are louder than a threshold. */
export class Compressor {
  /** How far it turns down, in dB. */
  readonly reduction: Highest = new Highest(0);
  /** How much of its work it does, from 0 to 1. */
  readonly share: Ramp = new Ramp(1);
  /** What it adds to the level, in dB. */
  readonly makeup: Ramp = new Ramp(0);
  private left: Follower;
  private right: Follower;
  private gains: usize = allocateFloats(levelPiece);
  private threshold: f32 = 0;
  private ratio: f32 = 1;
  private knee: f32 = 0;

  constructor(rate: f32) {
    this.left = new Follower(rate);
    this.right = new Follower(rate);
  }

  restart(): void {
    this.left.restart(0);
    this.right.restart(0);
    this.reduction.restart();
  }

  /** Above `threshold`, the level rises by one dB where it would by `ratio`. Over `knee` dB that sets in gradually. */
  setCurve(threshold: f32, ratio: f32, knee: f32): void {
    this.threshold = threshold;
    this.ratio = ratio;
    this.knee = knee;
  }

  /** Makes it a limiter: with an attack of 0, no sample is louder than `threshold`. */
  setLimit(threshold: f32): void {
    this.setCurve(threshold - rounding, Infinity, 0);
  }

  /** In ms. */
  setTimes(attack: f32, release: f32): void {
    this.left.set(release, attack);
    this.right.set(release, attack);
  }

  /** Works in place on up to 256 frames that the detector has measured. */
  process(left: usize, right: usize, detector: StereoDetector, frames: i32): void {
    const leftGain = this.turnDown(left, detector.left, this.left, frames);
    const rightGain = this.turnDown(right, detector.right, this.right, frames);
    this.reduction.note(-min(leftGain, rightGain));
    this.share.advance(frames);
    this.makeup.advance(frames);
  }

  /** Answers how far it has come, in dB. */
  private turnDown(samples: usize, levels: usize, follower: Follower, frames: i32): f32 {
    const gains = this.gains;
    clearFloats(gains, levelPiece);
    addCompression(gains, levels, frames, this.threshold, this.ratio, this.knee);
    follower.apply(gains, frames);
    const gain = floatAt(gains, frames - 1);
    scaleDecibels(gains, frames, this.share, this.makeup);
    toFactors(gains, frames);
    applyFactors(samples, gains, frames);
    return gain;
  }
}
