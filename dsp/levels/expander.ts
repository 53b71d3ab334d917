import { clearFloats, floatAt } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { levelPiece, StereoDetector } from './detector';
import { Follower } from './follower';
import { applyFactors, easeFactors, toFactors } from './gain-row';
import { Highest } from './highest';
import { addExpansion } from './level-curve';
import { Ramp } from './ramp';

/** Turns two channels further down where they are softer than a threshold. */
export class Expander {
  /** How far the channel that is louder is turned down, in dB. */
  readonly reduction: Highest = new Highest(0);
  /** How much of its work it does, from 0 to 1. */
  readonly share: Ramp = new Ramp(1);
  /** They follow factors: dB from near silence would open too late. */
  private left: Follower;
  private right: Follower;
  private factors: usize = allocateFloats(levelPiece);
  private threshold: f32 = 0;
  private ratio: f32 = 1;
  private knee: f32 = 0;

  constructor(rate: f32) {
    this.left = new Follower(rate);
    this.right = new Follower(rate);
  }

  restart(): void {
    this.left.restart(1);
    this.right.restart(1);
    this.reduction.restart();
  }

  /** Below `threshold`, the level falls by `ratio` dB where it would by one. Over `knee` dB that sets in gradually. */
  setCurve(threshold: f32, ratio: f32, knee: f32): void {
    this.threshold = threshold;
    this.ratio = ratio;
    this.knee = knee;
  }

  /** In ms: how fast it lets a sound through, and how fast it turns down after it. */
  setTimes(attack: f32, release: f32): void {
    this.left.set(attack, release);
    this.right.set(attack, release);
  }

  /** Works in place on up to 256 frames that the detector has measured. */
  process(left: usize, right: usize, detector: StereoDetector, frames: i32): void {
    const leftFactor = this.turnDown(left, detector.left, this.left, frames);
    const rightFactor = this.turnDown(right, detector.right, this.right, frames);
    this.reduction.note(-20 * Mathf.log10(max<f32>(1e-6, max(leftFactor, rightFactor))));
    this.share.advance(frames);
  }

  /** Answers the factor that it has come to. */
  private turnDown(samples: usize, levels: usize, follower: Follower, frames: i32): f32 {
    const factors = this.factors;
    clearFloats(factors, levelPiece);
    addExpansion(factors, levels, frames, this.threshold, this.ratio, this.knee);
    toFactors(factors, frames);
    follower.apply(factors, frames);
    const factor = floatAt(factors, frames - 1);
    easeFactors(factors, frames, this.share);
    applyFactors(samples, factors, frames);
    return factor;
  }
}
