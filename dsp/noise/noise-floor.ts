import { decibelsToGains, powersToDecibels } from '../kit/decibels';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { RunningSums } from '../kit/running-sums';

/** How fast the floor can follow, in dB a second, and how fast right after the start. */
const steadyPace: f32 = 100;
const firstPace: f32 = 400;
/** What lies this far above the floor, in dB, is probably sound, and lifts it at a quarter of the pace. */
const clearSound = f32x4.splat(20);
/**
 * Where the mean level of neighbouring bins lies further than this under the level of their mean power, in dB, there are
 * tones, which hardly lift the floor. Noise has 2.5 dB.
 */
const flatNoise = f32x4.splat(-5);

const zero = f32x4.splat(0);
const two = f32x4.splat(2);

/** Frames this quiet hold no noise to learn from, in dB a bin. */
const silence: f32 = -190;

/** How far a bin's floor may stand out from those around it; what stands out further is a tone and no hiss. */
const highestPeak: f32 = 6;
const deepestGap: f32 = 3;
const mostNeighbours = 16;

/** In the lowest bins noise may fall by 10 dB an octave, as rumble does, and is no tone for that. */
const steepBins = 32;
const steepSlope: f64 = 32;

/** The first guess is the mean of what the frames of this time say. */
const guessSeconds: f32 = 0.03;

/**
 * The level of steady noise in each bin, found while other sound plays over it: from the level that the bin stays under
 * for a certain share of the time. Tones never count as noise, however long they last.
 */
export class NoiseFloor {
  /** The mean power of the noise in each bin, in dB. */
  private levels: usize;
  private means: usize;
  private flatness: usize;
  private sums: RunningSums;
  /** What makes the steepest noise even: dB for each bin, and the same as factors for powers. */
  private slope: usize = allocateFloats(steepBins + mostNeighbours);
  private factors: usize = allocateFloats(steepBins + mostNeighbours);
  /** Frames with sound in them so far. */
  private age: i32 = 0;
  private seconds: f32 = 0;

  constructor(private largestBins: i32) {
    this.levels = allocateFloats(largestBins + 3);
    this.means = allocateFloats(largestBins + 3);
    this.flatness = allocateFloats(largestBins + 3);
    this.sums = new RunningSums(largestBins);
    for (let bin = 0; bin < steepBins + mostNeighbours; bin++) {
      setFloat(this.slope, bin, <f32>(steepSlope * Math.log10(<f64>bin + 1)));
      setFloat(this.factors, bin, <f32>Math.pow(<f64>bin + 1, steepSlope / 10));
    }
  }

  restart(): void {
    this.age = 0;
    this.seconds = 0;
    for (let bin = 0; bin < this.largestBins; bin++) setFloat(this.levels, bin, silence);
  }

