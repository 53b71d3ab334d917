import { floatAt } from '../kit/floats';
import { Course } from './course';
import { ratioFrom, TimePitchEngine } from './engine';
import { SpeedReader } from './speed-reader';
import { Tape } from './tape';

/** Plays at another speed, as a tape does: pitch and duration change together. */
export class SpeedEngine extends TimePitchEngine {
  /** How long a frame lasts; its clock shows when it is heard. */
  private course: Course;
  private highest: f64;

  constructor(channels: i32, precision: f64, speed: f64) {
    super(channels, new SpeedReader(reachFor(precision)));
    this.course = new Course(1 / speed);
    this.highest = speed;
  }

  follow(points: usize, count: i32): void {
    this.highest = ratioFrom(floatAt(points, 1));
    this.course = new Course(1 / this.highest, count);
    for (let point = 0; point < count; point++) {
      const speed = ratioFrom(floatAt(points, 2 * point + 1));
      this.course.add(floatAt(points, 2 * point), 1 / speed);
      this.highest = Math.max(this.highest, speed);
    }
  }

  protected prepare(): void {}

  protected get total(): i64 {
    return <i64>Math.round(this.course.clockAt(<f64>this.input.end));
  }

  protected framesWithin(reach: f64): f64 {
    return this.course.clockAt(<f64>this.input.end - reach);
  }

  protected placeAt(frame: i64): f64 {
    return this.course.timeAt(<f64>frame);
  }

  protected get fastest(): f64 {
    return this.highest;
  }

  protected get lines(): i32 {
    return 1;
  }

  protected line(_index: i32): Tape {
    return this.input;
  }

  protected forget(place: f64): void {
    this.input.forget(<i64>place);
  }
}

/** Callers ask for 2 to 32, or for nothing special. */
function reachFor(precision: f64): i32 {
  if (!(precision >= 2)) return 24;
  return 2 * <i32>Math.min(32, precision);
}
