import { floatAt, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Predictor } from './predictor';

/** How many times the usual power an error has that a click must have left. */
const outlier: f64 = 25;
/** Errors below this are no clicks in anyone's ears. */
export const softestClick: f32 = 1e-5;

/**
 * The noise that sound counts as having beside a gap, as a share: so much for one sample, and more with the square of its
 * length. A few samples follow to many digits from highs that are empty, as in MP3 files or after a conversion from 44.1
 * to 48 kHz. Over a longer way that leads nowhere, and leaves a hole.
 */
const noisePerGap: f64 = 1e-13;
const leastNoise: f64 = 1e-11;
const mostNoise: f64 = 1e-8;

/** A predictor of what a sound is like without its clicks: those that a first try shows are left out. */
export class CleanPredictor {
  readonly predictor: Predictor;
  private errors: usize;
  private steps: usize;
  private limit: f32 = 0;

  constructor(longest: i32, mostTaps: i32) {
    this.predictor = new Predictor(longest, mostTaps);
    this.errors = allocateFloats(longest);
    this.steps = allocateFloats(longest);
  }

  /** Learns from `count` samples, without those of a gap from `start` to `end`. */
  learn(samples: usize, count: i32, taps: i32, start: i32, end: i32): void {
    const predictor = this.predictor;
    const gap = <f64>(end - start);
    const noise = Math.min(mostNoise, Math.max(leastNoise, noisePerGap * gap * gap));
    predictor.restart();
    predictor.take(samples, start);
    predictor.take(pointerTo(samples, end), count - end);
    predictor.learn(taps, true, 0, noise);
    predictor.writeErrors(samples, count, 0, count, this.errors, this.steps);
    this.limit = <f32>Math.sqrt(outlier * predictor.errorPower) + softestClick;

    predictor.restart();
    let clicks = 0;
    let clean = 0;
    let from = 0;
    for (let i = 0; i <= count; i++) {
      const isGap = i >= start && i < end;
      const isJump = i < count && floatAt(this.steps, i) > this.limit;
      if (i < count && !isGap && !isJump && !this.isClick(i)) continue;
      if (!isGap) clicks++;
      const length = i - from;
      if (length > 3 * taps && predictor.canTake) {
        predictor.take(pointerTo(samples, from), length);
        clean += length;
      }
      // What fades away after a jump belongs to the click.
      from = max(from, i + (isJump ? taps : 1));
    }
    // Where much stands out, it is the sound that is louder there.
    if (clicks > 1 && clicks < count / 8 && clean > count / 4) predictor.learn(taps, true, 0, noise);
  }

  /** Whether one of the samples last learned from belongs to a click. */
  isClick(index: i32): bool {
    return floatAt(this.errors, index) > this.limit;
  }
}
