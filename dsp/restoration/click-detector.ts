import { doubleAt } from '../kit/doubles';
import { floatAt, peakOf, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Extrapolation } from './extrapolation';
import { LeastSquaresInterpolator } from './least-squares-interpolator';
import { Predictor } from './predictor';
import { minClickError } from './robust-predictor';
import { clickTaps, levelCell, SampleErrors } from './sample-errors';

const maxClick = 1024;
/** The longest run of large errors, in samples. A longer one is louder sound, which gets a threshold of its own. */
const maxRun = 4096;
/** Samples within which a click peaks. Higher: drum strokes count as clicks. */
const maxPeakDelay = 8;
/** The weight of the error of a step against that of a sample. Steps are common in voices. */
const stepWeight: f32 = 0.25;
/**
 * An onset, unlike a click, is followed by sound that moves or misses its prediction this many times as much as before.
 * Heuristic. Lower: clicks stay. Higher: onsets count as clicks.
 */
const onsetRatio: f32 = 3;
/** The samples before and after a run that are compared to detect an onset. */
const samplesBefore = 1024;
const samplesAfter = 128;
const minBefore = 16;
/**
 * A long run is an onset if the sound moves `strokeRatio` times as much after it as before, over `strokeSpan` samples
 * on each side. It is also one from `minStrokeRatio` times on, if the sound then differs from its extrapolation by
 * `strokeErrorRatio` times the usual error. Heuristic. Lower: clicks that ring on stay. Higher: drum strokes count as
 * clicks.
 */
const strokeRatio: f32 = 2;
const strokeSpan = 384;
const minStrokeRatio: f32 = 1.4;
const strokeErrorRatio: f64 = 3.5;
/**
 * A click is isolated: at most `maxSimilarErrors` errors within `isolationSpan` samples reach the share `similarShare`
 * of its own. The grains of drums and shakers are not. With a lower share, crackle in loud music stays.
 */
const similarShare: f32 = 1 / 8;
const maxSimilarErrors = 12;
const isolationSpan = 128;
/** Errors that lie closer than this may belong to the click, and don't count. */
const clickMargin = 6;
/**
 * The largest error that may remain once a whole click is interpolated, as a multiple of the usual one. Higher: the
 * ends of pops stay.
 */
const maxResidual: f64 = 2;
/** The range of pitch periods, in samples. */
const minPeriod = 32;
const maxPeriod = 400;

/**
 * Detects clicks: short runs with large errors of both forward and backward linear prediction. The strength of a click
 * is its largest error, as a multiple of the usual one around it.
 */
export class ClickDetector extends SampleErrors {
  private medianErrors: usize = allocateFloats(samplesAfter);
  /** Learns from the sound before a run. */
  private pastPredictor: Predictor = new Predictor(samplesBefore, clickTaps);
  /** Holds the coefficients of the current block. */
  private blockPredictor: Predictor = new Predictor(0, clickTaps);
  private trialInterpolator: LeastSquaresInterpolator = new LeastSquaresInterpolator(
    maxClick + 2 * clickTaps,
    maxClick,
    clickTaps,
  );
  private extrapolation: Extrapolation = new Extrapolation(clickTaps, 2 * maxClick + 16);

  /** The click that `next` has found: its first sample, length and strength. */
  start: i32 = 0;
  count: i32 = 0;
  ratio: f32 = 0;
  /** The next sample to examine. */
  protected position: i32 = 0;
  /** A factor on the threshold, and the end of the samples that it applies to. */
  private thresholdFactor: f32 = 1;
  protected raisedEnd: i32 = 0;

  /**
   * Finds the next click of at most `maxLength` samples. Its strength reaches both `detection` and `discrimination`,
   * and its edges reach half of the first (hysteresis). Returns false if none begins before `last`.
   */
  next(detection: f32, discrimination: f32, maxLength: i32, last: i32 = this.length): bool {
    maxLength = min(maxLength, maxClick);
    const minError = max(detection, discrimination);
    const edgeRatio = max<f32>(2.5, detection / 2);
    while (this.position < last) {
      const start = this.position;
      if (start >= this.raisedEnd) this.thresholdFactor = 1;
      const before = this.levelAround(start, -1);
      const edge = this.thresholdFactor * edgeRatio * before;
      const step = stepWeight * floatAt(this.steps, start);
      let end = start + 1;
      if (floatAt(this.errors, start) >= edge) {
        end = this.runEnd(start, edge);
        if (end - start > maxLength) {
          // Clicks that lie close together may be separated by a higher threshold.
          this.thresholdFactor *= 2;
          this.raisedEnd = max(end, this.raisedEnd);
          continue;
        }
      } else if (step < minError * before) {
        this.position = end;
        continue;
      }
      let largest = this.maxErrorIn(start, end);
      if (max(largest, step) >= minError * before) {
        // The decay of a click is predictable from its first samples, and has small errors.
        const tail = this.clickEnd(start, before, maxLength);
        if (tail > start && !this.isFollowedBySilence(tail)) {
          while (end < tail && !this.containsClick(start, end, before)) end++;
          largest = max(largest, step);
        }
      }
      this.position = end;
      let level = max(before, this.levelAround(end - 1, 1));
      if (this.thresholdFactor > 1) level = max(level, this.levelBeside(start, end) / 3);
      if (largest >= minError * level && this.isClick(start, end, largest, before)) {
        this.start = start;
        this.count = end - start;
        this.ratio = largest / level;
        return true;
      }
    }
    return false;
  }

