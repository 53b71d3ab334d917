import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { Detector, levelPiece } from './detector';
import { LevelCurve } from './level-curve';

/** Lower levels count as silence, in dB. */
const silence: f32 = -100;
/** The gains of two channels, shared by all followers like the levels. */
const gainRows: usize = memory.data(2 * 4 * levelPiece, 16);
/** The gains for the held levels of the current block. */
const heldGains: usize = memory.data(4 * levelPiece, 16);
/** Smaller gains become 0, or they would decay to denormals, which are slow to compute with. */
const nothing: f64 = 1e-12;

/**
 * Smooths the gain that a curve gives for the level of a channel. Attack, for rising levels, and release, for falling
 * ones, are time constants.
 */
export class Follower {
  /** The gains of the last block, in dB or as factors, like those of the curve. */
  readonly gains: usize;
  private gain: f64 = 0;
  /** The level, smoothed in the same way. */
  private level: f64 = silence;
  /** The curve's gain for this level. */
  private lastWanted: f64 = NaN;
  private attack: f64 = 1;
  private release: f64 = 1;

  constructor(
    private rate: f32,
    channel: i32 = 0,
  ) {
    this.gains = pointerTo(gainRows, channel * levelPiece);
  }

  restart(gain: f64): void {
    this.gain = gain;
    this.level = silence;
    this.lastWanted = NaN;
  }

  /** Copies the state of another one. */
  continueFrom(other: Follower): void {
    this.gain = other.gain;
    this.level = other.level;
    this.lastWanted = other.lastWanted;
  }

  /** In ms. */
  set(attack: f32, release: f32): void {
    this.attack = shareIn(attack, this.rate);
    this.release = shareIn(release, this.rate);
  }

  /** Writes the gains for the latest levels of a detector, up to 256 frames. */
  follow(levels: Detector, curve: LevelCurve, count: i32): void {
    const gains = this.gains;
    const slope = this.wayOf(curve) / count;
    curve.write(levels.now, gains, count);
    curve.write(levels.held, heldGains, count);
    const attack = this.attack;
    const release = this.release;
    // Arranged for a short dependency chain: one product and one sum from frame to frame.
    const attackRest = 1 - attack;
    const releaseRest = 1 - release;
    const attackSlope = slope * attackRest;
    const releaseSlope = slope * releaseRest;
    const now = levels.now;
    const held = levels.held;
    let gain = this.gain;
    let level = this.level;
    for (let i = 0; i < count; i++) {
      const louder: f64 = floatAt(now, i);
      if (louder > level) {
        level = level * attackRest + louder * attack;
        gain = gain * attackRest + (floatAt(gains, i) * attack + attackSlope);
      } else {
        const heldLevel = floatAt(held, i);
        const softer: f64 = heldLevel > silence ? heldLevel : silence;
        if (softer <= level) {
          level = level * releaseRest + softer * release;
          gain = gain * releaseRest + (floatAt(heldGains, i) * release + releaseSlope);
        } else gain += slope;
      }
      setFloat(gains, i, <f32>gain);
    }
    this.gain = Math.abs(gain) < nothing ? 0 : gain;
    this.level = level;
    this.lastWanted = this.wantedBy(curve);
  }

  /** The change of the gain when the curve itself has changed: by as much, but not beyond its new gain. */
  private wayOf(curve: LevelCurve): f64 {
    const wanted = this.wantedBy(curve);
    const moved = wanted - this.lastWanted;
    const missing = wanted - this.gain;
    if (moved * missing > 0) return Math.abs(moved) < Math.abs(missing) ? moved : missing;
    return 0;
  }

  private wantedBy(curve: LevelCurve): f64 {
    setFloat(heldGains, 0, <f32>this.level);
    curve.write(heldGains, heldGains, 1);
    return floatAt(heldGains, 0);
  }
}

/** The coefficient of exponential smoothing with this time constant. */
export function shareIn(milliseconds: f32, rate: f32): f64 {
  return milliseconds > 0 ? 1 - Math.exp(-1000 / (<f64>milliseconds * rate)) : 1;
}
