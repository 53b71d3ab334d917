import { pointerTo, setFloat } from '../kit/floats';
import { interpolationTable } from '../kit/lowpass';
import { allocateFloats, release } from '../kit/memory';
import { dotProductOfFours } from './correlation';
import { StreamBuffer } from './stream-buffer';

/** The number of phases of the polyphase filter. Weights between two phases are interpolated. */
const phaseCount = 512;

/** The relative change of speed at which the filter is computed again: a thirtieth of a semitone. */
const speedTolerance = 0.002;

/** Output frames that are resampled at a constant speed. */
export const segmentFrames = 16;

/**
 * Resamples at a variable speed by a windowed sinc. At higher speeds, its cutoff frequency falls, which prevents
 * aliasing.
 */
export class VariableResampler {
  /** The right half of the impulse response, with `phaseCount` points per sample. */
  private filter: usize;
  /** A row of weights for each phase. */
  private phases: usize = 0;
  private taps: i32 = 0;
  private tapsBefore: i32 = 0;
  /** The speed that the phases were computed for, at least 1. 0: not yet. */
  private designSpeed: f64 = 0;
  private weights: usize = 0;
  private samples: usize = 0;
  private capacity: i32 = 0;

  /** With more samples on each side, the filter is steeper and leaves less aliasing. */
  constructor(readonly halfWidth: i32) {
    const attenuation: f64 = halfWidth < 8 ? 50 : halfWidth < 16 ? 70 : 100;
    this.filter = interpolationTable(halfWidth, attenuation, phaseCount);
  }

  /** The number of samples that are read on each side of a position at a given speed. */
  halfWidthAt(speed: f64): f64 {
    return <f64>this.halfWidth * Math.max(1, speed) + 8;
  }

  /**
   * Writes up to `segmentFrames` samples of each channel, from `position` on at a constant speed. Needs an open
   * instance.
   */
  read(buffer: StreamBuffer, position: f64, speed: f64, out: usize, stride: usize, count: i32): void {
    const first = <i64>Math.floor(position);
    if (speed == 1 && position == <f64>first) {
      for (let channel = 0; channel < buffer.channels; channel++) {
        buffer.copy(out + <usize>channel * stride, channel, first, count);
      }
      return;
    }
    const filterSpeed = Math.max(1, speed);
    if (Math.abs(filterSpeed / this.designSpeed - 1) > speedTolerance) this.updatePhases(filterSpeed);
    const span = this.taps + <i32>(speed * count) + 4;
    if (span > this.capacity) this.grow(span);
    const start = position - <f64>first;
    for (let channel = 0; channel < buffer.channels; channel++) {
      buffer.copy(pointerTo(this.samples, channel * this.capacity), channel, first - this.tapsBefore, span);
    }
    const end = pointerTo(this.weights, this.taps);
    for (let i = 0; i < count; i++) {
      const at = start + speed * i;
      const whole = <i32>at;
      this.interpolateWeights(at - whole);
      for (let channel = 0; channel < buffer.channels; channel++) {
        const samples = pointerTo(this.samples, channel * this.capacity + whole);
        setFloat(out + <usize>channel * stride, i, dotProductOfFours(samples, this.weights, end));
      }
    }
  }

  /** Interpolates the weights for a position between two samples. */
  private interpolateWeights(fraction: f64): void {
    const at = fraction * phaseCount;
    const row = <i32>at;
    const blend = f32x4.splat(<f32>(at - row));
    let lower = pointerTo(this.phases, row * this.taps);
    const next = pointerTo(0, this.taps);
    for (let weight = this.weights, end = weight + next; weight < end; weight += 16, lower += 16) {
      const low = v128.load(lower);
      v128.store(weight, f32x4.add(low, f32x4.mul(blend, f32x4.sub(v128.load(lower + next), low))));
    }
  }

  /** Computes the phases for a speed of at least 1. */
  private updatePhases(speed: f64): void {
    this.designSpeed = speed;
    this.tapsBefore = <i32>(speed * this.halfWidth);
    const taps = (2 * this.tapsBefore + 5) & ~3;
    if (taps != this.taps) {
      release(this.phases);
      release(this.weights);
      this.taps = taps;
      this.phases = allocateFloats((phaseCount + 1) * taps);
      this.weights = allocateFloats(taps);
    }
    const last = <f32>(this.halfWidth * phaseCount);
    const scale = <f32>(1 / speed);
    for (let row = 0, weight = this.phases; row <= phaseCount; row++) {
      for (let tap = 0; tap < taps; tap++, weight += 4) {
        const at = min(last, abs(<f32>((tap - this.tapsBefore) * phaseCount - row)) * scale);
        const point = pointerTo(this.filter, <i32>at);
        const value = load<f32>(point);
        store<f32>(weight, (value + (load<f32>(point, 4) - value) * (at - floor(at))) * scale);
      }
    }
  }

  private grow(span: i32): void {
    release(this.samples);
    this.capacity = 2 * span;
    this.samples = allocateFloats(2 * this.capacity);
  }
}
