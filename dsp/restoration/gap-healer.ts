import { clamp } from '../kit/clamp';
import {
  addScaledDoubles,
  clearDoubles,
  dotDoubles,
  doubleAt,
  peakOfDoubles,
  pointerToDouble,
  setDouble,
} from '../kit/doubles';
import { floatAt, peakOf, pointerTo, setFloat } from '../kit/floats';
import { Hiss } from '../kit/hiss';
import { allocateDoubles, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { ToeplitzSolver } from '../kit/toeplitz';
import { Bridge } from './bridge';
import { CleanPredictor } from './clean-predictor';

/** The samples on each side that the predictor learns from. */
const context = 2048;
const mostTaps = 1024;
const fewestTaps = 16;
/** The longest gap for `GapHealer`, whose time grows with the square of the length. Longer ones get a `Bridge`. */
const longestSolved = 8192;

/** The shortest gap that gets noise. */
const shortestNoisy = 256;
/** The level beside a gap is measured over as many samples as the gap has, within these limits. */
const leastLevelSpan = 512;
const mostLevelSpan = 2048;
/**
 * Noise is added if the tones in a gap have less than this share of the power beside it: beating tones may have less
 * than all. Lower: gaps come out too soft. Higher: tones get noise.
 */
const quietest: f64 = 1 / 3;
/** The highest ratio of a sample in the gap to the peak beside it. */
const highest: f32 = 2;
/** The highest gain of the noise over the predictor's usual error. Voices need it: their errors come in pulses. */
const mostNoise: f64 = 4;

/**
 * Rebuilds `count` samples from `start` on by the best method, which takes some milliseconds. Returns 0 if there is too
 * little sound around them.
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
 * Interpolates a gap like `GapFiller`, so that tones ring on through it, but faster: without known samples in between,
 * the equations have a Toeplitz matrix. Adds noise with the spectrum of the sound, without which gaps in voices and
 * drums would be too soft.
 */
class GapHealer {
  private clean: CleanPredictor;
  private solver: ToeplitzSolver;
  private hiss: Hiss = new Hiss();
  /** The autocorrelation of the predictor's coefficients, for lags to both sides. All rows hold 64-bit floats. */
  private factors: usize;
  /** The sound around the gap, with zeros in it. Then white noise of the same length. */
  private around: usize;
  private tones: usize;
  private noise: usize;

  constructor(
    private count: i32,
    private taps: i32,
  ) {
    this.clean = new CleanPredictor(2 * context + count, taps);
    this.solver = new ToeplitzSolver(count);
    this.factors = allocateDoubles(2 * taps + 1);
    this.around = allocateDoubles(count + 2 * taps);
    this.tones = allocateDoubles(count);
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
      peakOf(pointerTo(samples, first), start - first),
      peakOf(pointerTo(samples, end), last - end),
    );
    const limit = highest * loudest;
    // A predictor of high order can overshoot, as in a clipped voice. Then a lower one is tried.
    for (let taps = this.taps; taps >= fewestTaps; taps >>= 2) {
      if (!this.solve(taps, samples, length, start)) continue;
      const power = dotDoubles(this.tones, this.tones, count) / count;
      const overshoots = power > 2 * max(before, behind) || peakOfDoubles(this.tones, count) > limit;
      if (overshoots && taps >> 2 >= fewestTaps) continue;
      if (count >= shortestNoisy) this.addNoise(before, behind);
      for (let i = 0; i < count; i++) {
        setFloat(samples, start + i, clamp(<f32>doubleAt(this.tones, i), -limit, limit));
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
        pointerToDouble(predictor.factors, distance),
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
    clearDoubles(pointerToDouble(around, taps), count);
    for (let i = 0; i < count; i++) {
      setDouble(this.tones, i, -dotDoubles(this.factors, pointerToDouble(around, i), 2 * taps + 1));
    }
    for (let i = 0; i < count + taps; i++) setDouble(around, i, this.hiss.next());
    const strength = Math.sqrt(predictor.errorPower);
    for (let i = 0; i < count; i++) {
      setDouble(
        this.noise,
        i,
        strength * dotDoubles(predictor.factors, pointerToDouble(around, i), taps + 1),
      );
    }
    // Regularization: the matrix of a pure tone is nearly singular.
    setDouble(this.factors, taps, doubleAt(this.factors, taps) * (1 + 1e-11));
    return this.solver.solve(this.factors, taps, count, this.tones, this.noise);
  }

  /** Adds noise for the power that is missing. Its level goes from that before the gap to that behind it. */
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
    const missing = wanted - dotDoubles(this.tones, this.tones, this.count) / quietest;
    const made = dotDoubles(this.noise, this.noise, this.count);
    if (missing <= 0 || !(made > 0)) return;
    addScaledDoubles(this.tones, this.noise, Math.min(mostNoise, Math.sqrt(missing / made)), this.count);
  }
}

function powerOf(samples: usize, start: i32, end: i32): f64 {
  let sum: f64 = 0;
  for (let i = start; i < end; i++) sum += <f64>floatAt(samples, i) * floatAt(samples, i);
  return sum / (end - start);
}
