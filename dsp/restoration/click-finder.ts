import { pointerTo } from '../kit/floats';
import { CleanPredictor } from './clean-predictor';
import { ClickDetector } from './click-detector';
import { comesAgain } from './recurrence';
import { clickTaps } from './sample-errors';

/** Samples that share a predictor, which is learned from twice as many. */
const block = 1024;

/** Finds the clicks of a channel that is all there. */
export class ClickFinder extends ClickDetector {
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

  /** Goes on to the next click that the sound doesn't make by itself, again and again. */
  next(detection: f32, discrimination: f32, longest: i32, last: i32 = this.length): bool {
    while (super.next(detection, discrimination, longest, last)) {
      const margin = 1 + this.count / 3;
      const start = this.start - margin;
      const end = this.start + this.count + margin;
      const factors = this.factorsAt(this.start);
      if (!comesAgain(this.samples, this.length, start, end, factors, clickTaps)) return true;
    }
    return false;
  }
}
