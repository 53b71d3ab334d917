import { copyFloats, floatAt, pointerTo, setFloat, sumLanes } from './floats';
import { History } from './history';
import { Lowpass } from './lowpass';
import { allocateFloats } from './memory';

/** The number of taps on each side of the interpolation, which is also the shortest delay. */
export const fractionalDelayHalfWidth = 24;
const taps = 2 * fractionalDelayHalfWidth;

/** The number of fractional delays in the table. Weights in between are interpolated. */
const phaseCount = 128;

const changeSeconds: f32 = 0.02;
/** Changes of the delay by more than this, in samples, are crossfaded. Smaller ones are ramps. */
const maxRamp: f32 = 2;

/** The table of interpolation weights for fractional delays. Several delays can share it. */
export class FractionalDelayWeights {
  private rows: usize = allocateFloats((phaseCount + 1) * taps);

  constructor() {
    const lowpass = new Lowpass(0.45, 0.55, 76);
    for (let step = 0; step <= phaseCount; step++) {
      for (let tap = 0; tap < taps; tap++) {
        const time = <f64>(tap - fractionalDelayHalfWidth + 1) - <f64>step / phaseCount;
        setFloat(this.rows, step * taps + tap, <f32>lowpass.at(time));
      }
    }
  }

  /** Writes the weights for a position from 0 to 1 between two samples. */
  write(row: usize, fraction: f32): void {
    const position = fraction * <f32>phaseCount;
    const step = min(phaseCount - 1, <i32>position);
    const blend = f32x4.splat(position - <f32>step);
    const first = pointerTo(this.rows, step * taps);
    for (let at: usize = 0; at < 4 * taps; at += 16) {
      const low = v128.load(first + at);
      const high = v128.load(first + at + 4 * taps);
      v128.store(row + at, f32x4.add(low, f32x4.mul(blend, f32x4.sub(high, low))));
    }
  }
}

/**
 * Delays a channel by a fractional number of samples, with linear phase. Whole numbers leave the samples unchanged. A
 * new delay takes effect within 20 ms.
 */
export class FractionalDelay {
  private history: History;
  private row: usize = allocateFloats(taps);
  private from: f32 = 0;
  private to: f32 = 0;
  /** The progress of the change to a new delay, from 0 to 1. */
  private progress: f32 = 1;
  private progressStep: f32;

  constructor(
    rate: f32,
    private weights: FractionalDelayWeights,
    maxDelay: i32,
    maxFrames: i32,
  ) {
    this.history = new History(maxDelay + fractionalDelayHalfWidth, maxFrames);
    this.progressStep = 1 / (rate * changeSeconds);
  }

  restart(delay: f32): void {
    this.to = delay;
    this.progress = 1;
    this.history.clear();
  }

  /** Starts the change to another delay, unless one is in progress. */
  setDelay(delay: f32): void {
    if (this.progress < 1 || delay == this.to) return;
    this.from = this.to;
    this.to = delay;
    this.progress = 0;
  }

  process(samples: usize, count: i32): void {
    const latest = this.history.advance(count);
    copyFloats(latest, samples, count);
    let i = 0;
    if (this.progress < 1) {
      const fades = abs(this.to - this.from) > maxRamp;
      for (; i < count && this.progress < 1; i++) {
        this.progress = min<f32>(1, this.progress + this.progressStep);
        const pointer = pointerTo(latest, i);
        if (fades) {
          const before = this.prepareWeights(pointer, this.from);
          const old = this.interpolate(before);
          const now = this.interpolate(this.prepareWeights(pointer, this.to));
          setFloat(samples, i, old + this.progress * (now - old));
        } else {
          setFloat(
            samples,
            i,
            this.interpolate(this.prepareWeights(pointer, this.from + this.progress * (this.to - this.from))),
          );
        }
      }
      if (i == count) return;
    }
    let pointer = pointerTo(latest, i);
    const whole = <i32>this.to;
    if (this.to == <f32>whole)
      return copyFloats(pointerTo(samples, i), pointer - pointerTo(0, whole), count - i);
    pointer = this.prepareWeights(pointer, this.to);
    for (; i < count; i++, pointer += 4) setFloat(samples, i, this.interpolate(pointer));
  }

  /** Prepares the weights for a delay, and returns the address of the first sample that they apply to. */
  private prepareWeights(sample: usize, delay: f32): usize {
    const whole = <i32>ceil(delay);
    this.weights.write(this.row, <f32>whole - delay);
    return sample - pointerTo(0, whole + fractionalDelayHalfWidth - 1);
  }

  private interpolate(first: usize): f32 {
    let sum = f32x4.splat(0);
    for (let at: usize = 0; at < 4 * taps; at += 16) {
      sum = f32x4.add(sum, f32x4.mul(v128.load(first + at), v128.load(this.row + at)));
    }
    return sumLanes(sum);
  }
}
