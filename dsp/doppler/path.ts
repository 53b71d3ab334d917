import { floatAt } from '../kit/floats';

/** In metres a second. */
export const speedOfSound: f64 = 343;

/** Speeds are the mean over so many seconds before and after. */
const speedSpan: f64 = 0.01;

/**
 * The way of a moving source: where it is after `time` seconds, in metres to the right and to the front of
 * the listener. It reads the Doppler Shifter's parameters in their order.
 */
export class DopplerPath {
  right: f64 = 0;
  front: f64 = 0;
  private circular: bool;
  private distance: f64;
  private velocity: f64;
  private angle: f64;
  private centerRight: f64;
  private centerFront: f64;
  private radius: f64;

  constructor(parameters: usize) {
    this.circular = floatAt(parameters, 0) >= 0.5;
    const first = this.circular ? 7 : 3;
    this.distance = floatAt(parameters, 1);
    this.velocity = floatAt(parameters, 2);
    this.radius = Math.max(0.1, floatAt(parameters, 6));
    this.angle = (floatAt(parameters, first) * Math.PI) / 180;
    this.centerFront = floatAt(parameters, first + 1);
    this.centerRight = floatAt(parameters, first + 2);
  }

  moveTo(time: f64): void {
    const turn = this.circular ? (this.velocity / this.radius) * time : 0;
    const reach = this.circular ? this.radius : this.distance - this.velocity * time;
    this.right = this.centerRight + reach * Math.sin(this.angle + turn);
    this.front = this.centerFront + reach * Math.cos(this.angle + turn);
  }

  /** How far the source is from the listener now. */
  get far(): f64 {
    return Math.hypot(this.right, this.front);
  }

  /**
   * How much higher than it was made sound is heard that arrives at a time. Leaves the source where it is
   * then.
   */
  pitchAt(time: f64): f64 {
    this.moveTo(time + speedSpan);
    const later = this.far;
    this.moveTo(time - speedSpan);
    const speed = (later - this.far) / (2 * speedSpan);
    this.moveTo(time);
    return speedOfSound / (speedOfSound + speed);
  }

  /** How close the whole path comes to the listener. */
  get closest(): f64 {
    const center = Math.hypot(this.centerRight, this.centerFront);
    if (this.circular) return Math.abs(center - this.radius);
    return Math.abs(this.centerRight * Math.cos(this.angle) - this.centerFront * Math.sin(this.angle));
  }
}
