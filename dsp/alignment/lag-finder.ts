import { clearFloats, floatAt, pointerTo, setFloat, sumLanes } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { PrefixSums } from '../kit/prefix-sums';

const one = f32x4.splat(1);

/** Bins with less power, relative to the strongest one, are ignored. */
const minRelativePower: f32 = 1e-7;
/**
 * The minimum agreement at a lag, relative to the power of the channels or to their number of bins. Spaced microphones
 * receive a chord at several lags, and agree by chance on a few of its partials.
 */
const minAgreement: f32 = 0.5;
/** The ratio by which another lag must exceed the current one. */
const advantage: f32 = 1.5;
/** The minimum gain in agreement over no lag at all. An eighth of a sample reaches that. */
const minAgreementGain: f32 = 0.03;
/** The minimum gain in agreement, as a multiple of that which unrelated channels reach by chance. */
const chanceMargin: f32 = 7;

/**
 * Estimates the lag of the second channel behind the first in samples by the generalized cross-correlation of Knapp and
 * Carter. Its weighting is halfway to PHAT, so that weak frequencies count, too. Unrelated channels keep their last
 * lag. Channels that match without a lag get a lag of 0.
 */
export class LagFinder {
  /** In samples. Negative: the second channel is ahead. */
  lag: f32 = 0;

  /** The cross-spectrum and the power spectra, averaged exponentially over the frames. */
  private crossRe: usize;
  private crossIm: usize;
  private firstPowers: usize;
  private secondPowers: usize;
  private weightedRe: usize;
  private weightedIm: usize;
  /** The magnitudes of the weighted bins for identical channels. */
  private weightedMagnitudes: usize;
  /** The number of bins that are not ignored. */
  private strongBins: f32 = 1;
  /** The estimated number of independent bins among them, since the bins around a strong tone depend on it. */
  private independentBins: f32 = 1;
  /** The share of bins whose phases agree with the lag that was refined last, regardless of their power. */
  private agreement: f32 = 0;
  private correlation: usize;
  private sums: PrefixSums;
  private sumsRe: PrefixSums;
  private sumsIm: PrefixSums;
  /** The number of averaged frames, weighted like the averages. */
  private averagedFrames: f32 = 0;
  private searchedFrames: f32 = 0;

  constructor(private maxSize: i32) {
    const row = maxSize / 2 + 4;
    this.crossRe = allocateFloats(row);
    this.crossIm = allocateFloats(row);
    this.firstPowers = allocateFloats(row);
    this.secondPowers = allocateFloats(row);
    this.weightedRe = allocateFloats(row);
    this.weightedIm = allocateFloats(row);
    this.weightedMagnitudes = allocateFloats(row);
    this.correlation = allocateFloats(maxSize);
    this.sums = new PrefixSums(row);
    this.sumsRe = new PrefixSums(row);
    this.sumsIm = new PrefixSums(row);
  }

  restart(): void {
    const row = this.maxSize / 2 + 4;
    clearFloats(this.crossRe, row);
    clearFloats(this.crossIm, row);
    clearFloats(this.firstPowers, row);
    clearFloats(this.secondPowers, row);
    this.lag = 0;
    this.averagedFrames = 0;
    this.searchedFrames = 0;
  }

  /** Adds the spectra of a frame. `kept` is the weight of the earlier ones. */
  addFrame(frames: OverlapAdd, kept: f32): void {
    const past = f32x4.splat(kept);
    this.averagedFrames = this.averagedFrames * kept + 1;
    const scale = f32x4.splat(frames.powerScale);
    for (let at: usize = 0, end = pointerTo(0, frames.bins); at < end; at += 16) {
      const aRe = v128.load(frames.re(0) + at);
      const aIm = v128.load(frames.im(0) + at);
      const bRe = v128.load(frames.re(1) + at);
      const bIm = v128.load(frames.im(1) + at);
      const re = f32x4.add(f32x4.mul(aRe, bRe), f32x4.mul(aIm, bIm));
      const im = f32x4.sub(f32x4.mul(aIm, bRe), f32x4.mul(aRe, bIm));
      const a = f32x4.add(f32x4.mul(aRe, aRe), f32x4.mul(aIm, aIm));
      const b = f32x4.add(f32x4.mul(bRe, bRe), f32x4.mul(bIm, bIm));
      accumulate(this.crossRe + at, past, f32x4.mul(scale, re));
      accumulate(this.crossIm + at, past, f32x4.mul(scale, im));
      accumulate(this.firstPowers + at, past, f32x4.mul(scale, a));
      accumulate(this.secondPowers + at, past, f32x4.mul(scale, b));
    }
  }

