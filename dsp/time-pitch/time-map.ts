import { AttackFinder, noAttack } from './attack-finder';
import { Course } from './course';

/** Around an attack, at most this part of the way to the next one passes at the original speed. */
const mostOfGap: f64 = 0.4;

const longBefore: f64 = -1e9;

/**
 * Tells which moment of the input is heard at each moment of the stretched sound. Attacks come exactly in time, and
 * what is around them passes at its original speed, so that they sound as they were; the time that this takes or
 * leaves is made up for in between.
 */
export class TimeMap {
  /** The way that is followed now: at stretched time `fromOut` input time `from` is heard. */
  private from: f64 = longBefore;
  private to: f64 = longBefore;
  private fromOut: f64 = longBefore;
  private toOut: f64 = longBefore;
  /** The attack before the way's end, and the one whose surroundings begin there, if any. The start counts as one. */
  private last: f64 = 0;
  private coming: f64 = 0;
  /** The attacks before and after the last one. */
  private earlier: f64 = longBefore;
  private following: f64 = noAttack;

  constructor(
    /** The stretched time at each input time, as it was asked for. */
    private course: Course,
    private finder: AttackFinder,
    /** Frames before and after an attack that pass as they were. */
    private before: f64,
    readonly after: f64,
    /** Twice as far ahead as attacks are known at least. */
    private horizon: f64,
  ) {}

  /** The input must be known up to here before a question about `time`. */
  neededFor(time: f64): f64 {
    if (this.isPlain) return time;
    return Math.max(0, Math.max(this.to, this.course.timeAt(time))) + 2 * this.horizon;
  }

  /** Whether all is heard when it was. */
  get isPlain(): bool {
    return this.course.isConstant && this.course.factorAt(0) == 1;
  }

  /** The moment of the input at a stretched time. Times asked for never go back. */
  placeAt(time: f64): f64 {
    if (this.isPlain) return time;
    while (time >= this.toOut) this.lead();
    return this.from + ((time - this.fromOut) * (this.to - this.from)) / (this.toOut - this.fromOut);
  }

  /** The attacks around a place in the input near that of the latest question; the start counts as one. */
  attackBefore(place: f64): f64 {
    return place < this.last ? this.earlier : this.last;
  }

  attackAfter(place: f64): f64 {
    return place < this.last ? this.last : this.following;
  }

  /** When an attack is heard. */
  heardAt(attack: f64): f64 {
    return this.course.clockAt(attack);
  }

  private lead(): void {
    this.from = this.to;
    this.fromOut = this.toOut;
    if (this.coming != noAttack) {
      this.earlier = this.last;
      this.last = this.coming;
      this.coming = noAttack;
      this.following = this.nextAttack();
      const after = this.reachBetween(this.after, this.last, this.following);
      this.to = this.last + after;
      this.toOut = this.course.clockAt(this.last) + after;
    } else {
      const attack = this.nextAttack();
      this.following = attack;
      // Without an attack in sight, the way leads on as asked.
      const step = this.horizon / 2;
      this.to = this.from + step;
      if (attack - this.before < this.from + 2 * step) {
        const before = this.reachBetween(this.before, this.last, attack);
        this.to = attack - before;
        this.toOut = this.course.clockAt(attack) - before;
        this.coming = attack;
      } else {
        this.toOut = this.course.clockAt(this.to);
      }
    }
    this.toOut = Math.max(this.toOut, this.fromOut + 1);
    this.to = Math.max(this.to, this.from);
  }

  private nextAttack(): f64 {
    return this.finder.next(this.last, Math.max(this.last, this.to) + this.horizon + this.before);
  }

  private reachBetween(most: f64, attack: f64, next: f64): f64 {
    // Where time is pressed together, less of it can pass as it was.
    const reach = most * Math.min(1, 2 * this.course.factorAt(attack));
    if (next == noAttack) return reach;
    const gap = Math.min(next - attack, this.course.clockAt(next) - this.course.clockAt(attack));
    return Math.min(reach, mostOfGap * gap);
  }
}
