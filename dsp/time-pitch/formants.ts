import { RealFft } from '../kit/fft';
import { clearFloats, copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** Places from 0 Hz to half the sample rate at which the outline of a spectrum is known. */
const mostPlaces = 512;

/** Voices have periods between these, in seconds. */
const shortestPeriod: f32 = 0.0025;
const longestPeriod: f32 = 0.0125;

/** How fast a change of the period is believed, from frame to frame. */
const trust: f32 = 0.3;

/** The outline rests on the partials, and rises to them in so many turns. */
const turns = 5;

/** What is so much quieter than the loudest place, in nepers, has no outline: about 90 dB. */
const depth: f32 = 10.4;

/** No place is raised or lowered by more, in nepers: about 30 dB. */
const mostChange: f32 = 3.5;

/**
 * Knows the outline of a spectrum, which makes a vowel, and tells how to keep it where it is while the partials move.
 * After Röbel and Rodet, "Efficient spectral envelope estimation and its application to pitch shifting" (2005).
 */
export class Formants {
  private fft: RealFft = new RealFft(2 * mostPlaces);
  private levels: usize = allocateFloats(2 * mostPlaces);
  private outline: usize = allocateFloats(2 * mostPlaces);
  private changes: usize = allocateFloats(mostPlaces + 2);
  private re: usize = allocateFloats(mostPlaces + 8);
  private im: usize = allocateFloats(mostPlaces + 8);
  /** How much each ripple of the spectrum counts, by its fineness. */
  private weights: usize = allocateFloats(mostPlaces + 8);
  /** The period of the voice in samples. Partials make ripples as fine as this; the outline's are coarser. */
  private period: f32 = 0;

  constructor(private rate: f32) {
    this.restart();
  }

  /** Forgets the voice that it has heard. */
  restart(): void {
    this.period = this.rate * shortestPeriod * 2;
  }

  /** Writes a factor for each bin of a spectrum that will be moved by `ratio`, from the powers of its bins. */
  write(gains: usize, powers: usize, bins: i32, ratio: f32): void {
    this.measure(powers, bins);
    for (let place = 0; place <= mostPlaces; place++) {
      const moved = min(<f32>mostPlaces, <f32>place * ratio);
      const change = this.outlineAt(moved) - this.outlineAt(<f32>place);
      setFloat(this.changes, place, NativeMathf.exp(min(mostChange, max(-mostChange, change))));
    }
    setFloat(this.changes, mostPlaces + 1, floatAt(this.changes, mostPlaces));
    const perBin = <f32>mostPlaces / <f32>(bins - 1);
    let before: f32 = 0;
    let after: f32 = 0;
    for (let bin = 0; bin < bins; bin++) {
      const at = <f32>bin * perBin;
      const place = <i32>at;
      const low = floatAt(this.changes, place);
      const gain = low + (floatAt(this.changes, place + 1) - low) * (at - <f32>place);
      const power = floatAt(powers, bin);
      setFloat(gains, bin, gain);
      before += power;
      after += power * gain * gain;
    }
    // The sound stays as loud as it was.
    const level = f32x4.splat(after > 0 ? sqrt(before / after) : 1);
    for (let i: usize = 0, end = pointerTo(0, bins); i < end; i += 16) {
      v128.store(gains + i, f32x4.mul(v128.load(gains + i), level));
    }
  }

  private outlineAt(place: f32): f32 {
    const whole = min(mostPlaces - 1, <i32>place);
    const low = floatAt(this.outline, whole);
    return low + (floatAt(this.outline, whole + 1) - low) * (place - <f32>whole);
  }

  private measure(powers: usize, bins: i32): void {
    const perPlace = <f32>(bins - 1) / <f32>mostPlaces;
    let loudest: f32 = 1e-20;
    for (let place = 0; place <= mostPlaces; place++) {
      const first = <i32>(<f32>place * perPlace);
      const end = min(bins, max(first + 1, <i32>(<f32>(place + 1) * perPlace)));
      let power: f32 = 0;
      for (let bin = first; bin < end; bin++) power = max(power, floatAt(powers, bin));
      setFloat(this.levels, place, power);
      loudest = max(loudest, power);
    }
    const least: f32 = 0.5 * NativeMathf.log(loudest) - depth;
    for (let place = 0; place <= mostPlaces; place++) {
      const level: f32 = 0.5 * NativeMathf.log(floatAt(this.levels, place) + 1e-30);
      setFloat(this.levels, place, max(least, level));
    }
    // The spectrum of a real sound is its own mirror image.
    for (let place = 1; place < mostPlaces; place++) {
      setFloat(this.levels, 2 * mostPlaces - place, floatAt(this.levels, place));
    }
    copyFloats(this.outline, this.levels, 2 * mostPlaces);
    this.weigh();
    for (let turn = 0; turn < turns; turn++) {
      if (turn > 0) this.raise();
      this.smooth();
    }
  }

  /** Finds the ripples that the partials make, and weighs all by them. */
  private weigh(): void {
    this.fft.forward(this.levels, this.re, this.im);
    const first = <i32>(this.rate * shortestPeriod);
    const last = min(mostPlaces - 1, <i32>(this.rate * longestPeriod));
    let period = last;
    for (let ripple = last; ripple >= first; ripple--) {
      if (floatAt(this.re, ripple) > floatAt(this.re, period)) period = ripple;
    }
    this.period += trust * (<f32>period - this.period);
    for (let ripple = 0; ripple <= mostPlaces; ripple++) {
      const share = min<f32>(1, max<f32>(0, 2 - (3.2 * <f32>ripple) / this.period));
      setFloat(this.weights, ripple, share * share * (3 - 2 * share));
    }
  }

  private smooth(): void {
    this.fft.forward(this.outline, this.re, this.im);
    clearFloats(this.im, mostPlaces + 1);
    for (let i: usize = 0, end = pointerTo(0, mostPlaces + 1); i < end; i += 16) {
      v128.store(this.re + i, f32x4.mul(v128.load(this.re + i), v128.load(this.weights + i)));
    }
    this.fft.inverse(this.re, this.im, this.outline);
  }

  /** Lifts the outline to the partials that stand out of it. */
  private raise(): void {
    for (let i: usize = 0, end = pointerTo(0, 2 * mostPlaces); i < end; i += 16) {
      v128.store(this.outline + i, f32x4.max(v128.load(this.outline + i), v128.load(this.levels + i)));
    }
  }
}