  /** Updates the lag, up to `maxLag` samples in both directions. */
  search(frames: OverlapAdd, maxLag: i32): void {
    const total = this.weightSpectrum(frames);
    if (total <= 0) return;
    frames.fft.inverse(this.weightedRe, this.weightedIm, this.correlation);
    let best: f32 = 0;
    let found = 0;
    for (let lag = -maxLag; lag <= maxLag; lag++) {
      const match = this.match(lag, frames);
      if (match <= best) continue;
      best = match;
      found = lag;
    }
    this.searchedFrames++;
    const present = this.match(<i32>nearest(this.lag), frames);
    const start = best > advantage * present ? <f32>found : this.lag;
    const lag = this.refine(this.refine(start, frames), frames);
    const agreed = this.agreement;
    // A single frame can agree by chance, and distant channels share less of the windows.
    const enough = minAgreement * (1 + 1 / this.searchedFrames);
    if (best < enough * windowOverlap(found, frames) * total && agreed < enough) return;
    const gain = agreed - this.agreementWithoutLag(frames) - minAgreementGain;
    const chance = Math.sqrt(max<f32>(0, 1 - agreed * agreed) / (this.averagedFrames * this.independentBins));
    if (gain <= 0) this.lag = 0;
    else if (gain > chanceMargin * <f32>chance) this.lag = lag;
  }

  /**
   * Writes the phase differences around each bin that `lag` does not explain, as complex numbers. Their magnitude is 1
   * where neighbouring bins agree, and less otherwise. For the frame that was searched last.
   */
  writePhaseDifferences(frames: OverlapAdd, lag: f32, re: usize, im: usize): void {
    const step = (-2 * Math.PI * lag) / frames.size;
    const stepRe = Math.cos(step);
    const stepIm = Math.sin(step);
    let rotationRe: f64 = 1;
    let rotationIm: f64 = 0;
    for (let bin = 0; bin < frames.bins; bin++) {
      const phaseRe = floatAt(this.weightedRe, bin);
      const phaseIm = floatAt(this.weightedIm, bin);
      setFloat(re, bin, <f32>(phaseRe * rotationRe - phaseIm * rotationIm));
      setFloat(im, bin, <f32>(phaseRe * rotationIm + phaseIm * rotationRe));
      const next = rotationRe * stepRe - rotationIm * stepIm;
      rotationIm = rotationRe * stepIm + rotationIm * stepRe;
      rotationRe = next;
    }
    this.sums.load(this.weightedMagnitudes, frames.bins);
    this.sumsRe.load(re, frames.bins);
    this.sumsIm.load(im, frames.bins);
    for (let bin = 0; bin < frames.bins; bin++) {
      const radius = 1 + bin / 16;
      const whole = max<f32>(this.sums.mean(bin, radius), 1e-20);
      setFloat(re, bin, this.sumsRe.mean(bin, radius) / whole);
      setFloat(im, bin, this.sumsIm.mean(bin, radius) / whole);
    }
  }

  /** Returns the correlation at a lag. */
  private match(lag: i32, frames: OverlapAdd): f32 {
    const value = floatAt(this.correlation, -lag & (frames.size - 1));
    // At larger lags, the windows share less of the signal. This compensates half of it, since with periodic sound, the
    // smallest lag is the most likely one. Negative correlations count less, since channels are rarely inverted.
    return (value < 0 ? -0.8 * value : value) / windowOverlap(lag, frames);
  }

