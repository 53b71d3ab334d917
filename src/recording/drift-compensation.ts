import { clamp } from '../core/numbers';

/** The time over which the jitter of the measured times is filtered, in seconds. */
const windowSeconds = 10;
/** The interval between corrections, in seconds. */
const updateSeconds = 1;
/** The natural frequency of the control loop, in radians a second. Higher: more of the jitter becomes wow. */
const loopFrequency = 0.04;
/** The largest difference of two clocks, as a fraction. Larger ones are errors of the measurement. */
const maxDrift = 0.001;
/** The largest correction beyond the drift, as a fraction: 3 cents. */
const maxCorrection = 0.002;
/** The largest error that is not corrected, in seconds: input on the clock of the output is not resampled. */
const tolerance = 0.003;
/** The largest error that drift causes, in seconds. The rest comes from dropouts of the output or the input. */
const maxDriftError = 0.004;
/** The shortest gap, in seconds: longer than the jitter on a busy machine. Shorter ones are corrected like drift. */
const minGap = 0.2;
/**
 * The time after which a gap is certain, in seconds. If blocks only arrived late, others have followed on time by then.
 */
const gapSeconds = 1;
/** A gap is measured at this number of pending blocks, the latest ones. Earlier ones may have arrived late. */
const steadyBlocks = 10;

/**
 * Keeps a recording in sync with the audio clock, although the input device has a clock of its own. A control loop
 * compares the length of the recording with the times of its blocks, and corrects the rate from which they are
 * resampled.
 */
export class DriftCompensation {
  /** The rate from which to resample the input. Equal to the nominal one until there is an error to correct. */
  rate: number;
  /** The length of the recording, in seconds. */
  length = 0;
  readonly #nominalRate: number;
  /** The estimated drift, as a fraction. */
  #drift = 0;
  /**
   * The delay of the first blocks, and of the latest ones: their time minus the length of the recording, in seconds.
   */
  readonly #firstDelays: number[] = [];
  readonly #latestDelays: number[] = [];
  /** The delays of blocks that may follow a gap, and the time of the first of these blocks. */
  #pendingDelays: number[] = [];
  #pendingSince = 0;
  /** The median of the latest delays. Undefined in the first second. */
  #medianDelay: number | undefined;
  #nextUpdate = updateSeconds;

  constructor(nominalRate: number) {
    this.rate = this.#nominalRate = nominalRate;
  }

  /**
   * Adds a block of input that began at this second of the audio clock. Returns the length of the gap before it and all
   * pending blocks, in seconds. Negative: the audio clock was halted. Null: this block is pending, too, until later
   * ones tell a gap from a delay.
   */
  add(frames: number, time: number): number | null {
    const duration = frames / this.rate;
    const delay = time - this.length;
    this.length += duration;
    const medianDelay = this.#medianDelay ?? delay;
    const isOutlier = Math.abs(delay - medianDelay) > minGap;
    if (this.#pendingDelays.length === 0) this.#pendingSince = time;
    this.#pendingDelays.push(delay);
    if (isOutlier && time - this.#pendingSince < gapSeconds) return null;
    const gap = isOutlier ? median(this.#pendingDelays.slice(-steadyBlocks)) - medianDelay : 0;
    this.length += gap;
    this.#pendingDelays = [];
    this.#latestDelays.push(delay - gap);
    if (this.length < windowSeconds) this.#firstDelays.push(delay - gap);
    if (this.#latestDelays.length * duration > windowSeconds) this.#latestDelays.shift();
    if (this.length >= this.#nextUpdate) this.#update();
    return gap;
  }

  #update(): void {
    this.#nextUpdate = this.length + updateSeconds;
    this.#medianDelay = median(this.#latestDelays);
    const error = this.#medianDelay - median(this.#firstDelays);
    const isSmall = this.rate === this.#nominalRate && Math.abs(error) < tolerance;
    if (isSmall || this.length < windowSeconds) return;
    const integrated = clamp(error, -maxDriftError, maxDriftError) * updateSeconds;
    this.#drift = clamp(this.#drift + loopFrequency ** 2 * integrated, -maxDrift, maxDrift);
    const correction = clamp(2 * loopFrequency * error, -maxCorrection, maxCorrection);
    this.rate = this.#nominalRate / (1 + this.#drift + correction);
  }
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1];
}
