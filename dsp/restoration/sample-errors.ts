import { clearDoubles, pointerToDouble } from '../kit/doubles';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateDoubles, allocateFloats } from '../kit/memory';
import { Predictor } from './predictor';
import { minClickError } from './robust-predictor';

/** The order of the predictors that detect clicks. */
export const clickTaps = 32;
/** Samples over which a level is measured. */
export const levelCell = 64;
/** The median of the smaller of two absolute errors, each normally distributed with a deviation of 1. */
const medianOfNoise: f32 = 0.376;
const maxMedianCount = 128;
/** Samples on each side that `levelBeside` measures. */
const besideSpan = 24;

/** The prediction errors of a sound, and their level around each sample. */
export class SampleErrors {
  /** The sound, and the number of samples whose errors are known. */
  protected samples: usize = 0;
  protected length: i32 = 0;
  /** The errors of samples and of steps between them, as `Predictor.writeErrors` writes them. */
  protected errors: usize;
  protected steps: usize;
  /** The typical error in each cell of `levelCell` samples, derived from the median, which clicks hardly change. */
  protected levels: usize;
  /** The coefficients of the predictor of each block, 64-bit floats. */
  private coefficients: usize;
  private sorted: usize = allocateFloats(maxMedianCount);

  /** `block` samples share a predictor. */
  constructor(
    maxCount: i32,
    private block: i32,
  ) {
    this.errors = allocateFloats(maxCount + 1);
    this.steps = allocateFloats(maxCount + 1);
    this.levels = allocateFloats(maxCount / levelCell + 1);
    this.coefficients = allocateDoubles((maxCount / block + 1) * (clickTaps + 1));
  }

  /** Measures the samples from `start`, which begins a cell, to `end`. `known` samples can be used for that. */
  protected measure(predictor: Predictor, known: i32, start: i32, end: i32): void {
    const coefficients = this.coefficientsAt(start);
    clearDoubles(coefficients, clickTaps + 1);
    memory.copy(coefficients, predictor.coefficients, (predictor.taps + 1) * 8);
    const errors = pointerTo(this.errors, start);
    predictor.writeErrors(this.samples, known, start, end, errors, pointerTo(this.steps, start));
    for (; start < end; start += levelCell) {
      const level = this.median(pointerTo(this.errors, start), min(levelCell, end - start)) / medianOfNoise;
      setFloat(this.levels, start / levelCell, max(minClickError, level));
    }
  }

  protected coefficientsAt(position: i32): usize {
    return pointerToDouble(this.coefficients, (position / this.block) * (clickTaps + 1));
  }

  protected maxErrorIn(start: i32, end: i32): f32 {
    let maxError: f32 = 0;
    for (let i = start; i < end; i++) maxError = max(maxError, floatAt(this.errors, i));
    return maxError;
  }

  /** The mean level of the two cells before that of a sample (`side` -1) or after it (1). */
  protected levelAround(position: i32, side: i32): f32 {
    const cells = (this.length + levelCell - 1) / levelCell;
    const cell = position / levelCell;
    const near = cell + side;
    if (near < 0 || near >= cells) return floatAt(this.levels, cell);
    const far = near + side;
    if (far < 0 || far >= cells) return floatAt(this.levels, near);
    return (floatAt(this.levels, near) + floatAt(this.levels, far)) / 2;
  }

  /** The level right beside a run, on its noisier side. Beside a part of a long pop, that is high. */
  protected levelBeside(start: i32, end: i32): f32 {
    const first = max(0, start - besideSpan);
    const last = min(this.length, end + besideSpan);
    const before = start > first ? this.median(pointerTo(this.errors, first), start - first) : 0;
    const after = last > end ? this.median(pointerTo(this.errors, end), last - end) : 0;
    return max(before, after) / medianOfNoise;
  }

  /** The median of at most `maxMedianCount` errors. */
  protected median(errors: usize, count: i32): f32 {
    for (let i = 0; i < count; i++) {
      const error = floatAt(errors, i);
      let position = i;
      for (; position > 0 && floatAt(this.sorted, position - 1) > error; position--) {
        setFloat(this.sorted, position, floatAt(this.sorted, position - 1));
      }
      setFloat(this.sorted, position, error);
    }
    return floatAt(this.sorted, count / 2);
  }
}
