import { clearFloats, floatAt, pointerTo, setFloat, sumOfLanes } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { RunningSums } from '../kit/running-sums';

const one = f32x4.splat(1);

/** Bins this much weaker than the strongest say nothing about time. */
const faintest: f32 = 1e-7;
/**
 * What the channels must have in common at a lag for it to count: as a share of their power, or of their frequencies.
 * Spaced microphones hear a chord at several distances, and agree by chance on a few of its partials.
 */
const agreement: f32 = 0.5;
/** Another lag must do so much better than the present one to replace it. */
const advantage: f32 = 1.5;
/** By how much more of the frequencies must agree on a lag than on none: an eighth of a sample does that. */
const clearly: f32 = 0.03;
/** And by how many times more than what channels without anything in common agree on by chance. */
const byChance: f32 = 7;

/**
 * Finds by how many samples the second of two channels lags behind the first, from what their spectra have in common
 * over a while: the generalized cross-correlation of Knapp and Carter, with strong frequencies held back halfway so that
 * the others count too. Channels that have little in common keep the lag that they had, and those that fit as they are
 * have none.
 */
export class LagFinder {
  /** In samples; negative when the second channel is ahead. */
  lag: f32 = 0;

  /** What the channels have in common in each bin, and the power of each; older frames count less and less. */
  private commonRe: usize;
  private commonIm: usize;
  private firstPowers: usize;
  private secondPowers: usize;
  private weightedRe: usize;
  private weightedIm: usize;
  /** What the weighted bins would be if both channels were the same. */
  private possible: usize;
  /** How many bins are strong enough to say something. */
  private counted: f32 = 1;
  /** How many of them go their own way, about: those around a strong tone all follow it. */
  private independent: f32 = 1;
  /** The share of those, faint or strong, whose phases agree with the lag that was refined last. */
  private agreed: f32 = 0;
  private correlation: usize;
  private sums: RunningSums;
  private sumsRe: RunningSums;
  private sumsIm: RunningSums;
  /** How many frames are remembered, each counted by what is left of it. */
  private heard: f32 = 0;
  /** How many frames were searched so far. */
  private frames: f32 = 0;

  constructor(private largestSize: i32) {
    const row = largestSize / 2 + 4;
    this.commonRe = allocateFloats(row);
    this.commonIm = allocateFloats(row);
    this.firstPowers = allocateFloats(row);
    this.secondPowers = allocateFloats(row);
    this.weightedRe = allocateFloats(row);
    this.weightedIm = allocateFloats(row);
    this.possible = allocateFloats(row);
    this.correlation = allocateFloats(largestSize);
    this.sums = new RunningSums(row);
    this.sumsRe = new RunningSums(row);
    this.sumsIm = new RunningSums(row);
  }

  restart(): void {
    const row = this.largestSize / 2 + 4;
    clearFloats(this.commonRe, row);
    clearFloats(this.commonIm, row);
    clearFloats(this.firstPowers, row);
    clearFloats(this.secondPowers, row);
    this.lag = 0;
    this.heard = 0;
    this.frames = 0;
  }

