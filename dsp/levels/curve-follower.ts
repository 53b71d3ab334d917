import { floatAt, setFloat } from '../kit/floats';
import { shareIn } from './follower';

/** Levels below this are silence. */
const silence: f32 = -100;
const nothing: f64 = 1e-12;

/**
 * A gain in dB that follows another one, which may rise or fall with the level: as fast as the attack time says while
 * the sound gets louder, and as the release time says while it gets softer.
 */
export class CurveFollower {
  private gain: f64 = 0;
  private level: f64 = silence;
  private attack: f64 = 1;
  private release: f64 = 1;

  constructor(private rate: f32) {}

  restart(): void {
    this.gain = 0;
    this.level = silence;
  }

  /** In these times, in ms, all but a third of the way is done. */
  set(attack: f32, release: f32): void {
    this.attack = shareIn(attack, this.rate);
    this.release = shareIn(release, this.rate);
  }

  /** Follows the gains of a row in place, given the levels that they were made for. */
  apply(gains: usize, levels: usize, count: i32): void {
    let gain = this.gain;
    let level = this.level;
    for (let i = 0; i < count; i++) {
      const change = max(silence, floatAt(levels, i)) - level;
      const share = change >= 0 ? this.attack : this.release;
      level += change * share;
      gain += (floatAt(gains, i) - gain) * share;
      setFloat(gains, i, <f32>gain);
    }
    this.gain = Math.abs(gain) < nothing ? 0 : gain;
    this.level = level;
  }
}