  /**
   * Takes in the powers of a frame, and their levels in dB. It begins `seconds` after the last one.
   * For `share` of all frames a bin holds noise that lies under its median.
   */
  follow(powers: usize, levels: usize, bins: i32, seconds: f32, share: f32): void {
    this.sums.take(levels, bins);
    if (this.sums.mean(0, bins) < silence) return;
    this.age++;
    this.measureFlatness(powers, levels, bins);
    if (this.age <= max(1, <i32>(guessSeconds / seconds))) return this.guess(powers, bins, 1 / <f32>this.age);
    this.seconds += seconds;
    const pace = max(steadyPace, firstPace / (1 + 40 * this.seconds)) * seconds;
    const rise = f32x4.splat(pace * share);
    const slowRise = f32x4.splat((pace * share) / 4);
    const tonalRise = f32x4.splat((pace * share) / 16);
    const fall = f32x4.splat(-pace * (1 - share));
    const offset = f32x4.splat(quantileOffset(share));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const level = v128.load(this.levels + at);
      const above = f32x4.sub(f32x4.add(v128.load(levels + at), offset), level);
      const noisyRise = v128.bitselect(slowRise, rise, f32x4.gt(above, clearSound));
      const up = v128.bitselect(noisyRise, tonalRise, f32x4.gt(v128.load(this.flatness + at), flatNoise));
      const step = v128.bitselect(up, fall, f32x4.gt(above, zero));
      v128.store(this.levels + at, f32x4.add(level, step));
    }
    this.evenOut(bins);
    this.evenOut(bins);
  }

  /** Writes the mean power of the noise in each bin, raised by `offset` dB. */
  write(out: usize, bins: i32, offset: f32): void {
    this.sums.take(this.levels, bins);
    this.sums.writeMeans(out, 4);
    const raise = f32x4.splat(offset);
    for (let at = out, end = pointerTo(out, bins); at < end; at += 16) {
      v128.store(at, decibelsToGains(f32x4.mul(two, f32x4.add(v128.load(at), raise))));
    }
  }

  /**
   * Guesses the noise from a single frame, by the level in the valleys between neighbouring bins: a voice or an
   * instrument leaves them free. The harmonic mean finds them, and reads 2.4 dB low for pure noise.
   */
  private guess(powers: usize, bins: i32, share: f32): void {
    this.sums.take(powers, bins);
    for (let bin = 0; bin < bins; bin++)
      setFloat(this.means, bin, 1 / max<f32>(this.sums.mean(bin, 1), 1e-20));
    this.sums.take(this.means, bins);
    for (let bin = 0; bin < bins; bin++) {
      const valleys = <f32>(-10 * Math.log10(this.sums.mean(bin, neighbours(bin))));
      const tonal = min<f32>(0, floatAt(this.flatness, bin) + 5) * 2;
      const others: f32 = (1 - share) * floatAt(this.levels, bin);
      setFloat(this.levels, bin, others + share * (valleys + 2.4 + tonal));
    }
  }

  /** Finds out how far the mean level around each bin lies above the level of the mean power. */
  private measureFlatness(powers: usize, levels: usize, bins: i32): void {
    this.sums.take(levels, bins);
    this.sums.writeMeans(this.means, mostNeighbours);
    this.sums.take(powers, bins);
    this.sums.writeMeans(this.flatness, mostNeighbours);
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const level = powersToDecibels(v128.load(this.flatness + at));
      v128.store(this.flatness + at, f32x4.sub(v128.load(this.means + at), level));
    }
    for (let bin = 0; bin < min(bins, steepBins); bin++) {
      const flatness = this.steepMean(levels, bin, bins) - this.steepLevel(powers, bin, bins);
      setFloat(this.flatness, bin, max(floatAt(this.flatness, bin), flatness));
    }
  }

  /** The level of the mean power around a bin, as it would be there if all of it were noise that falls steeply. */
  private steepLevel(powers: usize, bin: i32, bins: i32): f32 {
    const first = max(0, bin - neighbours(bin));
    const end = min(bins, bin + neighbours(bin) + 1);
    let sum: f64 = 1e-20;
    for (let i = first; i < end; i++) sum += <f64>floatAt(powers, i) * floatAt(this.factors, i);
    return <f32>(10 * Math.log10(sum / (end - first))) - floatAt(this.slope, bin);
  }

  /** The mean of the levels around a bin in the same way. */
  private steepMean(levels: usize, bin: i32, bins: i32): f32 {
    const first = max(0, bin - neighbours(bin));
    const end = min(bins, bin + neighbours(bin) + 1);
    let sum: f32 = 0;
    for (let i = first; i < end; i++) sum += floatAt(levels, i) + floatAt(this.slope, i);
    return sum / <f32>(end - first) - floatAt(this.slope, bin);
  }

  /** Brings back what stands out too far. */
  private evenOut(bins: i32): void {
    this.sums.take(this.levels, bins);
    this.sums.writeMeans(this.means, mostNeighbours);
    const lows = min(bins, steepBins);
    for (let bin = 0; bin < lows; bin++) setFloat(this.means, bin, this.steepMean(this.levels, bin, bins));
    for (let bin = 0; bin < lows; bin++) {
      const usual = this.sums.mean(bin, neighbours(bin));
      const steep = floatAt(this.means, bin);
      const raised = max(floatAt(this.levels, bin), min(usual, steep) - deepestGap);
      setFloat(this.levels, bin, min(raised, max(usual, steep) + highestPeak));
    }
    const peak = f32x4.splat(highestPeak);
    const gap = f32x4.splat(deepestGap);
    for (let at = pointerTo(0, lows), end = pointerTo(0, bins); at < end; at += 16) {
      const usual = v128.load(this.means + at);
      const raised = f32x4.max(v128.load(this.levels + at), f32x4.sub(usual, gap));
      v128.store(this.levels + at, f32x4.min(raised, f32x4.add(usual, peak)));
    }
  }
}

/** How many bins on either side tell what is usual around one; fewer at low frequencies, where noise is steep. */
function neighbours(bin: i32): i32 {
  return min(mostNeighbours, 4 + bin / 2);
}

/** How far the mean power of noise lies above the level that it stays under for a share of the time, in dB. */
function quantileOffset(share: f32): f32 {
  return <f32>(-10 * Math.log10(-Math.log(1 - <f64>share)));
}
