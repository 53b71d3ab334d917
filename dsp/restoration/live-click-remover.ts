import { clearFloats, copyFloats, largestSize, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { CleanPredictor } from './clean-predictor';
import { ClickDetector } from './click-detector';
import { GapFiller } from './gap-filler';
import { fitsIn, longestSure, mostLeft, reachBeside, shortClick, sparesMargins, towers } from './gap-repair';
import { clickTaps, levelCell } from './sample-errors';

/** How far the sound that comes out lies behind. */
export const clickWindow: i32 = 336;

/** Samples that are searched together. */
const step: i32 = levelCell;
/** Samples that stay at hand: as many as show whether low notes have had such pulses before. */
const reach: i32 = 1216;
/** The latest of them, which a predictor is learned from. */
const learned: i32 = 1024;
/** Each sample is judged once so many behind it are known. */
const ahead: i32 = 192;
/** The power that errors may have where a click was rebuilt with its margins, as a multiple of the usual one. */
const mostLeftAround: f64 = 8;
/** A predictor serves for so many steps. */
const stepsPerPredictor: i32 = 8;

const plainTaps: i32 = 8;

/** The longest click that fits. */
export const longestLiveClick: i32 = 100;

/** Removes the clicks of one channel while it plays, 336 samples later. */
export class LiveClickRemover extends ClickDetector {
  private clean: CleanPredictor = new CleanPredictor(reach, clickTaps);
  private filler: GapFiller = new GapFiller(clickWindow + 2 * clickTaps, 2 * longestLiveClick, clickTaps);
  private arrived: i32 = 0;
  private stepsDone: i32 = 0;

  constructor() {
    super(reach, reach);
    this.samples = allocateFloats(reach + step);
    // Clicks show from both sides once as many samples behind them are known as a predictor looks at.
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

  /** Processes samples in place. `threshold` is how far a click stands out, and `longest` how long it may be. */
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
    const isSure = this.count <= longestSure(this.ratio / threshold);
    if (this.clean.predictor.taps > plainTaps) {
      // A predictor with few taps takes a plain way across. The next step learns another.
      this.clean.learn(this.samples, reach, plainTaps, start, end);
      this.stepsDone = 0;
    } else if (!isSure) {
      return;
    }
    this.fill(start, end, margin, isSure);
  }

  /** Nothing of the click may be left beside the gap, or little beyond its margin, unless it is surely a click. */
  private fill(start: i32, end: i32, margin: i32, isSure: bool = false): bool {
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
      largestSize(pointerTo(this.samples, left), start - left),
      largestSize(pointerTo(this.samples, end), min(reach, end + near) - end),
    );
    const gap = pointerTo(this.samples, start);
    if (!fitsIn(filler, 0, gap, end - start, loudest)) return false;
    const isAll =
      filler.excess(count, predictor) <= (margin == 0 ? mostLeft : mostLeftAround) &&
      sparesMargins(filler, 0, gap, end - start, margin);
    if (!isAll && !(isSure && towers(filler, 0, this.samples, reach, start, end - start))) return false;
    filler.write(part);
    return true;
  }
}