  /** The share of bins whose phases agree without a lag, regardless of their power. */
  private agreementWithoutLag(frames: OverlapAdd): f32 {
    let sums = f32x4.splat(0);
    for (let at: usize = 0, end = pointerTo(0, frames.bins); at < end; at += 16) {
      const possible = f32x4.max(v128.load(this.weightedMagnitudes + at), f32x4.splat(1e-20));
      sums = f32x4.add(sums, f32x4.div(v128.load(this.weightedRe + at), possible));
    }
    return abs(sumLanes(sums)) / this.strongBins;
  }

  /** Weights the cross-spectrum. Returns the maximum of the correlation for identical channels. */
  private weightSpectrum(frames: OverlapAdd): f32 {
    const end = pointerTo(0, frames.bins);
    let strongest = f32x4.splat(0);
    for (let at: usize = 0; at < end; at += 16) strongest = f32x4.max(strongest, this.strength(at));
    const minStrength = f32x4.mul(strongest, f32x4.splat(minRelativePower));
    let sum = f32x4.splat(0);
    let counts = f32x4.splat(0);
    let squares = f32x4.splat(0);
    for (let at: usize = 0; at < end; at += 16) {
      const strength = this.strength(at);
      const root = f32x4.sqrt(strength);
      const factor = v128.and(f32x4.gt(strength, minStrength), f32x4.div(one, root));
      v128.store(this.weightedRe + at, f32x4.mul(factor, v128.load(this.crossRe + at)));
      v128.store(this.weightedIm + at, f32x4.mul(factor, v128.load(this.crossIm + at)));
      const whole = f32x4.mul(factor, strength);
      v128.store(this.weightedMagnitudes + at, whole);
      sum = f32x4.add(sum, whole);
      squares = f32x4.add(squares, f32x4.mul(whole, whole));
      counts = f32x4.add(counts, v128.and(f32x4.gt(strength, minStrength), one));
    }
    // The DC offset has no phase.
    setFloat(this.weightedRe, 0, 0);
    this.strongBins = max<f32>(1, sumLanes(counts));
    const total = sumLanes(sum);
    this.independentBins = max<f32>(1, (total * total) / max<f32>(sumLanes(squares), 1e-30));
    return (2 * total) / <f32>frames.size;
  }

  /** The maximum of the cross-spectrum in four bins. */
  private strength(at: usize): v128 {
    return f32x4.sqrt(f32x4.mul(v128.load(this.firstPowers + at), v128.load(this.secondPowers + at)));
  }

  /** A step of Newton's method towards the lag with the best agreement of phases. */
  private refine(lag: f32, frames: OverlapAdd): f32 {
    const step = (-2 * Math.PI * lag) / frames.size;
    const stepRe = Math.cos(step);
    const stepIm = Math.sin(step);
    let re: f64 = 1;
    let im: f64 = 0;
    let slope: f64 = 0;
    let curve: f64 = 0;
    let agreed: f64 = 0;
    for (let bin = 0; bin < frames.bins; bin++) {
      const weightedRe = <f64>floatAt(this.weightedRe, bin);
      const weightedIm = <f64>floatAt(this.weightedIm, bin);
      const common = weightedRe * re - weightedIm * im;
      slope += bin * (weightedIm * re + weightedRe * im);
      curve += <f64>bin * bin * common;
      agreed += common / <f64>max<f32>(floatAt(this.weightedMagnitudes, bin), 1e-20);
      const next = re * stepRe - im * stepIm;
      im = re * stepIm + im * stepRe;
      re = next;
    }
    this.agreement = <f32>(Math.abs(agreed) / this.strongBins);
    if (curve == 0) return lag;
    const change = (slope / curve) * (frames.size / (2 * Math.PI));
    return lag + <f32>max(-0.5, min(0.5, change));
  }
}

/** Approximates the square root of the overlap of two windows at a lag. */
function windowOverlap(lag: i32, frames: OverlapAdd): f32 {
  const part = <f32>lag / <f32>frames.synthesisLength;
  return 1 - 2.4 * part * part;
}

/** Adds the value of a frame to an exponential average. */
function accumulate(target: usize, past: v128, value: v128): void {
  v128.store(target, f32x4.add(f32x4.mul(past, v128.load(target)), value));
}
