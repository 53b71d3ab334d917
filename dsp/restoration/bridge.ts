import { doubleAt, setDouble, toDouble } from '../kit/doubles';
import { floatAt, largestSize, pointerTo, setFloat } from '../kit/floats';
import { Hiss } from '../kit/hiss';
import { allocateDoubles, allocateFloats } from '../kit/memory';
import { Predictor } from './predictor';

/** Samples on each side that tell how the sound goes on. */
const context = 4096;
const mostTaps = 512;
const fewestTaps = 8;
const fewestSamples = 24;
/**
 * The share of noise that all sound counts as having. Above 5 kHz, strings in a quiet hall are 80 dB softer than below:
 * with more, a puff of hiss would stand in the place of a cough.
 */
const leastNoise: f64 = 1e-9;
/** Samples that tell how loud the sound is, and how many times what fades from it is raised at most. */
const levelSpan = 1024;
const mostRaise: f64 = 8;

/**
 * Leads the sound across a long gap: what rings goes on from both sides, and what is noise is made anew, as loud and of
 * the same colour. Costs the same for each sample of the gap.
 */
export class Bridge {
  private predictor: Predictor = new Predictor(context, mostTaps);
  private context: usize = allocateFloats(context);
  /** The factors for the samples before the one in question, the oldest first, as 64-bit floats. */
  private factors: usize = allocateDoubles(mostTaps + 1);
  /** What goes on from one side, and the noise on top of it, as 64-bit floats. */
  private tones: usize;
  private noise: usize;
  private hiss: Hiss = new Hiss();

  constructor(private longest: i32) {
    this.tones = allocateDoubles(longest + mostTaps + 2);
    this.noise = allocateDoubles(longest + mostTaps + 2);
  }

  /** Writes `count` samples in place of those from `start` on. Answers false where there are none on either side. */
  build(samples: usize, length: i32, start: i32, count: i32): bool {
    const end = start + count;
    const before = min(start, context);
    const behind = min(length - end, context);
    const isOpenLeft = saysNothing(pointerTo(samples, start - before), before);
    const isOpenRight = saysNothing(pointerTo(samples, end), behind);
    if (max(before, behind) < fewestSamples || count > this.longest) return false;

    memory.fill(pointerTo(samples, start), 0, (<usize>count) << 2);
    if (!isOpenLeft) {
      memory.copy(this.context, pointerTo(samples, start - before), (<usize>before) << 2);
      this.extend(before, count);
      this.add(pointerTo(samples, start), 4, count, isOpenRight);
    }
    if (!isOpenRight) {
      for (let i = 0; i < behind; i++) setFloat(this.context, behind - 1 - i, floatAt(samples, end + i));
      this.extend(behind, count);
      this.add(pointerTo(samples, end - 1), -4, count, isOpenLeft);
    }
    return true;
  }

  /** Goes on from the `known` samples of the context. */
  private extend(known: i32, count: i32): void {
    // With many taps the way can lead far out before it comes back; with fewer it is plainer.
    const limit = 1.5 * <f64>largestSize(this.context, known);
    let taps = mostTaps;
    while (this.extendWith(taps, known, count) > limit && taps > fewestTaps) taps >>= 2;
    this.holdLevel(known, count);
  }

  /** Answers how far out it comes. */
  private extendWith(most: i32, known: i32, count: i32): f64 {
    const predictor = this.predictor;
    predictor.restart();
    predictor.take(this.context, known);
    predictor.learn(most, true, leastNoise);
    const taps = predictor.taps;
    for (let i = 0; i < taps; i++) {
      setDouble(this.factors, i, doubleAt(predictor.factors, taps - i));
      setDouble(this.tones, i, <f64>floatAt(this.context, known - taps + i));
      setDouble(this.noise, i, 0);
    }
    const strength = Math.sqrt(predictor.errorPower);
    let largest: f64 = 0;
    for (let i = 0; i < count; i++) {
      const noise = strength * this.hiss.next();
      largest = Math.max(largest, Math.abs(this.predict(i, taps, noise)));
    }
    return largest;
  }

  /** Writes what follows `taps` samples, tones and noise at once, which takes two thirds of the time. Answers their sum. */
  private predict(first: i32, taps: i32, fresh: f64): f64 {
    const tones = toDouble(this.tones, first);
    const noise = toDouble(this.noise, first);
    const row = toDouble(0, taps);
    let toneSums = f64x2.splat(0);
    let noiseSums = f64x2.splat(0);
    let at: usize = 0;
    for (; at + 16 <= row; at += 16) {
      const factors = v128.load(this.factors + at);
      toneSums = f64x2.add(toneSums, f64x2.mul(factors, v128.load(tones + at)));
      noiseSums = f64x2.add(noiseSums, f64x2.mul(factors, v128.load(noise + at)));
    }
    let toneSum = f64x2.extract_lane(toneSums, 0) + f64x2.extract_lane(toneSums, 1);
    let noiseSum = f64x2.extract_lane(noiseSums, 0) + f64x2.extract_lane(noiseSums, 1);
    if (at < row) {
      toneSum += load<f64>(this.factors + at) * load<f64>(tones + at);
      noiseSum += load<f64>(this.factors + at) * load<f64>(noise + at);
    }
    setDouble(tones, taps, -toneSum);
    setDouble(noise, taps, fresh - noiseSum);
    return fresh - noiseSum - toneSum;
  }

  /** Voices and struck notes change too fast to ring on by themselves: what fades is raised to where the sound was. */
  private holdLevel(known: i32, count: i32): void {
    const heard = min(known, levelSpan);
    let level: f64 = 0;
    for (let i = known - heard; i < known; i++)
      level += <f64>floatAt(this.context, i) * floatAt(this.context, i);
    level /= heard;
    let power = level;
    const taps = this.predictor.taps;
    for (let i = taps; i < taps + count; i++) {
      const tone = doubleAt(this.tones, i);
      const noise = doubleAt(this.noise, i);
      power += ((tone + noise) * (tone + noise) - power) / (levelSpan / 2);
      const gain = Math.min(mostRaise, Math.sqrt(Math.max(1, level / power)));
      setDouble(this.tones, i, gain * tone);
      setDouble(this.noise, i, gain * noise);
    }
  }

  /** Adds what goes on, fading out towards the other side unless that is open. */
  private add(target: usize, step: isize, count: i32, isOpen: bool): void {
    const taps = this.predictor.taps;
    for (let i = 0; i < count; i++) {
      const tone = doubleAt(this.tones, taps + i);
      const noise = doubleAt(this.noise, taps + i);
      const share = isOpen ? 1 : Math.cos((0.5 * Math.PI * (i + 1)) / (count + 1));
      // Tones of both sides are the same and add up by level, noise adds up by power.
      store<f32>(target, load<f32>(target) + <f32>(share * share * tone + share * noise));
      target += step;
    }
  }
}

/** Whether a side is too short to learn from, or silent as before the beginning of a file. */
function saysNothing(samples: usize, count: i32): bool {
  return count < fewestSamples || largestSize(samples, count) == 0;
}
