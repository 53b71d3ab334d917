import { doubleAt, pointerToDouble, setDouble } from '../kit/doubles';
import { floatAt, peakOf, pointerTo, setFloat } from '../kit/floats';
import { GaussianNoise } from '../kit/gaussian-noise';
import { allocateDoubles, allocateFloats } from '../kit/memory';
import { Predictor } from './predictor';

/** The samples on each side that the predictor learns from. */
const context = 4096;
const maxTaps = 512;
const minTaps = 8;
const minSamples = 24;
/**
 * The regularization of the predictor. Higher: audible hiss in the gap where a cough is taken out of quiet strings,
 * which are 80 dB softer above 5 kHz than below.
 */
const regularization: f64 = 1e-9;
/** The samples over which the level is measured, and the highest gain that maintains it in the gap. */
const levelSpan = 1024;
const maxGain: f64 = 8;

/**
 * Fills a long gap by linear prediction: extrapolates the sound from both sides and crossfades. Tones ring on, and
 * noise is synthesized with the same level and spectrum. Takes linear time.
 */
export class GapExtrapolator {
  private predictor: Predictor = new Predictor(context, maxTaps);
  private context: usize = allocateFloats(context);
  /** The coefficients of the predictor, that of the oldest sample first, as 64-bit floats. */
  private coefficients: usize = allocateDoubles(maxTaps + 1);
  /** The extrapolated tones of one side, and the synthesized noise, as 64-bit floats. */
  private tones: usize;
  private noise: usize;
  private random: GaussianNoise = new GaussianNoise();

  constructor(private maxGap: i32) {
    this.tones = allocateDoubles(maxGap + maxTaps + 2);
    this.noise = allocateDoubles(maxGap + maxTaps + 2);
  }

  /** Replaces `count` samples from `start` on. Returns false if both sides are too short to learn from. */
  fill(samples: usize, length: i32, start: i32, count: i32): bool {
    const end = start + count;
    const before = min(start, context);
    const after = min(length - end, context);
    const levelBefore = min(before, levelSpan);
    const isLeftUnusable = isUnusable(pointerTo(samples, start - levelBefore), levelBefore);
    const isRightUnusable = isUnusable(pointerTo(samples, end), min(after, levelSpan));
    if (max(before, after) < minSamples || count > this.maxGap) return false;

    memory.fill(pointerTo(samples, start), 0, (<usize>count) << 2);
    if (!isLeftUnusable) {
      memory.copy(this.context, pointerTo(samples, start - before), (<usize>before) << 2);
      this.extrapolate(before, count);
      this.add(pointerTo(samples, start), 4, count, isRightUnusable);
    }
    if (!isRightUnusable) {
      for (let i = 0; i < after; i++) setFloat(this.context, after - 1 - i, floatAt(samples, end + i));
      this.extrapolate(after, count);
      this.add(pointerTo(samples, end - 1), -4, count, isLeftUnusable);
    }
    return true;
  }

  /** Extrapolates `count` samples from the `known` ones of the context. */
  private extrapolate(known: i32, count: i32): void {
    // A predictor of high order can overshoot. Then a lower one is tried.
    const limit = 1.5 * <f64>peakOf(this.context, known);
    let taps = maxTaps;
    while (this.extrapolateWith(taps, known, count) > limit && taps > minTaps) taps >>= 2;
    this.maintainLevel(known, count);
  }

  /** Extrapolates with a predictor of an order of at most `maxOrder`. Returns the peak. */
  private extrapolateWith(maxOrder: i32, known: i32, count: i32): f64 {
    const predictor = this.predictor;
    predictor.restart();
    predictor.addSegment(this.context, known);
    predictor.learn(maxOrder, true, regularization);
    const taps = predictor.taps;
    for (let i = 0; i < taps; i++) {
      setDouble(this.coefficients, i, doubleAt(predictor.coefficients, taps - i));
      setDouble(this.tones, i, <f64>floatAt(this.context, known - taps + i));
      setDouble(this.noise, i, 0);
    }
    const deviation = Math.sqrt(predictor.errorPower);
    let peak: f64 = 0;
    for (let i = 0; i < count; i++) {
      const noise = deviation * this.random.next();
      peak = Math.max(peak, Math.abs(this.predict(i, taps, noise)));
    }
    return peak;
  }

  /**
   * Predicts the next sample of the tones and of the noise. Returns their sum. One loop for both takes two thirds of
   * the time of two loops.
   */
  private predict(first: i32, taps: i32, excitation: f64): f64 {
    const tones = pointerToDouble(this.tones, first);
    const noise = pointerToDouble(this.noise, first);
    const row = pointerToDouble(0, taps);
    let toneSums = f64x2.splat(0);
    let noiseSums = f64x2.splat(0);
    let at: usize = 0;
    for (; at + 16 <= row; at += 16) {
      const coefficients = v128.load(this.coefficients + at);
      toneSums = f64x2.add(toneSums, f64x2.mul(coefficients, v128.load(tones + at)));
      noiseSums = f64x2.add(noiseSums, f64x2.mul(coefficients, v128.load(noise + at)));
    }
    let toneSum = f64x2.extract_lane(toneSums, 0) + f64x2.extract_lane(toneSums, 1);
    let noiseSum = f64x2.extract_lane(noiseSums, 0) + f64x2.extract_lane(noiseSums, 1);
    if (at < row) {
      toneSum += load<f64>(this.coefficients + at) * load<f64>(tones + at);
      noiseSum += load<f64>(this.coefficients + at) * load<f64>(noise + at);
    }
    setDouble(tones, taps, -toneSum);
    setDouble(noise, taps, excitation - noiseSum);
    return excitation - noiseSum - toneSum;
  }

  /** Maintains the level of the sound before the gap: extrapolated voices and struck notes would fade too soon. */
  private maintainLevel(known: i32, count: i32): void {
    const span = min(known, levelSpan);
    let level: f64 = 0;
    for (let i = known - span; i < known; i++)
      level += <f64>floatAt(this.context, i) * floatAt(this.context, i);
    level /= span;
    let power = level;
    const taps = this.predictor.taps;
    for (let i = taps; i < taps + count; i++) {
      const tone = doubleAt(this.tones, i);
      const noise = doubleAt(this.noise, i);
      power += ((tone + noise) * (tone + noise) - power) / (levelSpan / 2);
      const gain = Math.min(maxGain, Math.sqrt(Math.max(1, level / power)));
      setDouble(this.tones, i, gain * tone);
      setDouble(this.noise, i, gain * noise);
    }
  }

  /** Adds the extrapolation of one side. It fades out towards the other side, unless that is unusable. */
  private add(target: usize, step: isize, count: i32, isOnlySide: bool): void {
    const taps = this.predictor.taps;
    for (let i = 0; i < count; i++) {
      const tone = doubleAt(this.tones, taps + i);
      const noise = doubleAt(this.noise, taps + i);
      const gain = isOnlySide ? 1 : Math.cos((0.5 * Math.PI * (i + 1)) / (count + 1));
      // Tones are the same from both sides and get an equal-gain crossfade, noise gets an equal-power one.
      store<f32>(target, load<f32>(target) + <f32>(gain * gain * tone + gain * noise));
      target += step;
    }
  }
}

/** Whether a side is too short to learn from, or silent next to the gap, so that there is no level to maintain. */
function isUnusable(samples: usize, count: i32): bool {
  return count < minSamples || peakOf(samples, count) == 0;
}
