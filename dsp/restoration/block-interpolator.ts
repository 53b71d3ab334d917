import { pointerTo } from '../kit/floats';
import { LeastSquaresInterpolator } from './least-squares-interpolator';
import { Predictor } from './predictor';

/** The samples on each side of a block that its predictor learns from, too. */
const context = 1024;
const maxTaps = 384;

/** The order of the predictors that `shouldSkipOutliers` compares. */
const trialTaps = 96;
/** Outliers are left out if no more than this share of the error energy remains then. */
const maxErrorShare: f64 = 0.5;

/** Interpolates the clipped samples of a block from the rest of it and its surroundings. */
export class BlockInterpolator {
  /** The range that is solved: the block, and enough on each side for predictions across its edges. */
  from: i32 = 0;
  to: i32 = 0;

  private start: i32 = 0;
  private end: i32 = 0;
  private predictor: Predictor;
  private interpolator: LeastSquaresInterpolator;

  constructor(
    private samples: usize,
    private length: i32,
    maxBlock: i32,
  ) {
    this.predictor = new Predictor(maxBlock + 2 * context, maxTaps);
    this.interpolator = new LeastSquaresInterpolator(maxBlock + 2 * maxTaps, maxBlock + 2 * maxTaps, maxTaps);
  }

  /** Selects the block from `start` to `end`. */
  selectBlock(start: i32, end: i32): void {
    this.start = start;
    this.end = end;
    this.from = max(0, start - maxTaps);
    this.to = min(this.length, end + maxTaps);
    this.interpolator.restart();
  }

  markLost(position: i32): void {
    this.interpolator.markLost(position - this.from);
  }

  get lostCount(): i32 {
    return this.interpolator.lostCount;
  }

  positionOf(index: i32): i32 {
    return this.from + this.interpolator.positionOf(index);
  }

  value(index: i32): f32 {
    return <f32>this.interpolator.value(index);
  }

  /**
   * Whether the predictor should leave out outliers. In a steady tone, these are peaks that are badly restored so far.
   * But they can also be the start of a note, where most was clipped.
   */
  shouldSkipOutliers(): bool {
    const all = this.residualEnergy(false);
    return this.residualEnergy(true) < maxErrorShare * all;
  }

  private residualEnergy(skipsOutliers: bool): f64 {
    if (!this.solve(trialTaps, skipsOutliers)) return Infinity;
    return this.interpolator.residualEnergy(this.to - this.from, this.predictor);
  }

  /** Returns false if there is no unique solution. */
  solve(taps: i32, skipsOutliers: bool): bool {
    const first = max(0, this.start - context);
    this.predictor.restart();
    this.predictor.addSegment(pointerTo(this.samples, first), min(this.length, this.end + context) - first);
    this.predictor.learn(taps, skipsOutliers);
    return this.interpolator.solve(pointerTo(this.samples, this.from), this.to - this.from, this.predictor);
  }
}
