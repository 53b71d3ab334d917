import { clearFloats, copyFloats, peakOf, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { ClickDetector } from './click-detector';
import {
  isPlausible,
  isProminent,
  keepsMargins,
  levelSpanBeside,
  maxResidualRatio,
  maxShortClick,
  maxUnmistakableLength,
} from './click-repair';
import { LeastSquaresInterpolator } from './least-squares-interpolator';
import { RobustPredictor } from './robust-predictor';
import { clickTaps, levelCell } from './sample-errors';

/** The latency, in samples. */
export const clickRemoverLatency: i32 = 336;

/** Samples that are searched together. */
const step: i32 = levelCell;
/** The length of the buffer: long enough to contain the previous pulses of low notes. */
const bufferLength: i32 = 1216;
/** The number of its latest samples that the predictor learns from. */
const learnedSamples: i32 = 1024;
/** The lookahead: a sample is examined once this many samples after it are known. */
const lookahead: i32 = 192;
/** The equivalent of `maxResidualRatio` for clicks that are rebuilt with their margins. */
const maxResidualWithMargins: f64 = 8;
/** Steps that share a predictor. */
const stepsPerPredictor: i32 = 8;

/** The order of the predictor for clicks that the usual one can't rebuild. */
const plainTaps: i32 = 8;

/** The longest click that is removed, in samples. */
export const maxLiveClick: i32 = 100;

/** Removes the clicks of one channel in real time. */
export class LiveClickRemover extends ClickDetector {
  private robustPredictor: RobustPredictor = new RobustPredictor(bufferLength, clickTaps);
  private interpolator: LeastSquaresInterpolator = new LeastSquaresInterpolator(
    clickRemoverLatency + 2 * clickTaps,
    2 * maxLiveClick,
    clickTaps,
  );
  private receivedSamples: i32 = 0;
  private stepsDone: i32 = 0;

  constructor() {
    super(bufferLength, bufferLength);
    this.samples = allocateFloats(bufferLength + step);
    // Backward prediction needs the samples that follow.
    this.length = bufferLength - step;
  }

  clear(): void {
    clearFloats(this.samples, bufferLength + step);
    clearFloats(this.errors, bufferLength);
    clearFloats(this.steps, bufferLength);
    clearFloats(this.levels, bufferLength / levelCell);
    this.robustPredictor.predictor.restart();
    this.robustPredictor.predictor.learn(0);
    this.position = this.length - lookahead;
    this.raisedEnd = 0;
    this.start = 0;
    this.count = 0;
    this.receivedSamples = 0;
    this.stepsDone = 0;
  }

  /** Processes samples in place. `threshold` is the lowest strength of a click. */
  process(samples: usize, count: i32, threshold: f32, maxLength: i32): void {
    while (count > 0) {
      const part = min(count, step - this.receivedSamples);
      const pointer = pointerTo(this.samples, bufferLength + this.receivedSamples);
      copyFloats(pointer, samples, part);
      copyFloats(samples, pointer - pointerTo(0, clickRemoverLatency), part);
      this.receivedSamples += part;
      if (this.receivedSamples == step) this.advance(threshold, maxLength);
      samples = pointerTo(samples, part);
      count -= part;
    }
  }

  private advance(threshold: f32, maxLength: i32): void {
    this.receivedSamples = 0;
    copyFloats(this.samples, pointerTo(this.samples, step), bufferLength);
    copyFloats(this.errors, pointerTo(this.errors, step), bufferLength - step);
    copyFloats(this.steps, pointerTo(this.steps, step), bufferLength - step);
    copyFloats(this.levels, pointerTo(this.levels, 1), bufferLength / levelCell - 1);
    this.position -= step;
    this.raisedEnd -= step;
    this.start -= step;

    if (this.stepsDone % stepsPerPredictor == 0) {
      this.robustPredictor.learn(
        pointerTo(this.samples, bufferLength - learnedSamples),
        learnedSamples,
        clickTaps,
        0,
        0,
      );
    }
    this.stepsDone++;
    this.measure(this.robustPredictor.predictor, bufferLength, this.length - step, this.length);
    while (this.next(threshold, threshold, maxLength, this.length - lookahead)) this.repair(threshold);
  }

  private repair(threshold: f32): void {
    const margin = 1 + min(15, this.count / 4);
    const start = this.start - margin;
    const end = this.start + this.count + margin;
    if (this.count <= maxShortClick && this.interpolate(this.start - 1, this.start + this.count + 1, 0))
      return;
    if (this.interpolate(start, end, margin)) return;
    const isUnmistakable = this.count <= maxUnmistakableLength(this.ratio / threshold);
    if (this.robustPredictor.predictor.taps > plainTaps) {
      // A predictor of low order doesn't overshoot. The next step learns a new one.
      this.robustPredictor.learn(this.samples, bufferLength, plainTaps, start, end);
      this.stepsDone = 0;
    } else if (!isUnmistakable) {
      return;
    }
    this.interpolate(start, end, margin, isUnmistakable);
  }

  /** Replaces a gap if the solution is plausible, and leaves hardly any of the click beside it. */
  private interpolate(start: i32, end: i32, margin: i32, isUnmistakable: bool = false): bool {
    const from = start - clickTaps;
    const interpolator = this.interpolator;
    const predictor = this.robustPredictor.predictor;
    interpolator.restart();
    for (let position = start; position < end; position++) interpolator.markLost(position - from);
    const part = pointerTo(this.samples, from);
    const count = end + clickTaps - from;
    if (!interpolator.solve(part, count, predictor)) return false;
    const span = levelSpanBeside(end - start);
    const left = max(0, start - span);
    const peak = max(
      peakOf(pointerTo(this.samples, left), start - left),
      peakOf(pointerTo(this.samples, end), min(bufferLength, end + span) - end),
    );
    const gap = pointerTo(this.samples, start);
    if (!isPlausible(interpolator, 0, gap, end - start, peak)) return false;
    const isAll =
      interpolator.residualRatio(count, predictor) <=
        (margin == 0 ? maxResidualRatio : maxResidualWithMargins) &&
      keepsMargins(interpolator, 0, gap, end - start, margin);
    if (
      !isAll &&
      !(isUnmistakable && isProminent(interpolator, 0, this.samples, bufferLength, start, end - start))
    )
      return false;
    interpolator.write(part);
    return true;
  }
}
