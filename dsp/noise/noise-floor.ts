import { decibelsToGains } from '../kit/decibels';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { RunningSums } from '../kit/running-sums';

/** How fast the floor can follow, in dB a second, and how fast right after the start. */
const steadyPace: f32 = 40;
const firstPace: f32 = 400;
/** What lies this far above the floor, in dB, is probably sound, and lifts it at a quarter of the pace. */
const clearSound = f32x4.splat(20);

const zero = f32x4.splat(0);

/** Frames this quiet hold no noise to learn from, in dB a bin. */
const silence: f32 = -190;

/** How far a bin's floor may stand out from those around it; what stands out further is a tone and no hiss. */
const highestPeak: f32 = 6;

/**
 * The level of steady noise in each bin, found while other sound plays over it: the level that the bin stays under for
 * a certain share of the time. Tones never count as noise, however long they last.
 */
export class NoiseFloor {
  /** In dB, one a bin. */
  private levels: usize;
  private sums: RunningSums;
  /** Frames with sound in them so far. */
  private age: i32 = 0;
  private seconds: f32 = 0;

  constructor(largestBins: i32) {
    this.levels = allocateFloats(largestBins + 3);
    this.sums = new RunningSums(largestBins);
  }

  restart(): void {
    this.age = 0;
    this.seconds = 0;
  }

  /**
   * Takes in the levels of a frame that begins `seconds` after the last one, with `overlap` frames over each sample.
   * `share` of all frames are taken to lie under the floor's level.
   */
  follow(levels: usize, bins: i32, seconds: f32, overlap: i32, share: f32): void {
    this.sums.take(levels, bins);
    if (this.sums.mean(0, bins) < silence) return;
    if (this.age <= overlap) {
      // Sound has not reached the whole window yet, and every frame is a better guess than the last.
      this.age++;
      this.begin(levels, bins, -quantileOffset(share) - filling(<f64>this.age / overlap));
      return;
    }
    this.seconds += seconds;
    const reach = max(steadyPace, firstPace / (1 + 40 * this.seconds)) * seconds;
    const rise = f32x4.splat(reach * share);
    const slowRise = f32x4.splat((reach * share) / 4);
    const fall = f32x4.splat(-reach * (1 - share));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const floor = v128.load(this.levels + at);
      const above = f32x4.sub(v128.load(levels + at), floor);
      const up = v128.bitselect(slowRise, rise, f32x4.gt(above, clearSound));
      const step = v128.bitselect(up, fall, f32x4.gt(above, zero));
      v128.store(this.levels + at, f32x4.add(floor, step));
    }
    this.lowerPeaks(bins);
    this.lowerPeaks(bins);
  }

  /** Writes the mean power of the noise in each bin, raised by `offset` dB. `share` is that of `follow`. */
  write(out: usize, bins: i32, share: f32, offset: f32): void {
    this.sums.take(this.levels, bins);
    for (let bin = 0; bin < bins; bin++) setFloat(out, bin, this.sums.mean(bin, 2));
    const raise = f32x4.splat(quantileOffset(share) + offset);
    const two = f32x4.splat(2);
    for (let at = out, end = pointerTo(out, bins); at < end; at += 16) {
      v128.store(at, decibelsToGains(f32x4.mul(two, f32x4.add(v128.load(at), raise))));
    }
  }

  /**
   * The first guess, from a single frame: the level in the valleys between neighbouring bins, which a voice or an
   * instrument leaves free for the noise. The mean of 1 / amplitude finds them, and reads 5 dB low for pure noise.
   */
  private begin(levels: usize, bins: i32, offset: f32): void {
    const minus = f32x4.splat(-1);
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      v128.store(this.levels + at, decibelsToGains(f32x4.mul(v128.load(levels + at), minus)));
    }
    this.sums.take(this.levels, bins);
    for (let bin = 0; bin < bins; bin++) {
      const valleys = <f32>(-20 * Math.log10(this.sums.mean(bin, neighbours(bin))));
      setFloat(this.levels, bin, valleys + 5 + offset);
    }
  }

  private lowerPeaks(bins: i32): void {
    this.sums.take(this.levels, bins);
    for (let bin = 0; bin < bins; bin++) {
      const highest = this.sums.mean(bin, neighbours(bin)) + highestPeak;
      if (floatAt(this.levels, bin) > highest) setFloat(this.levels, bin, highest);
    }
  }
}

/** How many bins on either side tell what is usual around one; fewer at low frequencies, where noise is steep. */
function neighbours(bin: i32): i32 {
  return min(16, 2 + bin / 2);
}

/** How far the mean power of noise lies above the level that it stays under for a share of the time, in dB. */
function quantileOffset(share: f32): f32 {
  return <f32>(-10 * Math.log10(-Math.log(1 - <f64>share)));
}

/** The power of a frame, in dB, when sound has reached a part of its Hann window. */
function filling(part: f64): f32 {
  if (part >= 1) return 0;
  const turn = 2 * Math.PI * part;
  return <f32>(10 * Math.log10((turn - (4 / 3) * Math.sin(turn) + Math.sin(2 * turn) / 6) / (2 * Math.PI)));
}
