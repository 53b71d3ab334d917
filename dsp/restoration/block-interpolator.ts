import { pointerTo } from '../kit/floats';
import { GapFiller } from './gap-filler';
import { Predictor } from './predictor';

/** The samples on each side of a block that its predictor learns from, too. */
const context = 1024;
const mostTaps = 384;

/** The order of the predictors that `shouldSkipClicks` compares. */
const trialTaps = 96;
/** Outliers are left out if no more than this share of the error energy remains then. */
const muchBetter: f64 = 0.5;

/** Interpolates the clipped samples of a block from the rest of it and its surroundings. */
export class BlockInterpolator {
  /** The range that is solved: the block, and enough on each side for predictions across its edges. */
  from: i32 = 0;
  to: i32 = 0;

  private start: i32 = 0;
  private end: i32 = 0;
  private predictor: Predictor;
  private filler: GapFiller;

  constructor(
    private samples: usize,
    private length: i32,
    longest: i32,
  ) {
    this.predictor = new Predictor(longest + 2 * context, mostTaps);
    this.filler = new GapFiller(longest + 2 * mostTaps, longest + 2 * mostTaps, mostTaps);
  }

  /** Selects the block from `start` to `end`. */
  enter(start: i32, end: i32): void {
    this.start = start;
    this.end = end;
    this.from = max(0, start - mostTaps);
    this.to = min(this.length, end + mostTaps);
    this.filler.restart();
  }

  lose(place: i32): void {
    this.filler.lose(place - this.from);
  }

  get lost(): i32 {
    return this.filler.lost;
  }

  place(index: i32): i32 {
    return this.from + this.filler.place(index);
  }

  value(index: i32): f32 {
    return <f32>this.filler.value(index);
  }

  /**
   * Whether the predictor should leave out outliers. In a steady tone, these are peaks that are badly restored so far.
   * But they can also be the start of a note, where most was clipped.
   */
  shouldSkipClicks(): bool {
    const all = this.residualEnergy(false);
    return this.residualEnergy(true) < muchBetter * all;
  }

  private residualEnergy(skipsClicks: bool): f64 {
    if (!this.solve(trialTaps, skipsClicks)) return Infinity;
    return this.filler.residualEnergy(this.to - this.from, this.predictor);
  }

  /** Returns false if there is no unique solution. */
  solve(taps: i32, skipsClicks: bool): bool {
    const first = max(0, this.start - context);
    this.predictor.restart();
    this.predictor.take(pointerTo(this.samples, first), min(this.length, this.end + context) - first);
    this.predictor.learn(taps, skipsClicks);
    return this.filler.solve(pointerTo(this.samples, this.from), this.to - this.from, this.predictor);
  }
}