  /** Whether a run with the largest error `error` is a click and no part of the sound. */
  private isClick(start: i32, end: i32, error: f32, level: f32): bool {
    const peakError = max(this.maxErrorIn(start, end), floatAt(this.steps, start));
    return (
      !this.isPeriodic(start, end, peakError) &&
      this.isIsolated(start, end, error) &&
      !this.isOnset(start, end, level)
    );
  }

  /** The end of a run of errors from `limit` on. Short interruptions belong to it. */
  private runEnd(start: i32, limit: f32): i32 {
    let end = start + 1;
    const last = min(this.length, start + maxRun);
    for (let i = end; i < min(last, end + 4 + (end - start) / 4); i++) {
      if (floatAt(this.errors, i) >= limit) end = i + 1;
    }
    return end;
  }

  /**
   * The end of a click: from there on, the sound agrees with its extrapolation from before `start`, whose uncertainty
   * grows. Returns `start` if that takes more than `maxLength` samples, or if the extrapolation fails.
   */
  private clickEnd(start: i32, level: f32, maxLength: i32): i32 {
    if (start < clickTaps || this.start + this.count > start - clickTaps) return start;
    const extrapolation = this.extrapolation;
    extrapolation.begin(pointerTo(this.samples, start), this.coefficientsAt(start));
    let maxEarlyError: f64 = 0;
    let length = 0;
    // The click is over once the sound has agreed for as long as it lasted, and a little longer.
    for (let i = 0; i <= 2 * length + 8 && start + i < this.length; i++) {
      const error = extrapolation.errorOf(floatAt(this.samples, start + i));
      if (i < maxPeakDelay) maxEarlyError = Math.max(maxEarlyError, error);
      // Clicks decay. If the error grows, the extrapolation has failed.
      else if (error > 1.5 * maxEarlyError) return start;
      if (error > 4 * level * Math.sqrt(extrapolation.variance)) length = i + 1;
      if (length > maxLength) return start;
    }
    return start + length;
  }

  /** Whether a run contains the whole click, so that its interpolation leaves only small errors. */
  private containsClick(start: i32, end: i32, level: f32): bool {
    const from = start - clickTaps;
    const count = end - start + 2 * clickTaps;
    if (from < 0 || from + count > this.length) return false;
    const interpolator = this.trialInterpolator;
    interpolator.restart();
    for (let position = start; position < end; position++) interpolator.markLost(position - from);
    memory.copy(this.blockPredictor.coefficients, this.coefficientsAt(start), (clickTaps + 1) * 8);
    this.blockPredictor.taps = clickTaps;
    if (!interpolator.solve(pointerTo(this.samples, from), count, this.blockPredictor)) return false;
    const limit = maxResidual * <f64>level;
    return interpolator.residualEnergy(count, this.blockPredictor) < clickTaps * limit * limit;
  }

  /** Whether silence follows, as where sound is cut off. */
  private isFollowedBySilence(position: i32): bool {
    return peakOf(pointerTo(this.samples, position), min(levelCell, this.length - position)) == 0;
  }

  /** Whether hardly any errors near a run are close to its largest one. */
  private isIsolated(start: i32, end: i32, error: f32): bool {
    const minError = similarShare * error;
    let count = this.countErrors(max(0, start - isolationSpan), start - clickMargin, minError);
    count += this.countErrors(end + clickMargin, min(this.length, end + isolationSpan), minError);
    return count <= maxSimilarErrors;
  }

  private countErrors(start: i32, end: i32, minError: f32): i32 {
    let count = 0;
    for (let i = start; i < end; i++) if (floatAt(this.errors, i) >= minError) count++;
    return count;
  }

