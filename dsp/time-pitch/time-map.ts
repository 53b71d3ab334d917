import { StretchCurve } from './stretch-curve';
import { noTransient, TransientDetector } from './transient-detector';

/** The maximum share of the distance between two transients that keeps its original speed on one side. */
const maxGapShare: f64 = 0.4;

const distantPast: f64 = -1e9;

/**
 * Maps stretched time to input time with transient preservation: transients are exactly in time, and the signal around
 * them keeps its original speed. The parts between them compensate for that.
 */
export class TimeMap {
  /** The current segment of the piecewise linear map. */
  private fromInput: f64 = distantPast;
  private toInput: f64 = distantPast;
  private fromOutput: f64 = distantPast;
  private toOutput: f64 = distantPast;
  /**
   * The last transient before the end of the segment, and the one whose preserved part begins there, if any. The start
   * of the signal counts as a transient.
   */
  private lastTransient: f64 = 0;
  private pendingTransient: f64 = 0;
  /** The transients before and after `lastTransient`. */
  private earlierTransient: f64 = distantPast;
  private followingTransient: f64 = noTransient;

  constructor(
    /** The requested stretch. */
    private curve: StretchCurve,
    private detector: TransientDetector,
    /** The lengths that keep their speed before and after a transient, in frames. */
    private framesBefore: f64,
    readonly framesAfter: f64,
    /** The distance up to which the next transient is searched, in frames. */
    private horizon: f64,
  ) {}

  /** The input length that `inputTimeAt` requires for a stretched time. */
  inputNeededFor(time: f64): f64 {
    if (this.isIdentity) return time;
    return Math.max(0, Math.max(this.toInput, this.curve.inputTimeAt(time))) + 2 * this.horizon;
  }

  /** Whether nothing is stretched. */
  get isIdentity(): bool {
    return this.curve.isConstant && this.curve.ratioAt(0) == 1;
  }

  /** The input time at a stretched time. Successive calls must not go back in time. */
  inputTimeAt(time: f64): f64 {
    if (this.isIdentity) return time;
    while (time >= this.toOutput) this.nextSegment();
    return (
      this.fromInput +
      ((time - this.fromOutput) * (this.toInput - this.fromInput)) / (this.toOutput - this.fromOutput)
    );
  }

  /**
   * The transient before an input time close to the last result of `inputTimeAt`. The start of the signal counts as
   * one.
   */
  transientBefore(inputTime: f64): f64 {
    return inputTime < this.lastTransient ? this.earlierTransient : this.lastTransient;
  }

  transientAfter(inputTime: f64): f64 {
    return inputTime < this.lastTransient ? this.lastTransient : this.followingTransient;
  }

  /** The stretched time of a transient. */
  outputTimeOf(transient: f64): f64 {
    return this.curve.outputTimeAt(transient);
  }

  private nextSegment(): void {
    this.fromInput = this.toInput;
    this.fromOutput = this.toOutput;
    if (this.pendingTransient != noTransient) {
      this.earlierTransient = this.lastTransient;
      this.lastTransient = this.pendingTransient;
      this.pendingTransient = noTransient;
      this.followingTransient = this.findTransient();
      const after = this.preservedFrames(this.framesAfter, this.lastTransient, this.followingTransient);
      this.toInput = this.lastTransient + after;
      this.toOutput = this.curve.outputTimeAt(this.lastTransient) + after;
    } else {
      const transient = this.findTransient();
      this.followingTransient = transient;
      // Without a transient ahead, the segment follows the requested stretch.
      const step = this.horizon / 2;
      this.toInput = this.fromInput + step;
      if (transient - this.framesBefore < this.fromInput + 2 * step) {
        const before = this.preservedFrames(this.framesBefore, this.lastTransient, transient);
        this.toInput = transient - before;
        this.toOutput = this.curve.outputTimeAt(transient) - before;
        this.pendingTransient = transient;
      } else {
        this.toOutput = this.curve.outputTimeAt(this.toInput);
      }
    }
    this.toOutput = Math.max(this.toOutput, this.fromOutput + 1);
    this.toInput = Math.max(this.toInput, this.fromInput);
  }

  private findTransient(): f64 {
    return this.detector.next(
      this.lastTransient,
      Math.max(this.lastTransient, this.toInput) + this.horizon + this.framesBefore,
    );
  }

  private preservedFrames(limit: f64, transient: f64, next: f64): f64 {
    // When time is compressed, less of it can keep its speed.
    const length = limit * Math.min(1, 2 * this.curve.ratioAt(transient));
    if (next == noTransient) return length;
    const gap = Math.min(
      next - transient,
      this.curve.outputTimeAt(next) - this.curve.outputTimeAt(transient),
    );
    return Math.min(length, maxGapShare * gap);
  }
}
