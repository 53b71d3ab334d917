import { pointerTo, setFloat } from '../kit/floats';
import { halfRateTable } from '../kit/lowpass';
import { allocateFloats, release } from '../kit/memory';
import { Tape } from './tape';

/** Places between two samples that have weights of their own; others blend the two around them. */
const places = 512;

/** The filter follows the speed in steps of this ratio: a thirtieth of a semitone. */
const speedStep = 0.002;

/** Samples that are read in a row at an even speed. */
export const evenFrames = 16;

/** Reads tapes between their samples at any speed, without the mirrored tones that a high one would bring. */
export class SpeedReader {
  /** The filter from its middle on, with `places` points a sample. */
  private filter: usize;
  /** A row of weights for the samples around each place. */
  private rows: usize = 0;
  private taps: i32 = 0;
  private tapsBefore: i32 = 0;
  /** The speed that the weights are for, if above 1. */
  private speed: f64 = 0;
  private weights: usize = 0;
  private sounds: usize = 0;
  private room: i32 = 0;

  /** Looks at `reach` samples on either side: the more, the cleaner, and the closer to half the sample rate. */
  constructor(readonly reach: i32) {
    const attenuation: f64 = reach < 8 ? 50 : reach < 16 ? 70 : 100;
    this.filter = halfRateTable(reach, attenuation, places);
  }

  /** How many samples it reads on either side of a place at a given speed. */
  reachAt(speed: f64): f64 {
    return <f64>this.reach * Math.max(1, speed) + 8;
  }

  /** Writes up to `evenFrames` samples of each channel, from `place` on at an even `speed`. The instance is open. */
  read(tape: Tape, place: f64, speed: f64, out: usize, stride: usize, count: i32): void {
    const first = <i64>Math.floor(place);
    if (speed == 1 && place == <f64>first) {
      for (let channel = 0; channel < tape.channels; channel++) {
        tape.copy(out + <usize>channel * stride, channel, first, count);
      }
      return;
    }
    const filtered = Math.max(1, speed);
    if (Math.abs(filtered / this.speed - 1) > speedStep) this.follow(filtered);
    const span = this.taps + <i32>(speed * count) + 4;
    if (span > this.room) this.grow(span);
    const start = place - <f64>first;
    for (let channel = 0; channel < tape.channels; channel++) {
      tape.copy(pointerTo(this.sounds, channel * this.room), channel, first - this.tapsBefore, span);
    }
    const end = pointerTo(this.weights, this.taps);
    for (let i = 0; i < count; i++) {
      const at = start + speed * i;
      const whole = <i32>at;
      this.weigh(at - whole);
      for (let channel = 0; channel < tape.channels; channel++) {
        const samples = pointerTo(this.sounds, channel * this.room + whole);
        setFloat(out + <usize>channel * stride, i, sumOf(samples, this.weights, end));
      }
    }
  }

  /** Writes the weights of the samples around a place between the first two. */
  private weigh(part: f64): void {
    const at = part * places;
    const row = <i32>at;
    const share = f32x4.splat(<f32>(at - row));
    let lower = pointerTo(this.rows, row * this.taps);
    const next = pointerTo(0, this.taps);
    for (let weight = this.weights, end = weight + next; weight < end; weight += 16, lower += 16) {
      const low = v128.load(lower);
      v128.store(weight, f32x4.add(low, f32x4.mul(share, f32x4.sub(v128.load(lower + next), low))));
    }
  }

  /** Makes the weights for a speed of 1 or more. */
  private follow(speed: f64): void {
    this.speed = speed;
    this.tapsBefore = <i32>(speed * this.reach);
    const taps = (2 * this.tapsBefore + 5) & ~3;
    if (taps != this.taps) {
      release(this.rows);
      release(this.weights);
      this.taps = taps;
      this.rows = allocateFloats((places + 1) * taps);
      this.weights = allocateFloats(taps);
    }
    const last = <f32>(this.reach * places);
    const scale = <f32>(1 / speed);
    for (let row = 0, weight = this.rows; row <= places; row++) {
      for (let tap = 0; tap < taps; tap++, weight += 4) {
        const at = min(last, abs(<f32>((tap - this.tapsBefore) * places - row)) * scale);
        const point = pointerTo(this.filter, <i32>at);
        const value = load<f32>(point);
        store<f32>(weight, (value + (load<f32>(point, 4) - value) * (at - floor(at))) * scale);
      }
    }
  }

  private grow(span: i32): void {
    release(this.sounds);
    this.room = 2 * span;
    this.sounds = allocateFloats(2 * this.room);
  }
}

function sumOf(samples: usize, weights: usize, end: usize): f32 {
  let sums = f32x4.splat(0);
  for (; weights < end; samples += 16, weights += 16) {
    sums = f32x4.add(sums, f32x4.mul(v128.load(samples), v128.load(weights)));
  }
  const pairs = f32x4.add(sums, v128.shuffle<f32>(sums, sums, 2, 3, 0, 1));
  return f32x4.extract_lane(pairs, 0) + f32x4.extract_lane(pairs, 1);
}
