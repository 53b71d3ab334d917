import { decibelsToGains, powersToDecibels } from '../kit/decibels';
import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allFrequencies, writeFocus } from '../kit/focus';
import { allocateFloats } from '../kit/memory';
import { PrefixSums } from '../kit/prefix-sums';
import { smoothstepLanes } from '../kit/smoothstep';

const zero = f32x4.splat(0);
const one = f32x4.splat(1);

/** The weight of the previous frame's estimate, for four overlapping frames. Lower: more musical noise. */
const previousWeight: f32 = 0.98;
/** The highest weight that a high ratio around a bin adds to the present frame. Lower: attacks are dulled. */
const maxOnsetWeight: f32 = 0.5;
/** The mean signal-to-noise ratio around a bin from which on it adds weight. */
const onsetRatio: f32 = 4;

/**
 * Attenuates the bins of a channel's spectra that contain only noise.
 *
 * Their signal-to-noise ratio is estimated by the decision-directed approach of Ephraim and Malah, from the previous
 * result and the present frame. So single peaks of the noise stay attenuated, and leave no musical noise. Where the
 * ratio is high all around a bin, the present frame gets more weight, which keeps attacks sharp.
 */
export class SpectralGate {
  /** The attenuation of noise, in dB. */
  depth: f32 = 0;
  /** The level above the noise from which on a bin opens, and the range over which it does, in dB. */
  threshold: f32 = 1.5;
  transition: f32 = 6;
  /** The number of frames that overlap at each sample. */
  overlap: i32 = 4;
  /** The maximum decrease of a bin's gain from one frame to the next, in dB. */
  maxClosing: f32 = 1000;
  /** Bins on each side over which the attenuation is averaged. */
  smoothing: i32 = 0;
  /** The number of bins beside an open one over which the attenuation grows to its full depth. */
  skirt: f32 = 0;

  /** The gain of each bin in the last frame. */
  readonly gains: usize;
  /** The gain of each bin in the last frame, in dB. */
  private reductions: usize;
  /** The estimated powers of the last frame without noise. */
  private signals: usize;
  /** The signal-to-noise ratio of each bin in the present frame alone. */
  private ratios: usize;
  /** The mean ratio around each bin, and then its target gain in dB. */
  private targets: usize;
  /** The share of the depth for each bin. */
  private weights: usize;
  private focus: i32 = allFrequencies;
  private sums: PrefixSums;

  constructor(private maxBins: i32) {
    this.gains = allocateFloats(maxBins + 3);
    this.reductions = allocateFloats(maxBins + 3);
    this.signals = allocateFloats(maxBins + 3);
    this.targets = allocateFloats(maxBins + 3);
    this.weights = allocateFloats(maxBins + 3);
    this.sums = new PrefixSums(maxBins);
    this.ratios = allocateFloats(maxBins + 3);
    writeFocus(this.weights, maxBins, 0, allFrequencies);
  }

  restart(): void {
    clearFloats(this.signals, this.maxBins);
    for (let bin = 0; bin < this.maxBins; bin++) setFloat(this.reductions, bin, -1000);
  }

  /** Limits the attenuation to a range of frequencies. */
  setRange(focus: i32, hertzPerBin: f32): void {
    if (focus == this.focus) return;
    this.focus = focus;
    writeFocus(this.weights, this.maxBins, hertzPerBin, focus);
  }

  /** Computes the gains for a frame from its powers and those of the noise. */
  update(powers: usize, noise: usize, bins: i32): void {
    this.computeRatios(powers, noise, bins);
    this.computeTargets(powers, noise, bins);
    if (this.smoothing > 0) this.smooth(bins);
    if (this.skirt >= 1) this.extendSkirts(bins);
    this.limitClosing(bins);
  }

  /** Writes the signal-to-noise ratio of each bin, and the mean ratio around it. */
  private computeRatios(powers: usize, noise: usize, bins: i32): void {
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const ratio = f32x4.div(v128.load(powers + at), v128.load(noise + at));
      v128.store(this.ratios + at, f32x4.max(zero, f32x4.sub(ratio, one)));
    }
    // Longer frames have finer bins, so the mean is over more of them.
    const radius = max(4, bins / 256);
    this.sums.load(this.ratios, bins);
    this.sums.writeMeans(this.targets, radius);
  }

  /** Writes the target gain of each bin in dB. */
  private computeTargets(powers: usize, noise: usize, bins: i32): void {
    const depth = f32x4.splat(-this.depth);
    const slope = f32x4.splat(1 / max<f32>(0.01, this.transition));
    const threshold = f32x4.splat(this.threshold);
    const currentWeight = f32x4.splat(1 - <f32>Math.pow(previousWeight, 4 / <f64>this.overlap));
    const maxOnset = f32x4.splat(maxOnsetWeight);
    const onsetStart = f32x4.splat(onsetRatio);
    const fifth = f32x4.splat(0.2);
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const excess = v128.load(this.ratios + at);
      const onset = f32x4.mul(f32x4.sub(v128.load(this.targets + at), onsetStart), fifth);
      const weight = f32x4.add(currentWeight, f32x4.min(maxOnset, f32x4.max(zero, onset)));

      const last = f32x4.div(v128.load(this.signals + at), v128.load(noise + at));
      const ratio = f32x4.add(last, f32x4.mul(weight, f32x4.sub(excess, last)));
      const total = f32x4.add(one, ratio);
      const cleaned = f32x4.div(ratio, total);
      v128.store(this.signals + at, f32x4.mul(f32x4.mul(cleaned, cleaned), v128.load(powers + at)));

      const level = f32x4.mul(f32x4.sub(powersToDecibels(total), threshold), slope);
      const open = f32x4.min(one, f32x4.max(zero, level));
      const openness = smoothstepLanes(open);
      const attenuation = f32x4.mul(depth, v128.load(this.weights + at));
      v128.store(this.targets + at, f32x4.mul(attenuation, f32x4.sub(one, openness)));
    }
  }

  private smooth(bins: i32): void {
    this.sums.load(this.targets, bins);
    // Averaging only raises gains, so that partials stay open.
    for (let bin = 0; bin < bins; bin++) {
      setFloat(this.targets, bin, max(floatAt(this.targets, bin), this.sums.mean(bin, this.smoothing)));
    }
  }

  private extendSkirts(bins: i32): void {
    const step = this.depth / this.skirt;
    let highest: f32 = -1000;
    for (let bin = 0; bin < bins; bin++) {
      highest = max(floatAt(this.targets, bin), highest - step);
      setFloat(this.targets, bin, highest);
    }
    for (let bin = bins - 1; bin >= 0; bin--) {
      highest = max(floatAt(this.targets, bin), highest - step);
      setFloat(this.targets, bin, highest);
    }
  }

  private limitClosing(bins: i32): void {
    const closing = f32x4.splat(this.maxClosing);
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const before = v128.load(this.reductions + at);
      const reduction = f32x4.max(v128.load(this.targets + at), f32x4.sub(before, closing));
      v128.store(this.reductions + at, reduction);
      v128.store(this.gains + at, decibelsToGains(reduction));
    }
  }
}
