import { RealFft } from './kit/fft';
import { admitSamples, clearFloats, copyFloats, floatAt, pointerTo, setFloat } from './kit/floats';
import { allocateFloats, closeInstance, freeInstance, openInstance } from './kit/memory';

/**
 * Finds the period of a sound: the shortest shift after which it looks like itself again. How much a shift changes
 * is judged by the mean change of all shorter ones, so that strong overtones don't pass for the pitch.
 */
export class PitchTracker {
  private fft: RealFft;
  private samples: usize;
  private work: usize;
  private re: usize;
  private im: usize;
  private shiftedRe: usize;
  private shiftedIm: usize;
  /** For each shift, its change as a part of the mean change so far. */
  private changes: usize;
  /** So many samples are compared with those up to `longest` further on. */
  private compared: i32;

  constructor(
    private window: i32,
    private longest: i32,
  ) {
    let size = 32;
    while (size < window) size *= 2;
    this.fft = new RealFft(size);
    this.samples = allocateFloats(size);
    this.work = allocateFloats(size);
    this.re = allocateFloats(size);
    this.im = allocateFloats(size);
    this.shiftedRe = allocateFloats(size);
    this.shiftedIm = allocateFloats(size);
    this.changes = allocateFloats(longest + 1);
    this.compared = window - longest;
  }

  /** The period in samples, or 0 where no change is below `threshold`. */
  findPeriod(samples: usize, count: i32, threshold: f32): f32 {
    clearFloats(this.samples, this.fft.size);
    copyFloats(this.samples, samples, min(count, this.window));
    admitSamples(this.samples, this.window);
    this.correlate();
    this.judge();
    for (let shift = 2; shift < this.longest; shift++) {
      if (floatAt(this.changes, shift) >= threshold) continue;
      while (shift + 1 < this.longest && floatAt(this.changes, shift + 1) < floatAt(this.changes, shift))
        shift++;
      return this.refine(shift);
    }
    return 0;
  }

  /** Leaves the products of the compared samples with those 0, 1, 2 ... further on in `work`. */
  private correlate(): void {
    this.fft.forward(this.samples, this.shiftedRe, this.shiftedIm);
    clearFloats(this.work, this.fft.size);
    copyFloats(this.work, this.samples, this.compared);
    this.fft.forward(this.work, this.re, this.im);
    for (let bin = 0; bin < this.fft.bins; bin++) {
      const re = floatAt(this.re, bin);
      const im = floatAt(this.im, bin);
      const shiftedRe = floatAt(this.shiftedRe, bin);
      const shiftedIm = floatAt(this.shiftedIm, bin);
      setFloat(this.re, bin, re * shiftedRe + im * shiftedIm);
      setFloat(this.im, bin, re * shiftedIm - im * shiftedRe);
    }
    this.fft.inverse(this.re, this.im, this.work);
  }

  private judge(): void {
    let energy: f64 = 0;
    for (let i = 0; i < this.compared; i++) energy += this.square(i);
    let shifted = energy;
    let sum: f64 = 0;
    setFloat(this.changes, 0, 1);
    for (let shift = 1; shift <= this.longest; shift++) {
      shifted += this.square(shift + this.compared - 1) - this.square(shift - 1);
      const change = Math.max(0, energy + shifted - 2 * floatAt(this.work, shift));
      sum += change;
      setFloat(this.changes, shift, sum > 0 ? <f32>((change * shift) / sum) : 1);
    }
  }

  /** Places the lowest change between the shifts, where a parabola through its neighbours has its lowest point. */
  private refine(shift: i32): f32 {
    const before = floatAt(this.changes, shift - 1);
    const least = floatAt(this.changes, shift);
    const after = floatAt(this.changes, shift + 1);
    const bend = before - 2 * least + after;
    return bend > 0 ? <f32>shift + (before - after) / (2 * bend) : <f32>shift;
  }

  private square(index: i32): f64 {
    const sample: f64 = floatAt(this.samples, index);
    return sample * sample;
  }
}

/**
 * Writes the pitch of each frame in Hz, and 0 where there is none from `lowest` to `highest`. Frame f has `window`
 * samples from sample f * `hop` on.
 */
export function pitch_track(
  samples: usize,
  length: i32,
  rate: f32,
  window: i32,
  hop: i32,
  frames: i32,
  lowest: f32,
  highest: f32,
  threshold: f32,
  out: usize,
): void {
  openInstance();
  const longest = min(window / 2, <i32>Math.ceil(rate / lowest) + 1);
  const shortest = max<f32>(0, rate / highest - 1);
  const tracker = new PitchTracker(window, longest);
  for (let frame = 0; frame < frames; frame++) {
    const start = frame * hop;
    const period = tracker.findPeriod(pointerTo(samples, start), max(0, length - start), threshold);
    setFloat(out, frame, period > shortest ? rate / period : 0);
  }
  freeInstance(closeInstance(tracker));
}
