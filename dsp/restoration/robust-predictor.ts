import { floatAt, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Predictor } from './predictor';

/** Errors with more than this multiple of the usual power are clicks. Higher: crackle in loud music stays. */
const clickRatio: f64 = 25;
/** Smaller errors are inaudible. */
export const minClickError: f32 = 1e-5;

/**
 * The white noise that is assumed in the sound (see `Predictor.learn`): this share of its power for a gap of one
 * sample, and more with the square of the length, within limits. Sound without highs, as from an MP3 file or resampled
 * from 44.1 kHz, can be predicted almost exactly over a few samples. With as little noise, longer gaps would come out
 * too soft.
 */
const noisePerGap: f64 = 1e-13;
const minNoise: f64 = 1e-11;
const maxNoise: f64 = 1e-8;

/** A linear predictor that learns twice: the second time without the clicks that the first one has found. */
export class RobustPredictor {
  readonly predictor: Predictor;
  private errors: usize;
  private steps: usize;
  private limit: f32 = 0;

  constructor(maxCount: i32, maxTaps: i32) {
    this.predictor = new Predictor(maxCount, maxTaps);
    this.errors = allocateFloats(maxCount);
    this.steps = allocateFloats(maxCount);
  }

  /** Learns from `count` samples, except for a gap from `start` to `end`. */
  learn(samples: usize, count: i32, taps: i32, start: i32, end: i32): void {
    const predictor = this.predictor;
    const gap = <f64>(end - start);
    const noise = Math.min(maxNoise, Math.max(minNoise, noisePerGap * gap * gap));
    predictor.restart();
    predictor.addSegment(samples, start);
    predictor.addSegment(pointerTo(samples, end), count - end);
    predictor.learn(taps, true, 0, noise);
    predictor.writeErrors(samples, count, 0, count, this.errors, this.steps);
    this.limit = <f32>Math.sqrt(clickRatio * predictor.errorPower) + minClickError;

    predictor.restart();
    let clicks = 0;
    let usedSamples = 0;
    let from = 0;
    for (let i = 0; i <= count; i++) {
      const isGap = i >= start && i < end;
      const isJump = i < count && floatAt(this.steps, i) > this.limit;
      if (i < count && !isGap && !isJump && !this.isClick(i)) continue;
      if (!isGap) clicks++;
      const length = i - from;
      if (length > 3 * taps && predictor.canAddSegment) {
        predictor.addSegment(pointerTo(samples, from), length);
        usedSamples += length;
      }
      // The decay after a jump belongs to the click.
      from = max(from, i + (isJump ? taps : 1));
    }
    // Many large errors are no clicks but a louder passage.
    if (clicks > 1 && clicks < count / 8 && usedSamples > count / 4) predictor.learn(taps, true, 0, noise);
  }

  /** Whether a sample belongs to a click. The index counts from the first one last learned from. */
  isClick(index: i32): bool {
    return floatAt(this.errors, index) > this.limit;
  }
}
