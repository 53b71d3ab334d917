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
import { GaussianNoise } from '../kit/gaussian-noise';
import { allocateDoubles, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { ToeplitzSolver } from '../kit/toeplitz';
import { GapExtrapolator } from './gap-extrapolator';
import { RobustPredictor } from './robust-predictor';

/** The samples on each side that the predictor learns from. */
const context = 2048;
const maxTaps = 1024;
const minTaps = 16;
/**
 * The longest gap for `ToeplitzInterpolator`, whose time grows with the square of the length. Longer ones get a
 * `GapExtrapolator`.
 */
const maxSolvedGap = 8192;

/** The shortest gap that gets noise. */
const minNoisyGap = 256;
/** The level beside a gap is measured over as many samples as the gap has, within these limits. */
const minLevelSpan = 512;
const maxLevelSpan = 2048;
/**
 * Noise is added if the tones in a gap have less than this share of the power beside it: beating tones may have less
 * than all. Lower: gaps come out too soft. Higher: tones get noise.
 */
const minToneShare: f64 = 1 / 3;
/** The highest ratio of a sample in the gap to the peak beside it. */
const maxPeakRatio: f32 = 2;
/** The highest gain of the noise over the predictor's usual error. Voices need it: their errors come in pulses. */
const maxNoiseGain: f64 = 4;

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
  if (count <= maxSolvedGap && nearest > minTaps) {
    const interpolator = new ToeplitzInterpolator(count, min(maxTaps, nearest));
    isHealed = interpolator.fill(samples, length, start);
    freeInstance(closeInstance(interpolator));
  } else {
    const extrapolator = new GapExtrapolator(count);
    isHealed = extrapolator.fill(samples, length, start, count);
    freeInstance(closeInstance(extrapolator));
  }
  return isHealed;
}

/**
 * Interpolates a gap like `LeastSquaresInterpolator`, so that tones ring on through it, but faster: without known
 * samples in between, the equations have a Toeplitz matrix. Adds noise with the spectrum of the sound, without which
 * gaps in voices and drums would be too soft.
 */
class ToeplitzInterpolator {
  private robustPredictor: RobustPredictor;
  private solver: ToeplitzSolver;
  private random: GaussianNoise = new GaussianNoise();
  /** The autocorrelation of the predictor's coefficients, for lags to both sides. All rows hold 64-bit floats. */
  private autocorrelation: usize;
  /** The sound around the gap, with zeros in it. Then white noise of the same length. */
  private surroundings: usize;
  private tones: usize;
  private noise: usize;

  constructor(
    private count: i32,
    private taps: i32,
  ) {
    this.robustPredictor = new RobustPredictor(2 * context + count, taps);
    this.solver = new ToeplitzSolver(count);
    this.autocorrelation = allocateDoubles(2 * taps + 1);
    this.surroundings = allocateDoubles(count + 2 * taps);
    this.tones = allocateDoubles(count);
    this.noise = allocateDoubles(count);
  }

  fill(samples: usize, length: i32, start: i32): bool {
    const count = this.count;
    const span = min(maxLevelSpan, max(minLevelSpan, count));
    const end = start + count;
    const first = max(0, start - span);
    const last = min(length, end + span);
    const before = powerOf(samples, first, start);
    const after = powerOf(samples, end, last);
    const peakBeside = max(
      peakOf(pointerTo(samples, first), start - first),
      peakOf(pointerTo(samples, end), last - end),
    );
    const limit = maxPeakRatio * peakBeside;
    // A predictor of high order can overshoot, as in a clipped voice. Then a lower one is tried.
    for (let taps = this.taps; taps >= minTaps; taps >>= 2) {
      if (!this.solve(taps, samples, length, start)) continue;
      const power = dotDoubles(this.tones, this.tones, count) / count;
      const overshoots = power > 2 * max(before, after) || peakOfDoubles(this.tones, count) > limit;
      if (overshoots && taps >> 2 >= minTaps) continue;
      if (count >= minNoisyGap) this.addNoise(before, after);
      for (let i = 0; i < count; i++) {
        setFloat(samples, start + i, clamp(<f32>doubleAt(this.tones, i), -limit, limit));
      }
      return true;
    }
    return false;
  }

  private solve(maxOrder: i32, samples: usize, length: i32, start: i32): bool {
    const count = this.count;
    const end = start + count;
    const first = max(0, start - context);
    const last = min(length, end + context);
    this.robustPredictor.learn(pointerTo(samples, first), last - first, maxOrder, start - first, end - first);
    const predictor = this.robustPredictor.predictor;
    const taps = predictor.taps;

    for (let distance = 0; distance <= taps; distance++) {
      const sum = dotDoubles(
        predictor.coefficients,
        pointerToDouble(predictor.coefficients, distance),
        taps + 1 - distance,
      );
      setDouble(this.autocorrelation, taps - distance, sum);
      setDouble(this.autocorrelation, taps + distance, sum);
    }
    const surroundings = this.surroundings;
    for (let i = 0; i < taps; i++) {
      setDouble(surroundings, i, <f64>floatAt(samples, start - taps + i));
      setDouble(surroundings, taps + count + i, <f64>floatAt(samples, end + i));
    }
    clearDoubles(pointerToDouble(surroundings, taps), count);
    for (let i = 0; i < count; i++) {
      setDouble(
        this.tones,
        i,
        -dotDoubles(this.autocorrelation, pointerToDouble(surroundings, i), 2 * taps + 1),
      );
    }
    for (let i = 0; i < count + taps; i++) setDouble(surroundings, i, this.random.next());
    const deviation = Math.sqrt(predictor.errorPower);
    for (let i = 0; i < count; i++) {
      setDouble(
        this.noise,
        i,
        deviation * dotDoubles(predictor.coefficients, pointerToDouble(surroundings, i), taps + 1),
      );
    }
    // Regularization: the matrix of a pure tone is nearly singular.
    setDouble(this.autocorrelation, taps, doubleAt(this.autocorrelation, taps) * (1 + 1e-11));
    return this.solver.solve(this.autocorrelation, taps, count, this.tones, this.noise);
  }

  /** Adds noise for the power that is missing. Its level changes from that before the gap to that after it. */
  private addNoise(before: f64, after: f64): void {
    if (!(before > 0 && after > 0)) return;
    const step = Math.pow(after / before, 1 / <f64>(this.count + 1));
    let power = before;
    let targetEnergy: f64 = 0;
    for (let i = 0; i < this.count; i++) {
      power *= step;
      targetEnergy += power;
      setDouble(this.noise, i, doubleAt(this.noise, i) * Math.sqrt(power / Math.sqrt(before * after)));
    }
    const missingEnergy = targetEnergy - dotDoubles(this.tones, this.tones, this.count) / minToneShare;
    const noiseEnergy = dotDoubles(this.noise, this.noise, this.count);
    if (missingEnergy <= 0 || !(noiseEnergy > 0)) return;
    addScaledDoubles(
      this.tones,
      this.noise,
      Math.min(maxNoiseGain, Math.sqrt(missingEnergy / noiseEnergy)),
      this.count,
    );
  }
}

function powerOf(samples: usize, start: i32, end: i32): f64 {
  let sum: f64 = 0;
  for (let i = start; i < end; i++) sum += <f64>floatAt(samples, i) * floatAt(samples, i);
  return sum / (end - start);
}
