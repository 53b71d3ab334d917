import { decibelsToGains } from '../kit/decibels';
import { fillFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { RunningSums } from '../kit/running-sums';
import { bassBins, NoiseFinder } from './noise-finder';

/** The highest oddness of noise. Lower: noise is missed. Higher: music counts as noise. */
const mostOdd = f32x4.splat(1.15);

/**
 * The speed at which the floor follows noise, and what is added before any was heard, in dB/s. Lower: growing noise
 * stays for longer. Higher: more music counts as noise.
 */
const steadyPace: f32 = 30;
const firstPace: f32 = 60;
/** The time constant with which the doubt about a floor decays while noise is heard near it. */
const hearingSeconds: f32 = 0.15;
/** A floor with less doubt than this is reliable, and others may be derived from it. */
const surelyHeard: f32 = 0.25;
/** So close above a reliable floor, in dB, the lowest bins count as noise without the wait after a bass note. */
const knownReach: f32 = 6;
/**
 * The speed at which the floor sinks under other sound, in dB/s, and what is added while it is only a guess, which is
 * worst in the lowest bins. Lower: more of basses and drums is lost. With a reliable floor nothing is added, or rumble
 * would return under each sentence.
 */
const sinkingPace: f32 = 0.3;
const bassWithdrawalPace: f32 = 60;
const withdrawalPace: f32 = 12;

/** The largest distance of the smoothed level of noise from the floor, in dB. */
const mostAway = f32x4.splat(4);
/**
 * The largest distance of the floor below the sound, in dB. Lower: music is damaged. Higher: it takes longer to
 * return.
 */
const deepEnough = f32x4.splat(36);

/** The standard deviation of the smoothed level of noise, and how far it lies below the mean power, in dB. */
const deviation: f32 = 1.4;
const powerOffset: f32 = 2.5;

/** Frames with a lower mean level count as silence, in dB. */
const silence: f32 = -190;

/** The limits for the floor of a bin above and below the mean around it, in dB. What stands out further is a tone. */
const highestPeak = f32x4.splat(6);
const deepestGap = f32x4.splat(3);
const mostNeighbours = 16;
const steepBins = 32;

/**
 * The first guess is averaged over this time, and limited to this level, in dB. Lower: the first noise stays. Higher:
 * music at the start counts as noise.
 */
const guessSeconds: f32 = 0.03;
const loudestGuess: f32 = -68;
/**
 * For rumble, that limit is higher by this in the first bin, and by `rumbleSlope` less in each of the next, in dB.
 * Lower: more rumble stays. Higher: basses are damaged.
 */
const rumbleHeight = 24;
const rumbleSlope = 3;

const two = f32x4.splat(2);

/**
 * Estimates the level of steady noise in each bin while other sound plays: a running quantile of the smoothed level,
 * which only rises with what `NoiseFinder` takes for noise. The first guess is withdrawn where other sound plays from
 * the start: it is better to leave some noise than to remove music.
 */
export class NoiseFloor {
  private levels: usize;
  /** The uncertainty of each floor: 1 before any noise was heard, decaying to 0 with it. */
  private doubts: usize;
  private means: usize;
  private finder: NoiseFinder;
  private sums: RunningSums;
  /** Frames with sound in them so far. */
  private age: i32 = 0;

  constructor(private largestBins: i32) {
    this.levels = allocateFloats(largestBins + 3);
    this.doubts = allocateFloats(largestBins + 3);
    this.means = allocateFloats(largestBins + 3);
    this.finder = new NoiseFinder(largestBins);
    this.sums = new RunningSums(largestBins);
  }

  restart(): void {
    this.age = 0;
    this.finder.restart();
    fillFloats(this.levels, this.largestBins, silence);
    fillFloats(this.doubts, this.largestBins, 1);
  }

  /**
   * Updates the floor with the powers of a frame, and their levels in dB. `seconds` is the hop, `overlap` the number of
   * frames over each sample, and `share` the quantile to track.
   */
  follow(powers: usize, levels: usize, bins: i32, seconds: f32, overlap: f32, share: f32): void {
    this.sums.take(levels, bins);
    if (this.sums.mean(0, bins) < silence) return;
    this.age++;
    this.finder.listen(levels, bins, seconds, overlap);
    if (this.age <= max(1, <i32>(guessSeconds / seconds))) this.guess(powers, bins, share);
    else this.move(bins, seconds, share);
  }

  /**
   * Writes the mean power of the noise in each bin, raised by `offset` dB. `share` is the quantile that was tracked.
   */
  write(out: usize, bins: i32, share: f32, offset: f32): void {
    this.sums.take(this.levels, bins);
    this.sums.writeMeans(out, 4);
    for (let bin = 0; bin < 8; bin++) setFloat(out, bin, this.sums.mean(bin, bin / 2));
    const raise = f32x4.splat(offset + heightOver(share));
    for (let at = out, end = pointerTo(out, bins); at < end; at += 16) {
      v128.store(at, decibelsToGains(f32x4.mul(two, f32x4.add(v128.load(at), raise))));
    }
  }

  /**
   * Estimates the noise from a single frame, by the harmonic mean of neighbouring bins: it is close to the valleys
   * between the partials of a voice or an instrument. For pure noise, it is 2.4 dB too low.
   */
  private guess(powers: usize, bins: i32, share: f32): void {
    const newness: f32 = 1 / <f32>this.age;
    const raise: f32 = 2.4 - heightOver(share);
    this.sums.take(powers, bins);
    for (let bin = 0; bin < bins; bin++)
      setFloat(this.means, bin, 1 / max<f32>(this.sums.mean(bin, 1), 1e-20));
    this.sums.take(this.means, bins);
    for (let bin = 0; bin < bins; bin++) {
      const reach = min(mostNeighbours, 4 + bin / 2);
      const valleys = <f32>(-10 * Math.log10(this.sums.mean(bin, reach)));
      const loudest = loudestGuess + <f32>max(0, rumbleHeight - rumbleSlope * bin);
      const before = floatAt(this.levels, bin);
      setFloat(this.levels, bin, before + newness * (min(loudest, valleys + raise) - before));
    }
  }

  private move(bins: i32, seconds: f32, share: f32): void {
    this.holdBass();
    const steady = f32x4.splat(steadyPace * seconds);
    const hasty = f32x4.splat(firstPace * seconds);
    const rise = f32x4.splat(share);
    const fall = f32x4.splat(share - 1);
    const sinking = f32x4.splat(-sinkingPace * seconds);
    const bassWithdrawal = f32x4.splat(-bassWithdrawalPace * seconds);
    const withdrawal = f32x4.splat(-withdrawalPace * seconds);
    const bassEnd = pointerTo(0, steepBins);
    const surely = f32x4.splat(surelyHeard);
    const remaining = f32x4.splat(<f32>Math.exp(-seconds / hearingSeconds));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const level = v128.load(this.levels + at);
      const doubt = v128.load(this.doubts + at);
      const heard = v128.load(this.finder.smoothed + at);
      const isSound = f32x4.gt(v128.load(this.finder.oddness + at), mostOdd);
      const isAbove = f32x4.gt(heard, level);

      const pace = f32x4.add(steady, f32x4.mul(doubt, hasty));
      const following = f32x4.mul(pace, v128.bitselect(rise, fall, isAbove));
      const guessed = v128.and(doubt, f32x4.gt(doubt, surely));
      const leaving = f32x4.add(sinking, f32x4.mul(guessed, at < bassEnd ? bassWithdrawal : withdrawal));
      const moved = f32x4.add(level, v128.bitselect(leaving, following, v128.and(isSound, isAbove)));
      const lowest = f32x4.sub(heard, deepEnough);
      v128.store(this.levels + at, f32x4.min(f32x4.max(moved, lowest), f32x4.add(heard, mostAway)));

      const isElsewhere = f32x4.gt(f32x4.abs(f32x4.sub(heard, level)), mostAway);
      const left = v128.bitselect(doubt, f32x4.mul(doubt, remaining), v128.or(isSound, isElsewhere));
      v128.store(this.doubts + at, left);
    }
    this.limitPeaks(bins);
    this.limitPeaks(bins);
    this.carryDown(bins);
  }

  /** Delays the detection of noise after a bass note, unless the level is close to a reliable floor. */
  private holdBass(): void {
    for (let bin = 0; bin < bassBins; bin++) {
      const height = floatAt(this.finder.smoothed, bin) - floatAt(this.levels, bin);
      if (floatAt(this.doubts, bin) < surelyHeard && height < knownReach) continue;
      setFloat(this.finder.oddness, bin, floatAt(this.finder.bassOddness, bin));
    }
  }

  /**
   * Raises each unreliable floor to the next reliable one above it: noise is seldom softer at lower frequencies, where
   * notes may have covered it from the start.
   */
  private carryDown(bins: i32): void {
    let heard = silence;
    for (let bin = bins - 1; bin >= 0; bin--) {
      const level = floatAt(this.levels, bin);
      if (floatAt(this.doubts, bin) < surelyHeard) heard = level;
      else if (level < heard) setFloat(this.levels, bin, min(heard, floatAt(this.finder.smoothed, bin)));
    }
  }

  /** Limits how far the floor of a bin stands out from the mean around it. */
  private limitPeaks(bins: i32): void {
    this.sums.take(this.levels, bins);
    this.sums.writeMeans(this.means, mostNeighbours);
    for (let bin = 0; bin < steepBins; bin++) setFloat(this.means, bin, this.sums.mean(bin, bin / 2));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const usual = v128.load(this.means + at);
      const raised = f32x4.max(v128.load(this.levels + at), f32x4.sub(usual, deepestGap));
      v128.store(this.levels + at, f32x4.min(raised, f32x4.add(usual, highestPeak)));
    }
  }
}

/** The distance from a quantile of the smoothed level of noise up to its mean power, in dB. */
function heightOver(share: f32): f32 {
  // The logistic approximation of the quantiles of a normal distribution.
  return powerOffset + deviation * <f32>(Math.log((1 - <f64>share) / share) / 1.7);
}
