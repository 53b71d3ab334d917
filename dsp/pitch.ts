import { RealFft } from './kit/fft';
import { clearFloats, copyFloats, floatAt, pointerTo, sanitizeSamples, setFloat } from './kit/floats';
import { allocateFloats, closeInstance, freeInstance, openInstance } from './kit/memory';

/**
 * Pitch detection by the YIN algorithm of de Cheveigné and Kawahara. The period is the first lag at which the
 * difference between the signal and its delayed copy is low. It is normalized by the mean difference at all shorter
 * lags, so that strong overtones don't count as the pitch.
 */
export class PitchDetector {
  private fft: RealFft;
  private samples: usize;
  private work: usize;
  private re: usize;
  private im: usize;
  private shiftedRe: usize;
  private shiftedIm: usize;
  /** The cumulative mean normalized difference at each lag. */
  private normalizedDifferences: usize;
  /** The number of samples that are compared at each lag. */
  private integrationLength: i32;

  constructor(
    private window: i32,
    private maxLag: i32,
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
    this.normalizedDifferences = allocateFloats(maxLag + 1);
    this.integrationLength = window - maxLag;
  }

  /** Returns the period in samples, or 0 if no difference is below `threshold`. */
  findPeriod(samples: usize, count: i32, threshold: f32): f32 {
    clearFloats(this.samples, this.fft.size);
    copyFloats(this.samples, samples, min(count, this.window));
    sanitizeSamples(this.samples, this.window);
    this.correlate();
    this.normalizeDifferences();
    for (let lag = 2; lag < this.maxLag; lag++) {
      if (floatAt(this.normalizedDifferences, lag) >= threshold) continue;
      while (
        lag + 1 < this.maxLag &&
        floatAt(this.normalizedDifferences, lag + 1) < floatAt(this.normalizedDifferences, lag)
      )
        lag++;
      return this.interpolateMinimum(lag);
    }
    return 0;
  }

  /** Writes the autocorrelation at all lags into `work`. */
  private correlate(): void {
    this.fft.forward(this.samples, this.shiftedRe, this.shiftedIm);
    clearFloats(this.work, this.fft.size);
    copyFloats(this.work, this.samples, this.integrationLength);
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

  private normalizeDifferences(): void {
    let energy: f64 = 0;
    for (let i = 0; i < this.integrationLength; i++) energy += this.square(i);
    let shifted = energy;
    let sum: f64 = 0;
    setFloat(this.normalizedDifferences, 0, 1);
    for (let lag = 1; lag <= this.maxLag; lag++) {
      shifted += this.square(lag + this.integrationLength - 1) - this.square(lag - 1);
      const difference = Math.max(0, energy + shifted - 2 * floatAt(this.work, lag));
      sum += difference;
      setFloat(this.normalizedDifferences, lag, sum > 0 ? <f32>((difference * lag) / sum) : 1);
    }
  }

  /** Refines the minimum by parabolic interpolation. */
  private interpolateMinimum(lag: i32): f32 {
    const before = floatAt(this.normalizedDifferences, lag - 1);
    const lowest = floatAt(this.normalizedDifferences, lag);
    const after = floatAt(this.normalizedDifferences, lag + 1);
    const curvature = before - 2 * lowest + after;
    return curvature > 0 ? <f32>lag + (before - after) / (2 * curvature) : <f32>lag;
  }

  private square(index: i32): f64 {
    const sample: f64 = floatAt(this.samples, index);
    return sample * sample;
  }
}

/**
 * Writes the pitch of each frame in Hz, or 0 if there is none between `lowest` and `highest`. Frame f has `window`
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
  const maxLag = min(window / 2, <i32>Math.ceil(rate / lowest) + 1);
  const minPeriod = max<f32>(0, rate / highest - 1);
  const detector = new PitchDetector(window, maxLag);
  for (let frame = 0; frame < frames; frame++) {
    const start = frame * hop;
    const period = detector.findPeriod(pointerTo(samples, start), max(0, length - start), threshold);
    setFloat(out, frame, period > minPeriod ? rate / period : 0);
  }
  freeInstance(closeInstance(detector));
}
