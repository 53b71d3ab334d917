import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { Detector, maxLevelFrames } from './detector';
import { LevelCurve } from './level-curve';

/** Lower levels count as silence, in dB. */
const silence: f32 = -100;
/** The gains of two channels, shared by all smoothers like the levels of the detectors. */
const gainRows: usize = memory.data(2 * 4 * maxLevelFrames, 16);
/** The gains for the held levels of the current block. */
const heldGains: usize = memory.data(4 * maxLevelFrames, 16);
/** Smaller gains become 0, or they would decay to denormals, which are slow to compute with. */
const minGain: f64 = 1e-12;

/**
 * Smooths the gain that a curve gives for the level of a channel. Attack, for rising levels, and release, for falling
 * ones, are time constants.
 */
export class GainSmoother {
  /** The gains of the last block, in dB or as factors, like those of the curve. */
  readonly gains: usize;
  private gain: f64 = 0;
  /** The level, smoothed in the same way. */
  private level: f64 = silence;
  private lastTarget: f64 = NaN;
  private attack: f64 = 1;
  private release: f64 = 1;

  constructor(
    private rate: f32,
    channel: i32 = 0,
  ) {
    this.gains = pointerTo(gainRows, channel * maxLevelFrames);
  }

  restart(gain: f64): void {
    this.gain = gain;
    this.level = silence;
    this.lastTarget = NaN;
  }

  /** Copies the state of another one. */
  copyState(other: GainSmoother): void {
    this.gain = other.gain;
    this.level = other.level;
    this.lastTarget = other.lastTarget;
  }

  /** In ms. */
  set(attack: f32, release: f32): void {
    this.attack = smoothingCoefficient(attack, this.rate);
    this.release = smoothingCoefficient(release, this.rate);
  }

  /** Writes the gains for the latest levels of a detector, up to 256 frames. */
  process(levels: Detector, curve: LevelCurve, count: i32): void {
    const gains = this.gains;
    const slope = this.curveChange(curve) / count;
    curve.write(levels.levels, gains, count);
    curve.write(levels.heldLevels, heldGains, count);
    const attack = this.attack;
    const release = this.release;
    // Arranged for a short dependency chain: one product and one sum from frame to frame.
    const attackFeedback = 1 - attack;
    const releaseFeedback = 1 - release;
    const attackSlope = slope * attackFeedback;
    const releaseSlope = slope * releaseFeedback;
    const peakLevels = levels.levels;
    const heldLevels = levels.heldLevels;
    let gain = this.gain;
    let level = this.level;
    for (let i = 0; i < count; i++) {
      const louder: f64 = floatAt(peakLevels, i);
      if (louder > level) {
        level = level * attackFeedback + louder * attack;
        gain = gain * attackFeedback + (floatAt(gains, i) * attack + attackSlope);
      } else {
        const heldLevel = floatAt(heldLevels, i);
        const softer: f64 = heldLevel > silence ? heldLevel : silence;
        if (softer <= level) {
          level = level * releaseFeedback + softer * release;
          gain = gain * releaseFeedback + (floatAt(heldGains, i) * release + releaseSlope);
        } else gain += slope;
      }
      setFloat(gains, i, <f32>gain);
    }
    this.gain = Math.abs(gain) < minGain ? 0 : gain;
    this.level = level;
    this.lastTarget = this.targetGain(curve);
  }

  /** The change of the gain when the curve itself has changed: by as much, but not beyond its new gain. */
  private curveChange(curve: LevelCurve): f64 {
    const target = this.targetGain(curve);
    const targetChange = target - this.lastTarget;
    const distance = target - this.gain;
    if (targetChange * distance > 0)
      return Math.abs(targetChange) < Math.abs(distance) ? targetChange : distance;
    return 0;
  }

  private targetGain(curve: LevelCurve): f64 {
    setFloat(heldGains, 0, <f32>this.level);
    curve.write(heldGains, heldGains, 1);
    return floatAt(heldGains, 0);
  }
}

/** The coefficient of exponential smoothing with this time constant. */
export function smoothingCoefficient(milliseconds: f32, rate: f32): f64 {
  return milliseconds > 0 ? 1 - Math.exp(-1000 / (<f64>milliseconds * rate)) : 1;
}
