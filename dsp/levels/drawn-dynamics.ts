import { FilterDesign } from '../kit/filter-design';
import { copyFloats, floatAt, pointerTo } from '../kit/floats';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { MovingAverage } from '../kit/moving-average';
import { Sections } from '../kit/sections';
import { Detector, maxLevelFrames, StereoDetector } from './detector';
import { applyFactors, toFactors } from './gain-row';
import { GainSmoother } from './gain-smoother';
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
  private sidechainFilter: Sections = new Sections(2);
  private left: ChannelDynamics;
  private right: ChannelDynamics;

  constructor(rate: f32, maxLookahead: i32) {
    this.detector = new StereoDetector(rate, maxLookahead);
    this.left = new ChannelDynamics(rate, maxLookahead);
    this.right = new ChannelDynamics(rate, maxLookahead);
  }

  /** Restarts from silence. */
  restart(lookahead: i32): void {
    this.lookahead = lookahead;
    // Peaks are held until the delayed sound reaches them.
    this.detector.restart(lookahead);
    this.sidechainFilter.clear();
    this.left.restart(lookahead);
    this.right.restart(lookahead);
  }

  /** In ms. */
  setTimes(attack: f32, release: f32): void {
    this.left.smoother.set(attack, release);
    this.right.smoother.set(attack, release);
  }

  /** Limits the detector to a band of frequencies, or removes the limits. Ramps to them in `frames` frames. */
  setSidechainBand(design: FilterDesign, isLimited: bool, low: f32, high: f32, frames: i32): void {
    const lowCut = this.sidechainFilter.at(0);
    const highCut = this.sidechainFilter.at(1);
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
    this.left.loadSidechain(left, frames);
    this.right.loadSidechain(right, frames);
    this.sidechainFilter.process(this.left.sidechain, this.right.sidechain, frames);
    this.detector.measure(this.left.sidechain, this.right.sidechain, frames);
    this.left.process(left, this.detector.left, curve, frames);
    this.right.process(right, this.detector.right, curve, frames);
  }

  /** The current gain of the louder channel, in dB. */
  get gain(): f32 {
    return this.detector.leftIsLouder ? this.left.gain : this.right.gain;
  }
}

class ChannelDynamics {
  readonly smoother: GainSmoother;
  readonly sidechain: usize = allocateFloats(maxLevelFrames);
  gain: f32 = 0;
  private gainAverage: MovingAverage;
  private delay: History;
  private lookahead: i32 = 0;

  constructor(rate: f32, maxLookahead: i32) {
    this.smoother = new GainSmoother(rate);
    this.gainAverage = new MovingAverage(maxLookahead + 1);
    this.delay = new History(maxLookahead, maxLevelFrames);
  }

  restart(lookahead: i32): void {
    this.lookahead = lookahead;
    this.smoother.restart(0);
    this.gainAverage.restart(lookahead + 1, 0);
    this.delay.clear();
    this.gain = 0;
  }

  loadSidechain(samples: usize, frames: i32): void {
    copyFloats(this.sidechain, samples, frames);
  }

  process(samples: usize, levels: Detector, curve: LevelCurve, frames: i32): void {
    this.smoother.process(levels, curve, frames);
    const gains = this.smoother.gains;
    this.gainAverage.apply(gains, frames);
    this.gain = floatAt(gains, frames - 1);
    const latest = this.delay.advance(frames);
    copyFloats(latest, samples, frames);
    copyFloats(samples, latest - pointerTo(0, this.lookahead), frames);
    toFactors(gains, frames);
    applyFactors(samples, gains, frames);
  }
}
