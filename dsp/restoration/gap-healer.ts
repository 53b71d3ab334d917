import {
  addDoubles,
  clearDoubles,
  dotDoubles,
  doubleAt,
  largestDouble,
  setDouble,
  toDouble,
} from '../kit/doubles';
import { floatAt, largestSize, pointerTo, setFloat } from '../kit/floats';
import { Hiss } from '../kit/hiss';
import { allocateDoubles, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { within } from '../kit/range';
import { ToeplitzSolver } from '../kit/toeplitz';
import { Bridge } from './bridge';
import { CleanPredictor } from './clean-predictor';

/** Samples on each side that tell how the sound goes on. */
const context = 2048;
const mostTaps = 1024;
const fewestTaps = 16;
/** In longer gaps, what is known on one side says little about the other, and the time that it takes grows fast. */
const longestSolved = 8192;

/** Shorter gaps need no noise, and samples that tell how loud the sound beside one is. */
const shortestNoisy = 256;
const leastLevelSpan = 512;
const mostLevelSpan = 2048;
/** Tones may come out at a third of the power around them: they swell and fade against each other. */
const quietest: f64 = 1 / 3;
/** No sample gets more than this many times as high as the highest one beside the gap. */
const highest: f32 = 2;
/** How many times stronger than a predictor's usual errors noise gets: those of a voice come in pulses. */
const mostNoise: f64 = 4;

/**
 * Rebuilds `count` samples from `start` on as well as the sound around them allows, which takes some milliseconds.
 * Answers 0 where there is nothing to build from.
 */
export function rs_heal_gap(samples: usize, length: i32, start: i32, count: i32): i32 {
  if (start < 0 || count <= 0 || start + count > length) return 0;
  return healGap(samples, length, start, count) ? 1 : 0;
}

export function healGap(samples: usize, length: i32, start: i32, count: i32): bool {
  openInstance();
  const nearest = min(start, length - start - count);
  let isHealed = false;
  if (count <= longestSolved && nearest > fewestTaps) {
    const healer = new GapHealer(count, min(mostTaps, nearest));
    isHealed = healer.fill(samples, length, start);
    freeInstance(closeInstance(healer));
  } else {
    const bridge = new Bridge(count);
    isHealed = bridge.build(samples, length, start, count);
    freeInstance(closeInstance(bridge));
  }
  return isHealed;
}

/**
 * Finds what leaves a predictor the smallest errors in and beside a gap, so that all that rings goes on through it. What
 * no predictor can tell is made up as noise of its colour: without it, gaps in voices and drums come out too soft.
 */
class GapHealer {
  private clean: CleanPredictor;
  private solver: ToeplitzSolver;
  private hiss: Hiss = new Hiss();
  /** All rows hold 64-bit floats. The factors of the equations, by distance, and again on the other side of 0. */
  private factors: usize;
  /** The sound around the gap, and nothing within; then noise that is as long. */
  private around: usize;
  private expected: usize;
  private noise: usize;

  constructor(
    private count: i32,
    private taps: i32,
  ) {
    this.clean = new CleanPredictor(2 * context + count, taps);
    this.solver = new ToeplitzSolver(count);
    this.factors = allocateDoubles(2 * taps + 1);
    this.around = allocateDoubles(count + 2 * taps);
    this.expected = allocateDoubles(count);
    this.noise = allocateDoubles(count);
  }

  fill(samples: usize, length: i32, start: i32): bool {
    const count = this.count;
    const span = min(mostLevelSpan, max(leastLevelSpan, count));
    const end = start + count;
    const first = max(0, start - span);
    const last = min(length, end + span);
    const before = powerOf(samples, first, start);
    const behind = powerOf(samples, end, last);
    const loudest = max(
      largestSize(pointerTo(samples, first), start - first),
      largestSize(pointerTo(samples, end), last - end),
    );
    const limit = highest * loudest;
    // With many taps the way can lead far out before it comes back, as in a clipped voice; with fewer it is plainer.
    for (let taps = this.taps; taps >= fewestTaps; taps >>= 2) {
      if (!this.solve(taps, samples, length, start)) continue;
      const power = dotDoubles(this.expected, this.expected, count) / count;
      const swells = power > 2 * max(before, behind) || largestDouble(this.expected, count) > limit;
      if (swells && taps >> 2 >= fewestTaps) continue;
      if (count >= shortestNoisy) this.addNoise(before, behind);
      for (let i = 0; i < count; i++) {
        setFloat(samples, start + i, within(<f32>doubleAt(this.expected, i), -limit, limit));
      }
      return true;
    }
    return false;
  }

  private solve(most: i32, samples: usize, length: i32, start: i32): bool {
    const count = this.count;
    const end = start + count;
    const first = max(0, start - context);
    const last = min(length, end + context);
    this.clean.learn(pointerTo(samples, first), last - first, most, start - first, end - first);
    const predictor = this.clean.predictor;
    const taps = predictor.taps;

    for (let distance = 0; distance <= taps; distance++) {
      const factor = dotDoubles(
        predictor.factors,
        toDouble(predictor.factors, distance),
        taps + 1 - distance,
      );
      setDouble(this.factors, taps - distance, factor);
      setDouble(this.factors, taps + distance, factor);
    }
    const around = this.around;
    for (let i = 0; i < taps; i++) {
      setDouble(around, i, <f64>floatAt(samples, start - taps + i));
      setDouble(around, taps + count + i, <f64>floatAt(samples, end + i));
    }
    clearDoubles(toDouble(around, taps), count);
    for (let i = 0; i < count; i++) {
      setDouble(this.expected, i, -dotDoubles(this.factors, toDouble(around, i), 2 * taps + 1));
    }
    for (let i = 0; i < count + taps; i++) setDouble(around, i, this.hiss.next());
    const strength = Math.sqrt(predictor.errorPower);
    for (let i = 0; i < count; i++) {
      setDouble(this.noise, i, strength * dotDoubles(predictor.factors, toDouble(around, i), taps + 1));
    }
    // A pure tone leaves nothing to divide by.
    setDouble(this.factors, taps, doubleAt(this.factors, taps) * (1 + 1e-11));
    return this.solver.solve(this.factors, taps, count, this.expected, this.noise);
  }

  /** Makes up for what is missing to the powers on both sides, and follows them. */
  private addNoise(before: f64, behind: f64): void {
    if (!(before > 0 && behind > 0)) return;
    const step = Math.pow(behind / before, 1 / <f64>(this.count + 1));
    let power = before;
    let wanted: f64 = 0;
    for (let i = 0; i < this.count; i++) {
      power *= step;
      wanted += power;
      setDouble(this.noise, i, doubleAt(this.noise, i) * Math.sqrt(power / Math.sqrt(before * behind)));
    }
    const missing = wanted - dotDoubles(this.expected, this.expected, this.count) / quietest;
    const made = dotDoubles(this.noise, this.noise, this.count);
    if (missing <= 0 || !(made > 0)) return;
    addDoubles(this.expected, this.noise, Math.min(mostNoise, Math.sqrt(missing / made)), this.count);
  }
}

function powerOf(samples: usize, start: i32, end: i32): f64 {
  let sum: f64 = 0;
  for (let i = start; i < end; i++) sum += <f64>floatAt(samples, i) * floatAt(samples, i);
  return sum / (end - start);
}
