import { StreamBuffer } from './stream-buffer';

/** A time-stretching algorithm, which writes its output hop by hop. */
export abstract class Stretcher {
  readonly output: StreamBuffer;

  constructor(
    protected input: StreamBuffer,
    /** The input channels that are stretched together: the first one and their number. */
    protected firstChannel: i32,
    protected channels: i32,
  ) {
    this.output = new StreamBuffer(channels);
  }

  /** The input length that the next hop requires. */
  abstract get inputNeeded(): f64;

  /** The earliest input frame that later hops may read. */
  abstract get earliestNeeded(): f64;

  /** Advances as far as an input of `inputEnd` frames allows, until the output has `outputEnd` frames. */
  run(inputEnd: f64, outputEnd: f64): void {
    while (this.inputNeeded <= inputEnd && <f64>this.output.end < outputEnd) this.advance();
  }

  /** Appends a hop to the output. */
  abstract advance(): void;
}
