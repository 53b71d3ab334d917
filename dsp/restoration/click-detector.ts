import { doubleAt } from '../kit/doubles';
import { floatAt, peakOf, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { softestClick } from './clean-predictor';
import { Extrapolation } from './extrapolation';
import { GapFiller } from './gap-filler';
import { Predictor } from './predictor';
import { clickTaps, levelCell, SampleErrors } from './sample-errors';

const longestClick = 1024;
/** The longest run of large errors, in samples. Behind it begins louder sound, with a threshold of its own. */
const longestRun = 4096;
/** Samples within which a click peaks. Higher: drum strokes count as clicks. */
const attack = 8;
/** The weight of the error of a step against that of a sample. Steps are common in voices. */
const jumpShare: f32 = 0.25;
/**
 * An onset, unlike a click, is followed by sound that moves or misses its prediction this many times as much as before.
 * Heuristic. Lower: clicks stay. Higher: onsets count as clicks.
 */
const newSound: f32 = 3;
/** Samples on each side that are compared for that. */
const before = 1024;
const behind = 128;
const fewestBefore = 16;
/**
 * A long run is an onset if the sound moves `louder` times as much behind it, over `around` samples on each side. It
 * is also one from `hardlyLouder` times on, if the sound then differs from its extrapolation by `newDirection` times
 * the usual error. Heuristic. Lower: clicks that ring on stay. Higher: drum strokes count as clicks.
 */
const louder: f32 = 2;
const around = 384;
const hardlyLouder: f32 = 1.4;
const newDirection: f64 = 3.5;
/**
 * A click is isolated: at most `mostAlike` errors within `nearby` samples reach the share `alike` of its own. The
 * grains of drums and shakers are not. With a lower share, crackle in loud music stays.
 */
const alike: f32 = 1 / 8;
const mostAlike = 12;
const nearby = 128;
/** Errors that lie closer than this may belong to the click, and don't count. */
const fringe = 6;
/**
 * The largest error that may remain once a whole click is interpolated, as a multiple of the usual one. Higher: the
 * ends of pops stay.
 */
const mostLeft: f64 = 2;
/** The range of pitch periods, in samples. */
const shortestPeriod = 32;
const longestPeriod = 400;

/**
 * Detects clicks: short runs with large errors of both forward and backward linear prediction. The strength of a click
 * is its largest error, as a multiple of the usual one around it.
 */
export class ClickDetector extends SampleErrors {
  private medianErrors: usize = allocateFloats(behind);
  /** Learns from the sound before a run. */
  private past: Predictor = new Predictor(before, clickTaps);
  /** Holds the coefficients of the current block. */
  private shared: Predictor = new Predictor(0, clickTaps);
  private trialFiller: GapFiller = new GapFiller(longestClick + 2 * clickTaps, longestClick, clickTaps);
  private extrapolation: Extrapolation = new Extrapolation(clickTaps, 2 * longestClick + 16);

  /** The click that `next` has found: its first sample, length and strength. */
  start: i32 = 0;
  count: i32 = 0;
  ratio: f32 = 0;
  /** The next sample to examine. */
  protected place: i32 = 0;
  /** A factor on the threshold, and the end of the samples that it applies to. */
  private raise: f32 = 1;
  protected raisedEnd: i32 = 0;

  /**
   * Finds the next click of at most `longest` samples. Its strength reaches both `detection` and `discrimination`, and
   * its edges reach half of the first (hysteresis). Returns false if none begins before `last`.
   */
  next(detection: f32, discrimination: f32, longest: i32, last: i32 = this.length): bool {
    longest = min(longest, longestClick);
    const least = max(detection, discrimination);
    const lowest = max<f32>(2.5, detection / 2);
    while (this.place < last) {
      const start = this.place;
      if (start >= this.raisedEnd) this.raise = 1;
      const before = this.levelAround(start, -1);
      const edge = this.raise * lowest * before;
      const step = jumpShare * floatAt(this.steps, start);
      let end = start + 1;
      if (floatAt(this.errors, start) >= edge) {
        end = this.endOf(start, edge);
        if (end - start > longest) {
          // Clicks that lie close together may be separated by a higher threshold.
          this.raise *= 2;
          this.raisedEnd = max(end, this.raisedEnd);
          continue;
        }
      } else if (step < least * before) {
        this.place = end;
        continue;
      }
      let largest = this.largest(start, end);
      if (max(largest, step) >= least * before) {
        // The decay of a click is predictable from its first samples, and has small errors.
        const tail = this.tailOf(start, before, longest);
        if (tail > start && !this.isEnd(tail)) {
          while (end < tail && !this.isWhole(start, end, before)) end++;
          largest = max(largest, step);
        }
      }
      this.place = end;
      let usual = max(before, this.levelAround(end - 1, 1));
      if (this.raise > 1) usual = max(usual, this.levelBeside(start, end) / 3);
      if (largest >= least * usual && this.isClick(start, end, largest, before)) {
        this.start = start;
        this.count = end - start;
        this.ratio = largest / usual;
        return true;
      }
    }
    return false;
  }

  /** Whether a run with the largest error `error` is a click and no part of the sound. */
  private isClick(start: i32, end: i32, error: f32, usual: f32): bool {
    const own = max(this.largest(start, end), floatAt(this.steps, start));
    return (
      !this.isPeriodic(start, end, own) &&
      this.isIsolated(start, end, error) &&
      !this.isOnset(start, end, usual)
    );
  }

  /** The end of a run of errors from `limit` on. Short interruptions belong to it. */
  private endOf(start: i32, limit: f32): i32 {
    let end = start + 1;
    const last = min(this.length, start + longestRun);
    for (let i = end; i < min(last, end + 4 + (end - start) / 4); i++) {
      if (floatAt(this.errors, i) >= limit) end = i + 1;
    }
    return end;
  }

  /**
   * The end of a click: from there on, the sound agrees with its extrapolation from before `start`, whose uncertainty
   * grows. Returns `start` if that takes more than `longest` samples, or if the extrapolation fails.
   */
  private tailOf(start: i32, usual: f32, longest: i32): i32 {
    if (start < clickTaps || this.start + this.count > start - clickTaps) return start;
    const extrapolation = this.extrapolation;
    extrapolation.begin(pointerTo(this.samples, start), this.factorsAt(start));
    let loudest: f64 = 0;
    let length = 0;
    // The click is over once the sound has agreed for as long as it lasted, and a little longer.
    for (let i = 0; i <= 2 * length + 8 && start + i < this.length; i++) {
      const error = extrapolation.errorOf(floatAt(this.samples, start + i));
      if (i < attack) loudest = Math.max(loudest, error);
      // Clicks decay. If the error grows, the extrapolation has failed.
      else if (error > 1.5 * loudest) return start;
      if (error > 4 * usual * Math.sqrt(extrapolation.variance)) length = i + 1;
      if (length > longest) return start;
    }
    return start + length;
  }

  /** Whether a run contains the whole click, so that its interpolation leaves only small errors. */
  private isWhole(start: i32, end: i32, usual: f32): bool {
    const from = start - clickTaps;
    const count = end - start + 2 * clickTaps;
    if (from < 0 || from + count > this.length) return false;
    const filler = this.trialFiller;
    filler.restart();
    for (let place = start; place < end; place++) filler.lose(place - from);
    memory.copy(this.shared.factors, this.factorsAt(start), (clickTaps + 1) * 8);
    this.shared.taps = clickTaps;
    if (!filler.solve(pointerTo(this.samples, from), count, this.shared)) return false;
    const most = mostLeft * <f64>usual;
    return filler.residualEnergy(count, this.shared) < clickTaps * most * most;
  }

  /** Whether silence follows, as where sound is cut off. */
  private isEnd(place: i32): bool {
    return peakOf(pointerTo(this.samples, place), min(levelCell, this.length - place)) == 0;
  }

  /** Whether hardly any errors near a run are close to its largest one. */
  private isIsolated(start: i32, end: i32, error: f32): bool {
    const least = alike * error;
    let count = this.countErrors(max(0, start - nearby), start - fringe, least);
    count += this.countErrors(end + fringe, min(this.length, end + nearby), least);
    return count <= mostAlike;
  }

  private countErrors(start: i32, end: i32, least: f32): i32 {
    let count = 0;
    for (let i = start; i < end; i++) if (floatAt(this.errors, i) >= least) count++;
    return count;
  }

  /** Whether another sound begins here: one that moves much more, or that can't be predicted from the one before. */
  private isOnset(start: i32, end: i32, usual: f32): bool {
    const count = min(before, start - 1);
    const first = end + 1 + clickTaps;
    const following = min(behind, this.length - first);
    if (following < clickTaps) return false;
    // This is too little to learn from. Recordings of single strokes begin like this.
    if (count < fewestBefore) return true;
    if (count < 4 * clickTaps) {
      return this.meanStep(end + 1, following / 2) > newSound * this.meanStep(start - 1 - count, count);
    }
    const heard = min(behind, count - clickTaps);
    const last = start - 1 - heard;
    if (this.meanStepBehind(end, following / 2) > newSound * this.meanStep(last, heard)) return true;
    if (end - start >= attack && this.isStroke(start, end, usual)) return true;
    this.past.restart();
    this.past.take(pointerTo(this.samples, start - 1 - count), count);
    this.past.learn(clickTaps);
    return this.medianError(first, following) > newSound * max(softestClick, this.medianError(last, heard));
  }

  /** Whether a run is the attack of tones that were still ringing, so that the predictor knows them. */
  private isStroke(start: i32, end: i32, usual: f32): bool {
    const heard = min(around, start - 1);
    const following = min(around, this.length - end - 1);
    const rise = this.meanStepBehind(end, following / 2) / this.meanStep(start - 1 - heard, heard);
    if (rise > louder) return true;
    if (rise < hardlyLouder) return false;
    const first = end - start + attack;
    const last = min(first + 2 * clickTaps, this.length - start);
    const extrapolation = this.extrapolation;
    extrapolation.begin(pointerTo(this.samples, start), this.factorsAt(start));
    let power: f64 = 0;
    for (let i = 0; i < last; i++) {
      const error = extrapolation.errorOf(floatAt(this.samples, start + i));
      if (i >= first) power += (error * error) / extrapolation.variance;
    }
    return Math.sqrt(power / <f64>(last - first)) > newDirection * <f64>usual;
  }

  /** The mean absolute difference between successive samples. */
  private meanStep(start: i32, count: i32): f32 {
    let sum: f32 = 0;
    for (let i = start; i < start + count - 1; i++) {
      sum += abs(floatAt(this.samples, i + 1) - floatAt(this.samples, i));
    }
    return max(softestClick, sum / <f32>(count - 1));
  }

  /** The same behind a run, without the quick decay of a click. */
  private meanStepBehind(end: i32, count: i32): f32 {
    const half = count / 2;
    const first = this.meanStep(end + 1, half);
    const second = this.meanStep(end + 1 + half, half);
    const near = (first + second) / 2;
    const later = min(around, this.length - end - 1) / 2;
    return first > second ? min(near, this.meanStep(end + 1 + later, later)) : near;
  }

  /** The median error of the predictor that knows the sound before the run. */
  private medianError(start: i32, count: i32): f32 {
    const factors = this.past.factors;
    for (let i = 0; i < count; i++) {
      let error: f64 = 0;
      for (let tap = 0; tap <= this.past.taps; tap++) {
        error += doubleAt(factors, tap) * floatAt(this.samples, start + i - tap);
      }
      setFloat(this.medianErrors, i, <f32>Math.abs(error));
    }
    return this.median(this.medianErrors, count);
  }

  /** Whether errors like this one are periodic: pulses of a voice or a trumpet. */
  private isPeriodic(start: i32, end: i32, error: f32): bool {
    const least = error / 3;
    for (let period = shortestPeriod; period < min(longestPeriod, start); period++) {
      if (max(floatAt(this.errors, start - period), floatAt(this.steps, start - period)) < least) continue;
      const width = 1 + period / 32 + end - start;
      const next = start + period;
      const last = start - 2 * period;
      if (
        this.mayHaveError(next - width, next + width, least) &&
        this.mayHaveError(last - width, last + width, least)
      ) {
        return true;
      }
    }
    return false;
  }

  /** Whether there is an error of at least `least` from `start` to `end`. True where that is unknown. */
  private mayHaveError(start: i32, end: i32, least: f32): bool {
    if (start < 0 || end > this.length) return true;
    for (let i = start; i < end; i++) {
      if (max(floatAt(this.errors, i), floatAt(this.steps, i)) >= least) return true;
    }
    return false;
  }
}
