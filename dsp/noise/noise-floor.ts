import { decibelsToGains } from '../kit/decibels';
import { fillFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { RunningSums } from '../kit/running-sums';
import { bassBins, NoiseFinder } from './noise-finder';

/** What is less like noise than this is other sound. */
const mostOdd = f32x4.splat(1.15);

/** How fast the floor follows noise, in dB a second, and how much faster where none was heard before. */
const steadyPace: f32 = 30;
const firstPace: f32 = 60;
/** After so many seconds of noise around the floor of a bin, most of the doubt about it is gone. */
const hearingSeconds: f32 = 0.15;
/** With less doubt than this, noise was heard for long enough to tell of others. */
const surelyHeard: f32 = 0.25;
/** What sounds like such noise again, and is no more than this above its floor, is taken for it at once, in dB. */
const knownReach: f32 = 6;
/**
 * How fast the floor sinks under other sound, in dB a second, and how much faster where it was only guessed: a bass
 * leaves no valleys to guess from, but higher up a guess is mostly right. What was surely heard is no guess, or rumble
 * would come back under each sentence.
 */
const sinkingPace: f32 = 0.3;
const bassWithdrawalPace: f32 = 60;
const withdrawalPace: f32 = 12;

/** The evened level of noise never lies further than this from the floor, in dB. */
const mostAway = f32x4.splat(4);
/** A floor this far under the sound changes nothing, in dB: there it is deep enough, and soon back. */
const deepEnough = f32x4.splat(36);

/** The evened level of noise has this deviation, in dB, and lies this far under the level of its mean power. */
const deviation: f32 = 1.4;
const powerOffset: f32 = 2.5;

/** Frames this quiet hold no noise to learn from, in dB a bin. */
const silence: f32 = -190;

/** How far a bin's floor may stand out from those around it; what stands out further is a tone and no hiss. */
const highestPeak = f32x4.splat(6);
const deepestGap = f32x4.splat(3);
const mostNeighbours = 16;
const steepBins = 32;

/** The first guess is the mean of what the frames of this time say, and never louder than this, in dB a bin. */
const guessSeconds: f32 = 0.03;
const loudestGuess: f32 = -68;
/** Rumble may be: by so many dB in the first bin, and less in each of the next. */
const rumbleHeight = 24;
const rumbleSlope = 3;

const two = f32x4.splat(2);

/**
 * The level of steady noise in each bin, found while other sound plays over it: the level that noise stays under for a
 * certain share of the time. Only what sounds like noise lifts it. Where other sound was heard from the start, the first
 * guess is taken back: better some noise is left than music taken for it.
 */
export class NoiseFloor {
  private levels: usize;
  /** 1 where no noise was heard yet, falling to 0 as it is. */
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
   * Takes in the powers of a frame, and their levels in dB. It begins `seconds` after the last one, and is one of
   * `overlap` that lie over each sample. Noise is to stay under the floor for `share` of the time.
   */
  follow(powers: usize, levels: usize, bins: i32, seconds: f32, overlap: f32, share: f32): void {
    this.sums.take(levels, bins);
    if (this.sums.mean(0, bins) < silence) return;
    this.age++;
    this.finder.listen(levels, bins, seconds, overlap);
    if (this.age <= max(1, <i32>(guessSeconds / seconds))) this.guess(powers, bins, share);
    else this.move(bins, seconds, share);
  }

  /** Writes the mean power of the noise in each bin, raised by `offset` dB, for the `share` that it was found with. */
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
   * Guesses the noise from a single frame, by the level in the valleys between neighbouring bins: a voice or an
   * instrument leaves them free. The harmonic mean finds them, and reads 2.4 dB low for pure noise.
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
    this.recallBass();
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
      const heard = v128.load(this.finder.evened + at);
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
    this.evenOut(bins);
    this.evenOut(bins);
    this.carryDown(bins);
  }

  /** A bass counts on after its note, unless what is heard then is noise that is known. */
  private recallBass(): void {
    for (let bin = 0; bin < bassBins; bin++) {
      const height = floatAt(this.finder.evened, bin) - floatAt(this.levels, bin);
      if (floatAt(this.doubts, bin) < surelyHeard && height < knownReach) continue;
      setFloat(this.finder.oddness, bin, floatAt(this.finder.bassOddness, bin));
    }
  }

  /**
   * Noise is seldom softer towards the lows. Where notes have covered it from the start, the floor is at least as high as
   * further up, where it was heard between or above their partials.
   */
  private carryDown(bins: i32): void {
    let heard = silence;
    for (let bin = bins - 1; bin >= 0; bin--) {
      const level = floatAt(this.levels, bin);
      if (floatAt(this.doubts, bin) < surelyHeard) heard = level;
      else if (level < heard) setFloat(this.levels, bin, min(heard, floatAt(this.finder.evened, bin)));
    }
  }

  /** Brings back what stands out too far. */
  private evenOut(bins: i32): void {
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

/** How far the mean power of noise lies above the evened level that it stays under for a share of the time, in dB. */
function heightOver(share: f32): f32 {
  // Near enough the quantiles of a normal distribution.
  return powerOffset + deviation * <f32>(Math.log((1 - <f64>share) / share) / 1.7);
}
