import { clearFloats, copyFloats, peakOf, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { CleanPredictor } from './clean-predictor';
import { ClickDetector } from './click-detector';
import { GapFiller } from './gap-filler';
import {
  isPlausible,
  isProminent,
  keepsMargins,
  longestUnmistakable,
  mostLeft,
  reachBeside,
  shortClick,
} from './gap-repair';
import { clickTaps, levelCell } from './sample-errors';

/** The latency, in samples. */
export const clickWindow: i32 = 336;

/** Samples that are searched together. */
const step: i32 = levelCell;
/** The length of the buffer: long enough to contain the previous pulses of low notes. */
const reach: i32 = 1216;
/** The number of its latest samples that the predictor learns from. */
const learned: i32 = 1024;
/** The lookahead: a sample is examined once so many behind it are known. */
const ahead: i32 = 192;
/** The same as `mostLeft`, for clicks that are rebuilt with their margins. */
const mostLeftAround: f64 = 8;
/** Steps that share a predictor. */
const stepsPerPredictor: i32 = 8;

/** The order of the predictor for clicks that the usual one can't rebuild. */
const plainTaps: i32 = 8;

/** The longest click that is removed, in samples. */
export const longestLiveClick: i32 = 100;

/** Removes the clicks of one channel in real time. */
export class LiveClickRemover extends ClickDetector {
  private clean: CleanPredictor = new CleanPredictor(reach, clickTaps);
  private filler: GapFiller = new GapFiller(clickWindow + 2 * clickTaps, 2 * longestLiveClick, clickTaps);
  private arrived: i32 = 0;
  private stepsDone: i32 = 0;

  constructor() {
    super(reach, reach);
    this.samples = allocateFloats(reach + step);
    // Backward prediction needs the samples that follow.
    this.length = reach - step;
  }

  clear(): void {
    clearFloats(this.samples, reach + step);
    clearFloats(this.errors, reach);
    clearFloats(this.steps, reach);
    clearFloats(this.levels, reach / levelCell);
    this.clean.predictor.restart();
    this.clean.predictor.learn(0);
    this.place = this.length - ahead;
    this.raisedEnd = 0;
    this.start = 0;
    this.count = 0;
    this.arrived = 0;
    this.stepsDone = 0;
  }

  /** Processes samples in place. `threshold` is the lowest strength of a click, `longest` its greatest length. */
  process(samples: usize, count: i32, threshold: f32, longest: i32): void {
    while (count > 0) {
      const piece = min(count, step - this.arrived);
      const place = pointerTo(this.samples, reach + this.arrived);
      copyFloats(place, samples, piece);
      copyFloats(samples, place - pointerTo(0, clickWindow), piece);
      this.arrived += piece;
      if (this.arrived == step) this.advance(threshold, longest);
      samples = pointerTo(samples, piece);
      count -= piece;
    }
  }

  private advance(threshold: f32, longest: i32): void {
    this.arrived = 0;
    copyFloats(this.samples, pointerTo(this.samples, step), reach);
    copyFloats(this.errors, pointerTo(this.errors, step), reach - step);
    copyFloats(this.steps, pointerTo(this.steps, step), reach - step);
    copyFloats(this.levels, pointerTo(this.levels, 1), reach / levelCell - 1);
    this.place -= step;
    this.raisedEnd -= step;
    this.start -= step;

    if (this.stepsDone % stepsPerPredictor == 0) {
      this.clean.learn(pointerTo(this.samples, reach - learned), learned, clickTaps, 0, 0);
    }
    this.stepsDone++;
    this.measure(this.clean.predictor, reach, this.length - step, this.length);
    while (this.next(threshold, threshold, longest, this.length - ahead)) this.repair(threshold);
  }

  private repair(threshold: f32): void {
    const margin = 1 + min(15, this.count / 4);
    const start = this.start - margin;
    const end = this.start + this.count + margin;
    if (this.count <= shortClick && this.fill(this.start - 1, this.start + this.count + 1, 0)) return;
    if (this.fill(start, end, margin)) return;
    const isUnmistakable = this.count <= longestUnmistakable(this.ratio / threshold);
    if (this.clean.predictor.taps > plainTaps) {
      // A predictor of low order doesn't overshoot. The next step learns a new one.
      this.clean.learn(this.samples, reach, plainTaps, start, end);
      this.stepsDone = 0;
    } else if (!isUnmistakable) {
      return;
    }
    this.fill(start, end, margin, isUnmistakable);
  }

  /** Replaces a gap if the solution is plausible, and leaves hardly any of the click beside it. */
  private fill(start: i32, end: i32, margin: i32, isUnmistakable: bool = false): bool {
    const from = start - clickTaps;
    const filler = this.filler;
    const predictor = this.clean.predictor;
    filler.restart();
    for (let place = start; place < end; place++) filler.lose(place - from);
    const part = pointerTo(this.samples, from);
    const count = end + clickTaps - from;
    if (!filler.solve(part, count, predictor)) return false;
    const near = reachBeside(end - start);
    const left = max(0, start - near);
    const loudest = max(
      peakOf(pointerTo(this.samples, left), start - left),
      peakOf(pointerTo(this.samples, end), min(reach, end + near) - end),
    );
    const gap = pointerTo(this.samples, start);
    if (!isPlausible(filler, 0, gap, end - start, loudest)) return false;
    const isAll =
      filler.residualRatio(count, predictor) <= (margin == 0 ? mostLeft : mostLeftAround) &&
      keepsMargins(filler, 0, gap, end - start, margin);
    if (!isAll && !(isUnmistakable && isProminent(filler, 0, this.samples, reach, start, end - start)))
      return false;
    filler.write(part);
    return true;
  }
}
