import { pointerTo } from '../kit/floats';
import { GapFiller } from './gap-filler';
import { Predictor } from './predictor';

/** Samples on each side of a block that a predictor is learned from, too. */
const context = 1024;
const mostTaps = 384;

/** Enough taps to tell how a predictor is best learned. */
const trialTaps = 96;
/** How much of the errors is left at most where it is better not to learn from the strongest ones. */
const muchBetter: f64 = 0.5;

/** Finds what was cut off in a block of sound from all that is left in it and beside it. */
export class TopFinder {
  /** The samples from `from` to `to` are looked at: those beside the block get their values with others. */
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

  /** Goes on to the block from `start` to `end`. */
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
   * Tells what stands out most in the block. In a steady tone it is tops that are rebuilt badly so far: the less is
   * learned from them, the better. But the start of a note does, too, and that is where most was cut off.
   */
  shouldSkipClicks(): bool {
    const all = this.errorsLeft(false);
    return this.errorsLeft(true) < muchBetter * all;
  }

  private errorsLeft(skipsClicks: bool): f64 {
    if (!this.solve(trialTaps, skipsClicks)) return Infinity;
    return this.filler.errorsLeft(this.to - this.from, this.predictor);
  }

  /** Answers false where there is no single answer. */
  solve(taps: i32, skipsClicks: bool): bool {
    const first = max(0, this.start - context);
    this.predictor.restart();
    this.predictor.take(pointerTo(this.samples, first), min(this.length, this.end + context) - first);
    this.predictor.learn(taps, skipsClicks);
    return this.filler.solve(pointerTo(this.samples, this.from), this.to - this.from, this.predictor);
  }
}
