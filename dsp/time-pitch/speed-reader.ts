import { pointerTo, setFloat } from '../kit/floats';
import { Lowpass } from '../kit/lowpass';
import { allocateFloats, release } from '../kit/memory';
import { Tape } from './tape';

/** Points of the filter's table from one sample to the next. */
const finer = 512;

/** Samples that are read in a row at an even speed. */
export const evenFrames = 16;

/** Reads tapes between their samples at any speed, without the mirrored tones that a high one would bring. */
export class SpeedReader {
  /** Pairs of a value and the step to the next. */
  private table: usize;
  private weights: usize = 0;
  private sounds: usize = 0;
  private room: i32 = 0;

  /** Looks at `reach` samples on either side: the more, the cleaner, and the closer to half the sample rate. */
  constructor(readonly reach: i32) {
    const attenuation: f64 = reach < 8 ? 50 : reach < 16 ? 70 : 100;
    const half = (attenuation - 7.95) / (57.44 * reach);
    const filter = new Lowpass(0.5 - half, 0.5 + half, attenuation);
    const count = (reach + 1) * finer;
    this.table = allocateFloats(2 * count);
    for (let i = 0; i < count; i++) {
      const value = filter.at(<f64>i / finer);
      setFloat(this.table, 2 * i, <f32>value);
      setFloat(this.table, 2 * i + 1, <f32>(filter.at(<f64>(i + 1) / finer) - value));
    }
  }

  /** How far around a place it looks at a speed. */
  reachAt(speed: f64): f64 {
    return <f64>this.reach * Math.max(1, speed) + 2;
  }

  /** Writes up to `evenFrames` samples of each channel, from `place` on at an even `speed`. The instance is open. */
  read(tape: Tape, place: f64, speed: f64, out: usize, stride: usize, count: i32): void {
    if (speed == 1 && place == Math.floor(place)) {
      for (let channel = 0; channel < tape.channels; channel++) {
        tape.copy(out + <usize>channel * stride, channel, <i64>place, count);
      }
      return;
    }
    const scale = 1 / Math.max(1, speed);
    const reach = <f64>this.reach / scale;
    const taps = (<i32>(2 * reach) + 4) & ~3;
    const first = <i64>Math.ceil(place - reach);
    const span = taps + <i32>Math.ceil(speed * count) + 4;
    if (span > this.room) this.grow(span);
    // One row of weights serves all channels.
    for (let i = 0; i < count; i++) {
      this.weigh(place + speed * i - <f64>first, <f32>scale, taps, this.weightsOf(i));
    }
    for (let channel = 0; channel < tape.channels; channel++) {
      tape.copy(this.sounds, channel, first, span);
      const target = out + <usize>channel * stride;
      for (let i = 0; i < count; i++) {
        const skipped = this.firstTap(place + speed * i - <f64>first, reach);
        const sample = sumOf(pointerTo(this.sounds, skipped), this.weightsOf(i), taps);
        setFloat(target, i, sample);
      }
    }
  }

  private grow(span: i32): void {
    release(this.weights);
    release(this.sounds);
    this.room = 2 * span;
    this.weights = allocateFloats(evenFrames * this.room);
    this.sounds = allocateFloats(this.room);
  }

  private weightsOf(frame: i32): usize {
    return pointerTo(this.weights, frame * this.room);
  }

  private firstTap(place: f64, reach: f64): i32 {
    return max(0, <i32>Math.ceil(place - reach));
  }

  /** Writes the weights of `taps` samples around `place`. */
  private weigh(place: f64, scale: f32, taps: i32, weights: usize): void {
    const first = this.firstTap(place, <f64>this.reach / scale);
    const step = scale * <f32>finer;
    const start = <f32>((<f64>first - place) * <f64>step);
    const last = <f32>(this.reach * finer);
    for (let tap = 0; tap < taps; tap++, weights += 4) {
      const size = min(last, abs(start + <f32>tap * step));
      const whole = <i32>size;
      const entry = this.table + ((<usize>whole) << 3);
      store<f32>(weights, (load<f32>(entry) + load<f32>(entry, 4) * (size - <f32>whole)) * scale);
    }
  }
}

function sumOf(samples: usize, weights: usize, count: i32): f32 {
  let sums = f32x4.splat(0);
  for (const end = pointerTo(samples, count); samples < end; samples += 16, weights += 16) {
    sums = f32x4.add(sums, f32x4.mul(v128.load(samples), v128.load(weights)));
  }
  const pairs = f32x4.add(sums, v128.shuffle<f32>(sums, sums, 2, 3, 0, 1));
  return f32x4.extract_lane(pairs, 0) + f32x4.extract_lane(pairs, 1);
}
