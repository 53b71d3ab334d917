import { pointerTo } from '../kit/floats';
import { ClickDetector } from './click-detector';
import { isRepeated } from './recurrence';
import { RobustPredictor } from './robust-predictor';
import { clickTaps } from './sample-errors';

/** Samples that share a predictor. It learns from twice as many. */
const block = 1024;

/** Finds the clicks of a whole channel. */
export class ClickFinder extends ClickDetector {
  private robustPredictor: RobustPredictor = new RobustPredictor(2 * block, clickTaps);

  constructor(maxLength: i32) {
    super(maxLength, block);
  }

  /** Measures `length` samples, and starts the search at the first one. */
  load(samples: usize, length: i32): void {
    this.samples = samples;
    this.length = length;
    this.position = 0;
    this.raisedEnd = 0;
    this.start = 0;
    this.count = 0;
    for (let start = 0; start < length; start += block) {
      const first = max(0, min(start - block / 2, length - 2 * block));
      this.robustPredictor.learn(pointerTo(samples, first), min(length - first, 2 * block), clickTaps, 0, 0);
      this.measure(this.robustPredictor.predictor, length, start, min(length, start + block));
    }
  }

  /** Finds the next click that is not repeated by the sound. */
  next(detection: f32, discrimination: f32, maxLength: i32, last: i32 = this.length): bool {
    while (super.next(detection, discrimination, maxLength, last)) {
      const margin = 1 + this.count / 3;
      const start = this.start - margin;
      const end = this.start + this.count + margin;
      const coefficients = this.coefficientsAt(this.start);
      if (!isRepeated(this.samples, this.length, start, end, coefficients, clickTaps)) return true;
    }
    return false;
  }
}
