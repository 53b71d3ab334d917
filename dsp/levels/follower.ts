import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { Detector, levelPiece } from './detector';
import { LevelCurve } from './level-curve';

/** Levels below this are silence. */
const silence: f32 = -100;
/** The gains of two channels. Like levels, they are used before another follower writes to them. */
const gainRows: usize = memory.data(2 * 4 * levelPiece, 16);
/** The gains for the held levels of the piece at hand. */
const heldGains: usize = memory.data(4 * levelPiece, 16);
/** Less than this is nothing: the smallest numbers are slow to compute with. */
const nothing: f64 = 1e-12;

/**
 * Brings the gain of a channel to where a curve wants it: in the attack time as the sound gets louder, and in the
 * release time as it gets softer. In these times all but a third of the way is done.
 */
export class Follower {
  /** The gains of the last piece, as the curve has them: in dB or as factors. */
  readonly gains: usize;
  private gain: f64 = 0;
  /** The level that the gain is for, which comes along on the same way. */
  private level: f64 = silence;
  /** What the curve wanted for this level. */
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

  /** Goes on from where another one is. */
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

  /** Writes the gains for what a detector has measured last, up to 256 frames. */
  follow(levels: Detector, curve: LevelCurve, count: i32): void {
    const gains = this.gains;
    const slope = this.wayOf(curve) / count;
    curve.write(levels.now, gains, count);
    curve.write(levels.held, heldGains, count);
    const attack = this.attack;
    const release = this.release;
    // Written so that each frame waits for no more than a product and a sum of the one before it.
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

  /** How far a curve that has moved since takes the gain along: as far as it went, but not past where it is now. */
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

/** The part of a way that is done in each frame when all but a third takes so many ms. */
export function shareIn(milliseconds: f32, rate: f32): f64 {
  return milliseconds > 0 ? 1 - Math.exp(-1000 / (<f64>milliseconds * rate)) : 1;
}
