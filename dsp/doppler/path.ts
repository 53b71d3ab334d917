import { floatAt } from '../kit/floats';

/** In metres a second. */
export const speedOfSound: f64 = 343;

/** Speeds are averaged over this time before and after a position, in seconds. */
const speedSpan: f64 = 0.01;

/**
 * The path of a moving source, in metres to the right and to the front of the listener. Reads the parameters of the
 * Doppler Shifter in their order.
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

  /** The distance of the source from the listener. */
  get listenerDistance(): f64 {
    return Math.hypot(this.right, this.front);
  }

  /** Returns the Doppler factor for sound that arrives at a time. Moves the source to its position at that time. */
  pitchAt(time: f64): f64 {
    this.moveTo(time + speedSpan);
    const later = this.listenerDistance;
    this.moveTo(time - speedSpan);
    const speed = (later - this.listenerDistance) / (2 * speedSpan);
    this.moveTo(time);
    return speedOfSound / (speedOfSound + speed);
  }

  /** The smallest distance of the path from the listener. */
  get minListenerDistance(): f64 {
    const center = Math.hypot(this.centerRight, this.centerFront);
    if (this.circular) return Math.abs(center - this.radius);
    return Math.abs(this.centerRight * Math.cos(this.angle) - this.centerFront * Math.sin(this.angle));
  }
}