  /** Whether another sound begins here: one that moves much more, or that can't be predicted from the one before. */
  private isOnset(start: i32, end: i32, level: f32): bool {
    const count = min(samplesBefore, start - 1);
    const first = end + 1 + clickTaps;
    const following = min(samplesAfter, this.length - first);
    if (following < clickTaps) return false;
    // This is too little to learn from. Recordings of single strokes begin like this.
    if (count < minBefore) return true;
    if (count < 4 * clickTaps) {
      return this.meanStep(end + 1, following / 2) > onsetRatio * this.meanStep(start - 1 - count, count);
    }
    const span = min(samplesAfter, count - clickTaps);
    const last = start - 1 - span;
    if (this.meanStepAfter(end, following / 2) > onsetRatio * this.meanStep(last, span)) return true;
    if (end - start >= maxPeakDelay && this.isStroke(start, end, level)) return true;
    this.pastPredictor.restart();
    this.pastPredictor.addSegment(pointerTo(this.samples, start - 1 - count), count);
    this.pastPredictor.learn(clickTaps);
    return this.medianError(first, following) > onsetRatio * max(minClickError, this.medianError(last, span));
  }

  /** Whether a run is the attack of tones that were still ringing, so that they fit the predictor, too. */
  private isStroke(start: i32, end: i32, level: f32): bool {
    const span = min(strokeSpan, start - 1);
    const following = min(strokeSpan, this.length - end - 1);
    const rise = this.meanStepAfter(end, following / 2) / this.meanStep(start - 1 - span, span);
    if (rise > strokeRatio) return true;
    if (rise < minStrokeRatio) return false;
    const first = end - start + maxPeakDelay;
    const last = min(first + 2 * clickTaps, this.length - start);
    const extrapolation = this.extrapolation;
    extrapolation.begin(pointerTo(this.samples, start), this.coefficientsAt(start));
    let power: f64 = 0;
    for (let i = 0; i < last; i++) {
      const error = extrapolation.errorOf(floatAt(this.samples, start + i));
      if (i >= first) power += (error * error) / extrapolation.variance;
    }
    return Math.sqrt(power / <f64>(last - first)) > strokeErrorRatio * <f64>level;
  }

  /** The mean absolute difference between successive samples. */
  private meanStep(start: i32, count: i32): f32 {
    let sum: f32 = 0;
    for (let i = start; i < start + count - 1; i++) {
      sum += abs(floatAt(this.samples, i + 1) - floatAt(this.samples, i));
    }
    return max(minClickError, sum / <f32>(count - 1));
  }

  /** The mean absolute difference between successive samples after a run, without the quick decay of a click. */
  private meanStepAfter(end: i32, count: i32): f32 {
    const half = count / 2;
    const first = this.meanStep(end + 1, half);
    const second = this.meanStep(end + 1 + half, half);
    const near = (first + second) / 2;
    const later = min(strokeSpan, this.length - end - 1) / 2;
    return first > second ? min(near, this.meanStep(end + 1 + later, later)) : near;
  }

  /** The median error of the predictor that has learned from the sound before the run. */
  private medianError(start: i32, count: i32): f32 {
    const coefficients = this.pastPredictor.coefficients;
    for (let i = 0; i < count; i++) {
      let error: f64 = 0;
      for (let tap = 0; tap <= this.pastPredictor.taps; tap++) {
        error += doubleAt(coefficients, tap) * floatAt(this.samples, start + i - tap);
      }
      setFloat(this.medianErrors, i, <f32>Math.abs(error));
    }
    return this.median(this.medianErrors, count);
  }

  /** Whether errors like this one are periodic: pulses of a voice or a trumpet. */
  private isPeriodic(start: i32, end: i32, error: f32): bool {
    const minError = error / 3;
    for (let period = minPeriod; period < min(maxPeriod, start); period++) {
      if (max(floatAt(this.errors, start - period), floatAt(this.steps, start - period)) < minError) continue;
      const width = 1 + period / 32 + end - start;
      const next = start + period;
      const last = start - 2 * period;
      if (
        this.mayHaveError(next - width, next + width, minError) &&
        this.mayHaveError(last - width, last + width, minError)
      ) {
        return true;
      }
    }
    return false;
  }

  /** Whether there is an error of at least `minError` from `start` to `end`. True where that is unknown. */
  private mayHaveError(start: i32, end: i32, minError: f32): bool {
    if (start < 0 || end > this.length) return true;
    for (let i = start; i < end; i++) {
      if (max(floatAt(this.errors, i), floatAt(this.steps, i)) >= minError) return true;
    }
    return false;
  }
}
