import { clearFloats, floatAt } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { levelPiece, StereoDetector } from './detector';
import { Follower } from './follower';
import { applyDecibels } from './gain-row';
import { Highest } from './highest';
import { addCompression } from './level-curve';

/** Turns two channels down where they are louder than a threshold. */
export class Compressor {
  /** What it hears and how far it turns down, in dB. */
  readonly input: Highest = new Highest(-200);
  readonly reduction: Highest = new Highest(0);
  readonly detector: StereoDetector;
  /** How much of its work it does, from 0 to 1. */
  share: f32 = 1;
  /** What it adds to the level, in dB. */
  gain: f32 = 0;
  private left: Follower;
  private right: Follower;
  private gains: usize = allocateFloats(levelPiece);
  private threshold: f32 = 0;
  private ratio: f32 = 1;
  private knee: f32 = 0;

  constructor(rate: f32) {
    this.detector = new StereoDetector(rate);
    this.left = new Follower(rate);
    this.right = new Follower(rate);
  }

  restart(): void {
    this.detector.restart();
    this.left.restart();
    this.right.restart();
    this.input.restart();
    this.reduction.restart();
  }

  /** Above `threshold` a level rises by one dB where it would by `ratio`; over `knee` dB that sets in gradually. */
  setCurve(threshold: f32, ratio: f32, knee: f32): void {
    this.threshold = threshold;
    this.ratio = ratio;
    this.knee = knee;
  }

  /** In ms. */
  setTimes(attack: f32, release: f32): void {
    this.left.set(release, attack);
    this.right.set(release, attack);
  }

  /** Works on up to 256 frames in place. */
  process(left: usize, right: usize, frames: i32): void {
    const detector = this.detector;
    detector.measure(left, right, frames);
    this.input.note(max(floatAt(detector.left, frames - 1), floatAt(detector.right, frames - 1)));
    const leftGain = this.turnDown(left, detector.left, this.left, frames);
    const rightGain = this.turnDown(right, detector.right, this.right, frames);
    this.reduction.note(-min(leftGain, rightGain));
  }

  /** Answers how far it has come, in dB. */
  private turnDown(samples: usize, levels: usize, follower: Follower, frames: i32): f32 {
    const gains = this.gains;
    clearFloats(gains, levelPiece);
    addCompression(gains, levels, frames, this.threshold, this.ratio, this.knee);
    follower.apply(gains, frames);
    applyDecibels(samples, gains, frames, this.share, this.gain);
    return floatAt(gains, frames - 1) * this.share;
  }
}
