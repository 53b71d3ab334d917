import { doubleAt } from '../kit/doubles';
import { floatAt, largestSize, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { softestClick } from './clean-predictor';
import { Expectation } from './expectation';
import { GapFiller } from './gap-filler';
import { Predictor } from './predictor';
import { clickTaps, levelCell, SampleErrors } from './sample-errors';

const longestClick = 1024;
/** What stands out for longer is louder sound, in which clicks are looked for anew. */
const longestRun = 4096;
/** Samples in which a click is at its loudest. */
const attack = 8;
/** Jumps from one sample to the next are common in voices: they say less than samples that stand alone. */
const jumpShare: f32 = 0.25;
/**
 * A stroke differs from a click in what follows: it is this many times as unexpected as the sound before, judged by so
 * many samples on each side.
 */
const newSound: f32 = 3;
const before = 1024;
const behind = 128;
const fewestBefore = 16;
/**
 * A long run begins a stroke where the sound gets this many times as loud, judged by so many samples on each side. Less
 * will do where it goes on otherwise than before: by so many times the usual errors.
 */
const louder: f32 = 2;
const around = 384;
const hardlyLouder: f32 = 1.4;
const newCourse: f64 = 3.5;
/** A click stands alone. Beside the grains in the sound of drums and shakers are many errors of this share of theirs. */
const alike: f32 = 1 / 8;
const mostAlike = 12;
const nearby = 128;
/** What lies so close may belong to the click. */
const fringe = 6;
/** How many times the usual errors may be left around a run that is all of a click. */
const mostLeft: f64 = 2;
/** Samples between the pulses of sounds that have a pitch. Slower ones are heard one by one. */
const shortestPeriod = 32;
const longestPeriod = 400;

/**
 * Looks for clicks: short runs of samples that neither those before nor those behind them lead to expect. How far one
 * stands out is its largest error, as a multiple of what is usual around it.
 */
export class ClickDetector extends SampleErrors {
  private beside: usize = allocateFloats(behind);
  private past: Predictor = new Predictor(before, clickTaps);
  /** The predictor of the place at hand. */
  private shared: Predictor = new Predictor(0, clickTaps);
  private bridge: GapFiller = new GapFiller(longestClick + 2 * clickTaps, longestClick, clickTaps);
  private expectation: Expectation = new Expectation(clickTaps, 2 * longestClick + 16);

  /** The run that `next` has found: its first sample, its length, and how far it stands out. */
  start: i32 = 0;
  count: i32 = 0;
  ratio: f32 = 0;
  /** Where the search goes on. */
  protected place: i32 = 0;
  /** By how much errors must be higher than usual to count, and until where. */
  private raise: f32 = 1;
  protected raisedEnd: i32 = 0;

  /**
   * Goes on to the next click of at most `longest` samples that stands out by `detection` and by `discrimination`.
   * Its edges count from half of the first. Answers false when there is none that begins before `last`.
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
          // Clicks so close to each other that all between them stands out may still part at a higher level.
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
        // The samples of a click that begins with a jump and fades away lead on to each other.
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

  /** Whether a run that stands out, by its largest `error`, is no part of the sound. */
  private isClick(start: i32, end: i32, error: f32, usual: f32): bool {
    const own = max(this.largest(start, end), floatAt(this.steps, start));
    return (
      !this.recurs(start, end, own) && this.isAlone(start, end, error) && !this.isAttack(start, end, usual)
    );
  }

  /** The end of a run of errors above `limit`, with short interruptions. */
  private endOf(start: i32, limit: f32): i32 {
    let end = start + 1;
    const last = min(this.length, start + longestRun);
    for (let i = end; i < min(last, end + 4 + (end - start) / 4); i++) {
      if (floatAt(this.errors, i) >= limit) end = i + 1;
    }
    return end;
  }

  /**
   * Where the sound is again as what came before `start` leads to expect, given how far that can be told. Answers
   * `start` where this can't be told at all, or takes more than `longest` samples.
   */
  private tailOf(start: i32, usual: f32, longest: i32): i32 {
    if (start < clickTaps || this.start + this.count > start - clickTaps) return start;
    const expectation = this.expectation;
    expectation.begin(pointerTo(this.samples, start), this.factorsAt(start));
    let loudest: f64 = 0;
    let length = 0;
    // As long a stretch without a miss, and a little more, ends the click.
    for (let i = 0; i <= 2 * length + 8 && start + i < this.length; i++) {
      const miss = expectation.miss(floatAt(this.samples, start + i));
      if (i < attack) loudest = Math.max(loudest, miss);
      // Clicks fade. What misses by more and more is the prediction.
      else if (miss > 1.5 * loudest) return start;
      if (miss > 4 * usual * Math.sqrt(expectation.spread)) length = i + 1;
      if (length > longest) return start;
    }
    return start + length;
  }

  /** Whether a run is all of a click: the sound before it goes on behind it. */
  private isWhole(start: i32, end: i32, usual: f32): bool {
    const from = start - clickTaps;
    const count = end - start + 2 * clickTaps;
    if (from < 0 || from + count > this.length) return false;
    const bridge = this.bridge;
    bridge.restart();
    for (let place = start; place < end; place++) bridge.lose(place - from);
    memory.copy(this.shared.factors, this.factorsAt(start), (clickTaps + 1) * 8);
    this.shared.taps = clickTaps;
    if (!bridge.solve(pointerTo(this.samples, from), count, this.shared)) return false;
    const most = mostLeft * <f64>usual;
    return bridge.errorsLeft(count, this.shared) < clickTaps * most * most;
  }

  /** Whether nothing follows: sound that is cut off jumps to silence. */
  private isEnd(place: i32): bool {
    return largestSize(pointerTo(this.samples, place), min(levelCell, this.length - place)) == 0;
  }

  /** Whether hardly anything near a run is about as unexpected as its largest `error`. */
  private isAlone(start: i32, end: i32, error: f32): bool {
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

  /** Whether another sound begins here: what follows is much louder than the one before, or not what that leads to. */
  private isAttack(start: i32, end: i32, usual: f32): bool {
    const count = min(before, start - 1);
    const first = end + 1 + clickTaps;
    const following = min(behind, this.length - first);
    if (following < clickTaps) return false;
    // Right after the beginning there is too little to learn from, and recordings of single strokes begin there.
    if (count < fewestBefore) return true;
    if (count < 4 * clickTaps) {
      return this.motion(end + 1, following / 2) > newSound * this.motion(start - 1 - count, count);
    }
    const heard = min(behind, count - clickTaps);
    const last = start - 1 - heard;
    if (this.motionBehind(end, following / 2) > newSound * this.motion(last, heard)) return true;
    if (end - start >= attack && this.isStroke(start, end, usual)) return true;
    this.past.restart();
    this.past.take(pointerTo(this.samples, start - 1 - count), count);
    this.past.learn(clickTaps);
    return this.missed(first, following) > newSound * max(softestClick, this.missed(last, heard));
  }

  /** Whether tones that still rang are struck again behind a run: a predictor knows them from before. */
  private isStroke(start: i32, end: i32, usual: f32): bool {
    const heard = min(around, start - 1);
    const following = min(around, this.length - end - 1);
    const rise = this.motionBehind(end, following / 2) / this.motion(start - 1 - heard, heard);
    if (rise > louder) return true;
    if (rise < hardlyLouder) return false;
    const first = end - start + attack;
    const last = min(first + 2 * clickTaps, this.length - start);
    const expectation = this.expectation;
    expectation.begin(pointerTo(this.samples, start), this.factorsAt(start));
    let power: f64 = 0;
    for (let i = 0; i < last; i++) {
      const miss = expectation.miss(floatAt(this.samples, start + i));
      if (i >= first) power += (miss * miss) / expectation.spread;
    }
    return Math.sqrt(power / <f64>(last - first)) > newCourse * <f64>usual;
  }

  /** How far samples lie from the next, on average. */
  private motion(start: i32, count: i32): f32 {
    let sum: f32 = 0;
    for (let i = start; i < start + count - 1; i++) {
      sum += abs(floatAt(this.samples, i + 1) - floatAt(this.samples, i));
    }
    return max(softestClick, sum / <f32>(count - 1));
  }

  /** The same for so many samples behind a run, but for what a click leaves there: that fades soon. */
  private motionBehind(end: i32, count: i32): f32 {
    const half = count / 2;
    const first = this.motion(end + 1, half);
    const second = this.motion(end + 1 + half, half);
    const near = (first + second) / 2;
    const later = min(around, this.length - end - 1) / 2;
    return first > second ? min(near, this.motion(end + 1 + later, later)) : near;
  }

  /** The median of what the past leads to miss. */
  private missed(start: i32, count: i32): f32 {
    const factors = this.past.factors;
    for (let i = 0; i < count; i++) {
      let error: f64 = 0;
      for (let tap = 0; tap <= this.past.taps; tap++) {
        error += doubleAt(factors, tap) * floatAt(this.samples, start + i - tap);
      }
      setFloat(this.beside, i, <f32>Math.abs(error));
    }
    return this.median(this.beside, count);
  }

  /** Whether errors like this one come again and again at the same distance: pulses of a voice or a trumpet. */
  private recurs(start: i32, end: i32, error: f32): bool {
    const least = error / 3;
    for (let period = shortestPeriod; period < min(longestPeriod, start); period++) {
      if (max(floatAt(this.errors, start - period), floatAt(this.steps, start - period)) < least) continue;
      const width = 1 + period / 32 + end - start;
      const next = start + period;
      const last = start - 2 * period;
      if (
        this.mayStand(next - width, next + width, least) &&
        this.mayStand(last - width, last + width, least)
      ) {
        return true;
      }
    }
    return false;
  }

  /** Whether there is an error of at least `least` from `start` to `end`, as far as is known. */
  private mayStand(start: i32, end: i32, least: f32): bool {
    if (start < 0 || end > this.length) return true;
    for (let i = start; i < end; i++) {
      if (max(floatAt(this.errors, i), floatAt(this.steps, i)) >= least) return true;
    }
    return false;
  }
}
