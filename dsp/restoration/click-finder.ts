import { pointerTo } from '../kit/floats';
import { CleanPredictor } from './clean-predictor';
import { ClickDetector } from './click-detector';
import { isRepeated } from './recurrence';
import { clickTaps } from './sample-errors';

/** Samples that share a predictor. It learns from twice as many. */
const block = 1024;

/** Finds the clicks of a whole channel. */
export class ClickFinder extends ClickDetector {
  private clean: CleanPredictor = new CleanPredictor(2 * block, clickTaps);

  constructor(longest: i32) {
    super(longest, block);
  }

  /** Measures `length` samples, and starts the search at the first one. */
  load(samples: usize, length: i32): void {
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

  /** Finds the next click that is not repeated by the sound. */
  next(detection: f32, discrimination: f32, longest: i32, last: i32 = this.length): bool {
    while (super.next(detection, discrimination, longest, last)) {
      const margin = 1 + this.count / 3;
      const start = this.start - margin;
      const end = this.start + this.count + margin;
      const factors = this.factorsAt(this.start);
      if (!isRepeated(this.samples, this.length, start, end, factors, clickTaps)) return true;
    }
    return false;
  }
}