  /** Takes in the spectra of a frame; `kept` of what is known so far stays. */
  listen(frames: OverlapAdd, kept: f32): void {
    const past = f32x4.splat(kept);
    this.heard = this.heard * kept + 1;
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
      keep(this.commonRe + at, past, f32x4.mul(scale, re));
      keep(this.commonIm + at, past, f32x4.mul(scale, im));
      keep(this.firstPowers + at, past, f32x4.mul(scale, a));
      keep(this.secondPowers + at, past, f32x4.mul(scale, b));
    }
  }

  /** Looks for the lag, up to `furthest` samples either way. */
  search(frames: OverlapAdd, furthest: i32): void {
    const total = this.weigh(frames);
    if (total <= 0) return;
    frames.fft.inverse(this.weightedRe, this.weightedIm, this.correlation);
    let best: f32 = 0;
    let found = 0;
    for (let lag = -furthest; lag <= furthest; lag++) {
      const match = this.match(lag, frames);
      if (match <= best) continue;
      best = match;
      found = lag;
    }
    this.frames++;
    const present = this.match(<i32>nearest(this.lag), frames);
    const start = best > advantage * present ? <f32>found : this.lag;
    const lag = this.refine(this.refine(start, frames), frames);
    const agreed = this.agreed;
    // A single frame can agree by chance, and channels that are far apart share less of what the windows let through.
    const enough = agreement * (1 + 1 / this.frames);
    if (best < enough * shared(found, frames) * total && agreed < enough) return;
    const gain = agreed - this.agreementAsTheyAre(frames) - clearly;
    const chance = Math.sqrt(max<f32>(0, 1 - agreed * agreed) / (this.heard * this.independent));
    if (gain <= 0) this.lag = 0;
    else if (gain > byChance * <f32>chance) this.lag = lag;
  }

  /**
   * Writes how the phases of the channels differ around each bin beyond what `lag` explains: as a turn of length 1 where
   * they agree on it, and shorter the less they do. For the frame last searched.
   */
  writeTurns(frames: OverlapAdd, lag: f32, re: usize, im: usize): void {
    const step = (-2 * Math.PI * lag) / frames.size;
    const stepRe = Math.cos(step);
    const stepIm = Math.sin(step);
    let turnRe: f64 = 1;
    let turnIm: f64 = 0;
    for (let bin = 0; bin < frames.bins; bin++) {
      const phaseRe = floatAt(this.weightedRe, bin);
      const phaseIm = floatAt(this.weightedIm, bin);
      setFloat(re, bin, <f32>(phaseRe * turnRe - phaseIm * turnIm));
      setFloat(im, bin, <f32>(phaseRe * turnIm + phaseIm * turnRe));
      const next = turnRe * stepRe - turnIm * stepIm;
      turnIm = turnRe * stepIm + turnIm * stepRe;
      turnRe = next;
    }
    this.sums.take(this.possible, frames.bins);
    this.sumsRe.take(re, frames.bins);
    this.sumsIm.take(im, frames.bins);
    for (let bin = 0; bin < frames.bins; bin++) {
      const reach = 1 + bin / 16;
      const whole = max<f32>(this.sums.mean(bin, reach), 1e-20);
      setFloat(re, bin, this.sumsRe.mean(bin, reach) / whole);
      setFloat(im, bin, this.sumsIm.mean(bin, reach) / whole);
    }
  }

  /** How well the channels match at a lag. */
  private match(lag: i32, frames: OverlapAdd): f32 {
    const value = floatAt(this.correlation, -lag & (frames.size - 1));
    // The further apart, the less of the same sound is in both windows. This makes up for half of it: of repeating
    // sound, the nearest match is the likely one. And a channel that seems inverted seldom is.
    return (value < 0 ? -0.8 * value : value) / shared(lag, frames);
  }

  /** The share of all frequencies, faint or strong, whose phases are the same in both channels. */
  private agreementAsTheyAre(frames: OverlapAdd): f32 {
    let sums = f32x4.splat(0);
    for (let at: usize = 0, end = pointerTo(0, frames.bins); at < end; at += 16) {
      const possible = f32x4.max(v128.load(this.possible + at), f32x4.splat(1e-20));
      sums = f32x4.add(sums, f32x4.div(v128.load(this.weightedRe + at), possible));
    }
    return abs(sumOfLanes(sums)) / this.counted;
  }

  /** Holds strong frequencies back. Answers the size of the correlation if both channels were the same. */
  private weigh(frames: OverlapAdd): f32 {
    const end = pointerTo(0, frames.bins);
    let strongest = f32x4.splat(0);
    for (let at: usize = 0; at < end; at += 16) strongest = f32x4.max(strongest, this.strength(at));
    const least = f32x4.mul(strongest, f32x4.splat(faintest));
    let sum = f32x4.splat(0);
    let counts = f32x4.splat(0);
    let squares = f32x4.splat(0);
    for (let at: usize = 0; at < end; at += 16) {
      const strength = this.strength(at);
      const root = f32x4.sqrt(strength);
      const factor = v128.and(f32x4.gt(strength, least), f32x4.div(one, root));
      v128.store(this.weightedRe + at, f32x4.mul(factor, v128.load(this.commonRe + at)));
      v128.store(this.weightedIm + at, f32x4.mul(factor, v128.load(this.commonIm + at)));
      const whole = f32x4.mul(factor, strength);
      v128.store(this.possible + at, whole);
      sum = f32x4.add(sum, whole);
      squares = f32x4.add(squares, f32x4.mul(whole, whole));
      counts = f32x4.add(counts, v128.and(f32x4.gt(strength, least), one));
    }
    // A constant has no time.
    setFloat(this.weightedRe, 0, 0);
    this.counted = max<f32>(1, sumOfLanes(counts));
    const total = sumOfLanes(sum);
    this.independent = max<f32>(1, (total * total) / max<f32>(sumOfLanes(squares), 1e-30));
    return (2 * total) / <f32>frames.size;
  }

  /** The power that both channels could have in common in four bins. */
  private strength(at: usize): v128 {
    return f32x4.sqrt(f32x4.mul(v128.load(this.firstPowers + at), v128.load(this.secondPowers + at)));
  }

  /** One of Newton's steps towards the lag at which the phases of all frequencies agree best. */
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
      agreed += common / <f64>max<f32>(floatAt(this.possible, bin), 1e-20);
      const next = re * stepRe - im * stepIm;
      im = re * stepIm + im * stepRe;
      re = next;
    }
    this.agreed = <f32>(Math.abs(agreed) / this.counted);
    if (curve == 0) return lag;
    const change = (slope / curve) * (frames.size / (2 * Math.PI));
    return lag + <f32>max(-0.5, min(0.5, change));
  }
}

/** About the root of what two windows over the same sound have in common when they lie so far apart. */
function shared(lag: i32, frames: OverlapAdd): f32 {
  const part = <f32>lag / <f32>frames.span;
  return 1 - 2.4 * part * part;
}

/** Adds a frame's value to what stays of the earlier ones. */
function keep(place: usize, past: v128, value: v128): void {
  v128.store(place, f32x4.add(f32x4.mul(past, v128.load(place)), value));
}
