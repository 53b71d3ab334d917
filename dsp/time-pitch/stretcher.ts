import { Tape } from './tape';

/** Makes stretched sound, a hop at a time, on a tape of its own. */
export abstract class Stretcher {
  readonly line: Tape;

  constructor(
    protected input: Tape,
    /** The channels of the input that it stretches, alike. */
    protected firstChannel: i32,
    protected channels: i32,
  ) {
    this.line = new Tape(channels);
  }

  /** The input must be known up to here for the next hop. */
  abstract get needed(): f64;

  /** The earliest frame of the input that later hops may ask for. */
  abstract get kept(): f64;

  /** Stretches what it can of an input that is known up to `known`, until the line reaches `end`. */
  run(known: f64, end: f64): void {
    while (this.needed <= known && <f64>this.line.end < end) this.advance();
  }

  /** Adds a hop to the line. */
  abstract advance(): void;
}
