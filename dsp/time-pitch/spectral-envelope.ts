import { RealFft } from '../kit/fft';
import { clearFloats, copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { smoothstep } from '../kit/smoothstep';

/** The number of points of an envelope, from 0 Hz to half the sample rate. */
const points = 512;

/** The range of the pitch periods of voices, in seconds. */
const minPeriod: f32 = 0.0025;
const maxPeriod: f32 = 0.0125;

/** The smoothing coefficient of the pitch period, per frame. */
const periodSmoothing: f32 = 0.3;

/** The number of iterations in which the envelope rises to the partials. */
const iterations = 5;

/** The dynamic range of the envelope in nepers: about 90 dB. */
const dynamicRange: f32 = 10.4;

/** The maximum gain in nepers: about 30 dB. */
const maxGain: f32 = 3.5;

/**
 * Estimates the spectral envelope, which contains the formants of a voice, by iterated cepstral smoothing. After Röbel
 * and Rodet, "Efficient spectral envelope estimation and its application to pitch shifting" (2005).
 */
export class SpectralEnvelope {
  private fft: RealFft = new RealFft(2 * points);
  private levels: usize = allocateFloats(2 * points);
  private envelope: usize = allocateFloats(2 * points);
  private gainCurve: usize = allocateFloats(points + 2);
  private re: usize = allocateFloats(points + 8);
  private im: usize = allocateFloats(points + 8);
  /** The lifter: a low-pass filter over the cepstrum. */
  private lifter: usize = allocateFloats(points + 8);
  /** The pitch period in samples, which is the quefrency of the partials. The envelope has lower quefrencies. */
  private period: f32 = 0;

  constructor(private rate: f32) {
    this.restart();
  }

  /** Resets the pitch period. */
  restart(): void {
    this.period = this.rate * minPeriod * 2;
  }

  /** Writes a gain for each bin that keeps the formants in place when the spectrum is shifted by `ratio` afterwards. */
  writeGains(gains: usize, powers: usize, bins: i32, ratio: f32): void {
    this.estimate(powers, bins);
    for (let point = 0; point <= points; point++) {
      const moved = min(<f32>points, <f32>point * ratio);
      const change = this.levelAt(moved) - this.levelAt(<f32>point);
      setFloat(this.gainCurve, point, NativeMathf.exp(min(maxGain, max(-maxGain, change))));
    }
    setFloat(this.gainCurve, points + 1, floatAt(this.gainCurve, points));
    const pointsPerBin = <f32>points / <f32>(bins - 1);
    let before: f32 = 0;
    let after: f32 = 0;
    for (let bin = 0; bin < bins; bin++) {
      const at = <f32>bin * pointsPerBin;
      const point = <i32>at;
      const low = floatAt(this.gainCurve, point);
      const gain = low + (floatAt(this.gainCurve, point + 1) - low) * (at - <f32>point);
      const power = floatAt(powers, bin);
      setFloat(gains, bin, gain);
      before += power;
      after += power * gain * gain;
    }
    // Preserves the total power.
    const level = f32x4.splat(after > 0 ? sqrt(before / after) : 1);
    for (let i: usize = 0, end = pointerTo(0, bins); i < end; i += 16) {
      v128.store(gains + i, f32x4.mul(v128.load(gains + i), level));
    }
  }

  private levelAt(point: f32): f32 {
    const whole = min(points - 1, <i32>point);
    const low = floatAt(this.envelope, whole);
    return low + (floatAt(this.envelope, whole + 1) - low) * (point - <f32>whole);
  }

  private estimate(powers: usize, bins: i32): void {
    const binsPerPoint = <f32>(bins - 1) / <f32>points;
    let loudest: f32 = 1e-20;
    for (let point = 0; point <= points; point++) {
      const first = <i32>(<f32>point * binsPerPoint);
      const end = min(bins, max(first + 1, <i32>(<f32>(point + 1) * binsPerPoint)));
      let power: f32 = 0;
      for (let bin = first; bin < end; bin++) power = max(power, floatAt(powers, bin));
      setFloat(this.levels, point, power);
      loudest = max(loudest, power);
    }
    const minLevel: f32 = 0.5 * NativeMathf.log(loudest) - dynamicRange;
    for (let point = 0; point <= points; point++) {
      const level: f32 = 0.5 * NativeMathf.log(floatAt(this.levels, point) + 1e-30);
      setFloat(this.levels, point, max(minLevel, level));
    }
    // The spectrum of a real signal is symmetric.
    for (let point = 1; point < points; point++) {
      setFloat(this.levels, 2 * points - point, floatAt(this.levels, point));
    }
    copyFloats(this.envelope, this.levels, 2 * points);
    this.updateLifter();
    for (let iteration = 0; iteration < iterations; iteration++) {
      if (iteration > 0) this.raiseToPeaks();
      this.smoothCepstrum();
    }
  }

  /** Finds the pitch period by the peak of the cepstrum, and sets the cutoff of the lifter below it. */
  private updateLifter(): void {
    this.fft.forward(this.levels, this.re, this.im);
    const first = <i32>(this.rate * minPeriod);
    const last = min(points - 1, <i32>(this.rate * maxPeriod));
    let period = last;
    for (let quefrency = last; quefrency >= first; quefrency--) {
      if (floatAt(this.re, quefrency) > floatAt(this.re, period)) period = quefrency;
    }
    this.period += periodSmoothing * (<f32>period - this.period);
    for (let quefrency = 0; quefrency <= points; quefrency++) {
      const weight = min<f32>(1, max<f32>(0, 2 - (3.2 * <f32>quefrency) / this.period));
      setFloat(this.lifter, quefrency, smoothstep(weight));
    }
  }

  private smoothCepstrum(): void {
    this.fft.forward(this.envelope, this.re, this.im);
    clearFloats(this.im, points + 1);
    for (let i: usize = 0, end = pointerTo(0, points + 1); i < end; i += 16) {
      v128.store(this.re + i, f32x4.mul(v128.load(this.re + i), v128.load(this.lifter + i)));
    }
    this.fft.inverse(this.re, this.im, this.envelope);
  }

  /** Raises the envelope to the partials that exceed it. */
  private raiseToPeaks(): void {
    for (let i: usize = 0, end = pointerTo(0, 2 * points); i < end; i += 16) {
      v128.store(this.envelope + i, f32x4.max(v128.load(this.envelope + i), v128.load(this.levels + i)));
    }
  }
}
