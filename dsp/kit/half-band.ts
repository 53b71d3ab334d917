import { pointerTo, setFloat } from './floats';
import { History } from './history';
import { interpolationLowpass } from './lowpass';
import { allocateFloats } from './memory';

/** Doubles a channel's sample rate by a half-band FIR filter. */
export class HalfBandUpsampler {
  private history: History;
  private weights: usize;

  /**
   * Interpolates each new sample from `halfWidth` old ones on either side, which is also the latency. Images are
   * attenuated by `attenuation` dB. The more, the wider the transition band.
   */
  constructor(
    readonly halfWidth: i32,
    attenuation: f64,
    maxCount: i32,
  ) {
    this.history = new History(2 * halfWidth, maxCount);
    this.weights = halfBandWeights(halfWidth, attenuation);
  }

  clear(): void {
    this.history.clear();
  }

  /** Writes `2 * count` samples, and may overwrite the eight after them. */
  process(samples: usize, target: usize, count: i32): void {
    const latest = this.history.advance(count);
    memory.copy(latest, samples, pointerTo(0, count));
    const end = pointerTo(latest, count);
    const middle = pointerTo(0, this.halfWidth);
    for (let newest = latest; newest < end; newest += 16, target += 32) {
      const center = newest - middle;
      const interpolated = convolve(center, center + 4, this.weights, this.halfWidth);
      const original = v128.load(center);
      v128.store(target, v128.shuffle<f32>(original, interpolated, 0, 4, 1, 5));
      v128.store(target, v128.shuffle<f32>(original, interpolated, 2, 6, 3, 7), 16);
    }
  }
}

/** Halves a channel's sample rate by a half-band FIR filter. */
export class HalfBandDownsampler {
  private evens: History;
  private odds: History;
  private weights: usize;

  /** The latency is `halfWidth - 1` samples of the lower rate. */
  constructor(
    readonly halfWidth: i32,
    attenuation: f64,
    maxCount: i32,
  ) {
    this.evens = new History(2 * halfWidth, maxCount);
    this.odds = new History(2 * halfWidth, maxCount);
    this.weights = halfBandWeights(halfWidth, attenuation);
  }

  clear(): void {
    this.evens.clear();
    this.odds.clear();
  }

  /** Reads `2 * count` samples and writes `count`, and may overwrite the four after them. */
  process(samples: usize, target: usize, count: i32): void {
    const half = f32x4.splat(0.5);
    let even = this.evens.advance(count);
    let odd = this.odds.advance(count);
    for (let i = 0; i < count; i++, samples += 8) {
      setFloat(even, i, load<f32>(samples));
      setFloat(odd, i, load<f32>(samples, 4));
    }
    const end = pointerTo(odd, count);
    const middle = pointerTo(0, this.halfWidth - 1);
    for (; odd < end; odd += 16, even += 16, target += 16) {
      const center = odd - middle;
      const around = convolve(center - 4, center, this.weights, this.halfWidth);
      v128.store(target, f32x4.mul(half, f32x4.add(v128.load(even - middle), around)));
    }
  }
}

/** Applies a symmetric FIR filter to four successive samples: pairs outwards from `before` and `after`. */
function convolve(before: usize, after: usize, weights: usize, halfWidth: i32): v128 {
  let sum = f32x4.splat(0);
  for (const end = pointerTo(weights, halfWidth); weights < end; weights += 4, before -= 4, after += 4) {
    const pair = f32x4.add(v128.load(before), v128.load(after));
    sum = f32x4.add(sum, f32x4.mul(pair, v128.load32_splat(weights)));
  }
  return sum;
}

function halfBandWeights(halfWidth: i32, attenuation: f64): usize {
  const weights = allocateFloats(halfWidth);
  const filter = interpolationLowpass(halfWidth, attenuation);
  let total: f64 = 0;
  for (let i = 0; i < halfWidth; i++) total += 2 * filter.at(i + 0.5);
  for (let i = 0; i < halfWidth; i++) setFloat(weights, i, <f32>(filter.at(i + 0.5) / total));
  return weights;
}
