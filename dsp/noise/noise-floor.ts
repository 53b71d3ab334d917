import { decibelsToGains } from '../kit/decibels';
import { fillFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { PrefixSums } from '../kit/prefix-sums';
import { HeldNoiseFloor } from './held-noise-floor';
import { bassBins, NoiseClassifier } from './noise-classifier';

/**
 * The highest distance from noise that still counts as noise. Lower: noise is missed. Higher: music counts as noise.
 */
const maxNoiseDistance = f32x4.splat(1.15);

/**
 * The speed at which the floor follows noise, in dB/s. Lower: growing noise stays for longer. Higher: more music counts
 * as noise.
 */
const trackingSpeed: f32 = 30;
/** The additional speed in proportion to the uncertainty of the floor, in dB/s. */
const initialSpeed: f32 = 60;
/** The time constant with which the uncertainty of a floor decays while there is noise near it. */
const uncertaintySeconds: f32 = 0.15;
/** A floor with less uncertainty than this is reliable, and others may be derived from it. */
const maxReliableUncertainty: f32 = 0.25;
/**
 * The range above a reliable floor, in dB, in which the lowest bins count as noise without the wait after a bass note.
 */
const reliableRange: f32 = 6;
/** The speed at which the floor sinks under other sound, in dB/s. */
const sinkingSpeed: f32 = 0.3;
/**
 * The additional speed in proportion to the uncertainty of the floor, in the first `steepBins` bins and above, in dB/s.
 * Lower: more of basses and drums is lost. Reliable floors don't get it, or rumble would return under each sentence.
 */
const bassWithdrawalSpeed: f32 = 60;
const withdrawalSpeed: f32 = 12;

/** The largest distance of the smoothed level of noise from the floor, in dB. */
const maxDeviation = f32x4.splat(4);
/**
 * The largest distance of the floor below the sound, in dB. Lower: music is damaged. Higher: it takes longer to
 * return.
 */
const maxDepth = f32x4.splat(36);

/** The standard deviation of the smoothed level of noise, and its distance below the mean power, in dB. */
const deviation: f32 = 1.4;
const powerOffset: f32 = 2.5;

/** Frames with a lower mean level count as silence, in dB. */
const silence: f32 = -190;

/** The limits for the floor of a bin above and below the mean around it, in dB. Higher peaks are tones. */
const maxPeak = f32x4.splat(6);
const maxDip = f32x4.splat(3);
const maxNeighbours = 16;
const steepBins = 32;

/**
 * The first guess is averaged over `guessSeconds`, and limited to `maxGuess` dB. Lower: the first noise stays. Higher:
 * music at the start counts as noise.
 */
const guessSeconds: f32 = 0.03;
const maxGuess: f32 = -68;
/**
 * For rumble, `maxGuess` is raised by `rumbleHeight` dB in the first bin, and by `rumbleSlope` dB less in each of the
 * next. Lower: more rumble stays. Higher: basses are damaged.
 */
const rumbleHeight = 24;
const rumbleSlope = 3;

const two = f32x4.splat(2);

/**
 * Estimates the level of steady noise in each bin while other sound plays: a running quantile of the smoothed level,
 * which only rises with what `NoiseClassifier` takes for noise. The first guess is withdrawn where other sound plays
 * from the start: it is better to leave some noise than to remove music.
 */
export class NoiseFloor {
  private levels: usize;
  /** The uncertainty of each floor: 1 before there was any noise, decaying to 0 with it. */
  private uncertainties: usize;
  private means: usize;
  private classifier: NoiseClassifier;
  private held: HeldNoiseFloor;
  private sums: PrefixSums;
  /** The number of frames with sound so far. */
  private age: i32 = 0;

  constructor(private maxBins: i32) {
    this.levels = allocateFloats(maxBins + 3);
    this.uncertainties = allocateFloats(maxBins + 3);
    this.means = allocateFloats(maxBins + 3);
    this.classifier = new NoiseClassifier(maxBins);
    this.held = new HeldNoiseFloor(maxBins);
    this.sums = new PrefixSums(maxBins);
  }

  restart(): void {
    this.age = 0;
    this.classifier.restart();
    fillFloats(this.levels, this.maxBins, silence);
    fillFloats(this.uncertainties, this.maxBins, 1);
  }

  /**
   * Updates the floor with the powers of a frame, and their levels in dB. `seconds` is the hop, `overlap` the number of
   * frames that overlap at each sample, and `quantile` the one to track.
   */
  update(powers: usize, levels: usize, bins: i32, seconds: f32, overlap: f32, quantile: f32): void {
    this.sums.load(levels, bins);
    const mean = this.sums.mean(0, bins);
    if (mean < silence) return;
    this.age++;
    this.classifier.analyze(levels, bins, seconds, overlap);
    if (this.age <= max(1, <i32>(guessSeconds / seconds))) {
      this.estimateInitial(powers, bins, quantile);
      this.held.restart(this.levels, bins);
    } else {
      this.track(bins, seconds, quantile);
      this.held.update(this.levels, levels, mean, bins, seconds, overlap);
    }
  }

  /** Writes the mean power of the noise in each bin, raised by `offset` dB. `quantile` is the one that was tracked. */
  write(out: usize, bins: i32, quantile: f32, offset: f32): void {
    this.sums.load(this.levels, bins);
    this.sums.writeMeans(out, 4);
    for (let bin = 0; bin < 8; bin++) setFloat(out, bin, this.sums.mean(bin, bin / 2));
    const raise = f32x4.splat(offset + quantileOffset(quantile));
    for (let at = out, end = pointerTo(out, bins); at < end; at += 16) {
      v128.store(at, decibelsToGains(f32x4.mul(two, f32x4.add(v128.load(at), raise))));
    }
  }

  /**
   * Estimates the noise from a single frame, by the harmonic mean of neighbouring bins: it is close to the valleys
   * between the partials of a voice or an instrument. For pure noise, it is 2.4 dB too low.
   */
  private estimateInitial(powers: usize, bins: i32, quantile: f32): void {
    const smoothing: f32 = 1 / <f32>this.age;
    const raise: f32 = 2.4 - quantileOffset(quantile);
    this.sums.load(powers, bins);
    for (let bin = 0; bin < bins; bin++)
      setFloat(this.means, bin, 1 / max<f32>(this.sums.mean(bin, 1), 1e-20));
    this.sums.load(this.means, bins);
    for (let bin = 0; bin < bins; bin++) {
      const radius = min(maxNeighbours, 4 + bin / 2);
      const valleys = <f32>(-10 * Math.log10(this.sums.mean(bin, radius)));
      const limit = maxGuess + <f32>max(0, rumbleHeight - rumbleSlope * bin);
      const before = floatAt(this.levels, bin);
      setFloat(this.levels, bin, before + smoothing * (min(limit, valleys + raise) - before));
    }
  }

  private track(bins: i32, seconds: f32, quantile: f32): void {
    this.holdBass();
    const steady = f32x4.splat(trackingSpeed * seconds);
    const initial = f32x4.splat(initialSpeed * seconds);
    const rise = f32x4.splat(quantile);
    const fall = f32x4.splat(quantile - 1);
    const sinking = f32x4.splat(-sinkingSpeed * seconds);
    const bassWithdrawal = f32x4.splat(-bassWithdrawalSpeed * seconds);
    const withdrawal = f32x4.splat(-withdrawalSpeed * seconds);
    const bassEnd = pointerTo(0, steepBins);
    const reliable = f32x4.splat(maxReliableUncertainty);
    const remaining = f32x4.splat(<f32>Math.exp(-seconds / uncertaintySeconds));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const level = v128.load(this.levels + at);
      const uncertainty = v128.load(this.uncertainties + at);
      const smoothed = v128.load(this.classifier.smoothed + at);
      const isSound = f32x4.gt(v128.load(this.classifier.noiseDistance + at), maxNoiseDistance);
      const isAbove = f32x4.gt(smoothed, level);

      const speed = f32x4.add(steady, f32x4.mul(uncertainty, initial));
      const following = f32x4.mul(speed, v128.bitselect(rise, fall, isAbove));
      const guessed = v128.and(uncertainty, f32x4.gt(uncertainty, reliable));
      const leaving = f32x4.add(sinking, f32x4.mul(guessed, at < bassEnd ? bassWithdrawal : withdrawal));
      const moved = f32x4.add(level, v128.bitselect(leaving, following, v128.and(isSound, isAbove)));
      const lowest = f32x4.sub(smoothed, maxDepth);
      v128.store(this.levels + at, f32x4.min(f32x4.max(moved, lowest), f32x4.add(smoothed, maxDeviation)));

      const isOutside = f32x4.gt(f32x4.abs(f32x4.sub(smoothed, level)), maxDeviation);
      const remainder = v128.bitselect(
        uncertainty,
        f32x4.mul(uncertainty, remaining),
        v128.or(isSound, isOutside),
      );
      v128.store(this.uncertainties + at, remainder);
    }
    this.limitPeaks(bins);
    this.limitPeaks(bins);
    this.propagateDown(bins);
  }

  /** Delays the detection of noise after a bass note, unless the level is close to a reliable floor. */
  private holdBass(): void {
    for (let bin = 0; bin < bassBins; bin++) {
      const height = floatAt(this.classifier.smoothed, bin) - floatAt(this.levels, bin);
      if (floatAt(this.uncertainties, bin) < maxReliableUncertainty && height < reliableRange) continue;
      setFloat(this.classifier.noiseDistance, bin, floatAt(this.classifier.bassNoiseDistance, bin));
    }
  }

  /**
   * Raises each unreliable floor to the next reliable one above it: noise is seldom softer at lower frequencies, where
   * notes may have covered it from the start.
   */
  private propagateDown(bins: i32): void {
    let reliableLevel = silence;
    for (let bin = bins - 1; bin >= 0; bin--) {
      const level = floatAt(this.levels, bin);
      if (floatAt(this.uncertainties, bin) < maxReliableUncertainty) reliableLevel = level;
      else if (level < reliableLevel)
        setFloat(this.levels, bin, min(reliableLevel, floatAt(this.classifier.smoothed, bin)));
    }
  }

  /** Limits how far the floor of a bin stands out from the mean around it. */
  private limitPeaks(bins: i32): void {
    this.sums.load(this.levels, bins);
    this.sums.writeMeans(this.means, maxNeighbours);
    for (let bin = 0; bin < steepBins; bin++) setFloat(this.means, bin, this.sums.mean(bin, bin / 2));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const mean = v128.load(this.means + at);
      const raised = f32x4.max(v128.load(this.levels + at), f32x4.sub(mean, maxDip));
      v128.store(this.levels + at, f32x4.min(raised, f32x4.add(mean, maxPeak)));
    }
  }
}

/** The distance from a quantile of the smoothed level of noise up to its mean power, in dB. */
function quantileOffset(quantile: f32): f32 {
  // The logistic approximation of the quantiles of a normal distribution.
  return powerOffset + deviation * <f32>(Math.log((1 - <f64>quantile) / quantile) / 1.7);
}
