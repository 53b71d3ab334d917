import { pointerTo } from '../kit/floats';
import { CleanPredictor } from './clean-predictor';
import { ClickSearch, clickTaps } from './click-search';

/** Samples that share a predictor, which is learned from twice as many. */
const block = 1024;

/** Finds the clicks of a channel that is all there. */
export class ClickFinder extends ClickSearch {
  private clean: CleanPredictor = new CleanPredictor(2 * block, clickTaps);

  constructor(longest: i32) {
    super(longest, block);
  }

  /** Begins at the first of `length` samples. */
  listen(samples: usize, length: i32): void {
    this.samples = samples;
    this.length = length;
    this.place = 0;
    this.raisedEnd = 0;
    this.start = 0;
    this.count = 0;
    for (let start = 0; start < length; start += block) {
      const first = max(0, min(start - block / 2, length - 2 * block));
      this.clean.learn(pointerTo(samples, first), min(length - first, 2 * block), clickTaps, 0, 0);
      this.measure(this.clean.predictor, length, start, min(length, start + block));
    }
  }
}
