import { clearDoubles, toDouble } from '../kit/doubles';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateDoubles, allocateFloats } from '../kit/memory';
import { softestClick } from './clean-predictor';
import { Predictor } from './predictor';

/** How far predictors look for clicks. */
export const clickTaps = 32;
/** Samples whose errors make one level. */
export const levelCell = 64;
/** The median of errors that are the smaller ones of two, for noise that a single prediction misses by 1. */
const medianOfNoise: f32 = 0.376;
/** The most samples that a median is taken of. */
const mostSorted = 128;
const closest = 24;

/** Knows of each sample of a sound how far it lies from what those before and behind it lead to expect. */
export class SampleErrors {
  /** The sound, and up to where its errors are known. */
  protected samples: usize = 0;
  protected length: i32 = 0;
  /** How unexpected each sample is, and each step from one to the next. */
  protected errors: usize;
  protected steps: usize;
  /** The usual error in each cell. */
  protected levels: usize;
  /** The factors of all predictors, 64-bit floats. */
  private factors: usize;
  private sorted: usize = allocateFloats(mostSorted);

  /** `block` samples share a predictor. */
  constructor(
    longest: i32,
    private block: i32,
  ) {
    this.errors = allocateFloats(longest + 1);
    this.steps = allocateFloats(longest + 1);
    this.levels = allocateFloats(longest / levelCell + 1);
    this.factors = allocateDoubles((longest / block + 1) * (clickTaps + 1));
  }

  /** Listens to the samples from `start` to `end`, which begin a cell. */
  protected measure(predictor: Predictor, known: i32, start: i32, end: i32): void {
    const factors = this.factorsAt(start);
    clearDoubles(factors, clickTaps + 1);
    memory.copy(factors, predictor.factors, (predictor.taps + 1) * 8);
    const errors = pointerTo(this.errors, start);
    predictor.writeErrors(this.samples, known, start, end, errors, pointerTo(this.steps, start));
    for (; start < end; start += levelCell) {
      const level = this.median(pointerTo(this.errors, start), min(levelCell, end - start)) / medianOfNoise;
      setFloat(this.levels, start / levelCell, max(softestClick, level));
    }
  }

  protected factorsAt(place: i32): usize {
    return toDouble(this.factors, (place / this.block) * (clickTaps + 1));
  }

  protected largest(start: i32, end: i32): f32 {
    let largest: f32 = 0;
    for (let i = start; i < end; i++) largest = max(largest, floatAt(this.errors, i));
    return largest;
  }

  /** What is usual in the two cells before or behind that of a sample. */
  protected levelAround(place: i32, side: i32): f32 {
    const cells = (this.length + levelCell - 1) / levelCell;
    const own = place / levelCell;
    const near = own + side;
    if (near < 0 || near >= cells) return floatAt(this.levels, own);
    const far = near + side;
    if (far < 0 || far >= cells) return floatAt(this.levels, near);
    return (floatAt(this.levels, near) + floatAt(this.levels, far)) / 2;
  }

  /** What is usual right beside a run: parts of a pop that is too long to repair lie next to more of it. */
  protected levelBeside(start: i32, end: i32): f32 {
    const first = max(0, start - closest);
    const last = min(this.length, end + closest);
    const before = start > first ? this.median(pointerTo(this.errors, first), start - first) : 0;
    const behind = last > end ? this.median(pointerTo(this.errors, end), last - end) : 0;
    return max(before, behind) / medianOfNoise;
  }

  /** Of at most 128 errors. */
  protected median(errors: usize, count: i32): f32 {
    for (let i = 0; i < count; i++) {
      const error = floatAt(errors, i);
      let place = i;
      for (; place > 0 && floatAt(this.sorted, place - 1) > error; place--) {
        setFloat(this.sorted, place, floatAt(this.sorted, place - 1));
      }
      setFloat(this.sorted, place, error);
    }
    return floatAt(this.sorted, count / 2);
  }
}
