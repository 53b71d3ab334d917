import { copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** Bins per band. */
const bandBins = 32;
/** The distance below the held floor, in dB, at which all bands together count as faded. */
const minDrop: f32 = 6;
/** The time after a fade in which the floor can be restored, in seconds. */
const maxReturnSeconds: f32 = 2;
/** The speeds at which the held floor follows the present one, also during fades, in dB/s. */
const followingSpeed: f32 = 5;
const fadedFollowingSpeed: f32 = 0.3;

/**
 * Half of the bands have to lie within this range, in dB, or the sound isn't the held noise. Heuristic. Higher: more
 * music counts as noise.
 */
const maxSpread: f32 = 4;
/** The distance above the held floor, in dB, from which on a sound isn't the held noise. */
const maxHeight: f32 = 5;
/** A sound that is further below its recent peak, in dB, decays like a stroke, and isn't a noise that returns. */
const maxDecay: f32 = 1.5;
/** The time constant with which that peak decays. */
const peakSeconds: f32 = 0.1;
const silence: f32 = -200;

/**
 * The gain of the restored floor rises from `minGain` at this speed in dB/s, but by at most `maxRise` dB in the length
 * of a frame, since long frames extend strokes. It is applied from `minRestoredGain` on. Heuristic. Faster: strokes
 * count as noise. Slower: noise stays for longer.
 */
const returnSpeed: f32 = 300;
const maxRise: f32 = 12;
const minGain: f32 = -30;
const minRestoredGain: f32 = -10;

/**
 * Holds the noise floor during a fade and restores it afterwards.
 *
 * A fade lowers all bands below the known noise, which no sound on top of that noise does. After it, the noise has
 * returned as soon as the lower half of the bands has the shape of the held floor.
 */
export class HeldNoiseFloor {
  /** The held floor, in dB. */
  private held: usize;
  /** The distance of each band from the held floor, in dB, in ascending order. */
  private heights: usize;
  private gain: f32 = 0;
  /** The recent peak of the mean level, in dB. */
  private peak: f32 = 0;
  /** The time in which the floor can still be restored, in seconds. */
  private remaining: f32 = 0;

  constructor(maxBins: i32) {
    this.held = allocateFloats(maxBins + 3);
    this.heights = allocateFloats(maxBins / bandBins);
  }

  restart(floor: usize, bins: i32): void {
    copyFloats(this.held, floor, bins);
    this.gain = minGain;
    this.peak = silence;
    this.remaining = 0;
  }

  /**
   * Raises `floor` to the held one while its noise returns. `levels` are those of the present frame, and `mean` is
   * their mean, in dB. `seconds` is the hop, `overlap` the number of frames that overlap at each sample.
   */
  update(floor: usize, levels: usize, mean: f32, bins: i32, seconds: f32, overlap: f32): void {
    const last = bins / bandBins - 1;
    this.measureBands(levels, last);
    const lowest = floatAt(this.heights, 0);
    const height = floatAt(this.heights, last / 4);
    const spread = floatAt(this.heights, last / 2) - lowest;
    this.peak = max(mean, this.peak + (mean - this.peak) * <f32>(1 - Math.exp(-seconds / peakSeconds)));
    const isNoise = spread < maxSpread && height < maxHeight && mean > this.peak - maxDecay;
    const rise = min(returnSpeed * seconds, maxRise / overlap);
    this.gain = isNoise ? min(min<f32>(0, height), this.gain + rise) : minGain;
    this.remaining = floatAt(this.heights, last) < -minDrop ? maxReturnSeconds : this.remaining - seconds;

    const isFaded = this.remaining > 0;
    if (isFaded && this.gain > minRestoredGain) this.restore(floor, bins);
    this.follow(floor, bins, seconds * (isFaded ? fadedFollowingSpeed : followingSpeed));
  }

  private measureBands(levels: usize, last: i32): void {
    for (let band = 0; band <= last; band++) {
      const start = pointerTo(0, band * bandBins);
      let sum = f32x4.splat(0);
      for (let at = start, end = pointerTo(start, bandBins); at < end; at += 16) {
        sum = f32x4.add(sum, f32x4.sub(v128.load(levels + at), v128.load(this.held + at)));
      }
      const pairs = f32x4.add(sum, v128.shuffle<f32>(sum, sum, 2, 3, 0, 1));
      const height = (f32x4.extract_lane(pairs, 0) + f32x4.extract_lane(pairs, 1)) / <f32>bandBins;
      // An insertion sort.
      let position = band;
      for (; position > 0 && floatAt(this.heights, position - 1) > height; position--) {
        setFloat(this.heights, position, floatAt(this.heights, position - 1));
      }
      setFloat(this.heights, position, height);
    }
  }

  private restore(floor: usize, bins: i32): void {
    const gain = f32x4.splat(this.gain);
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const restored = f32x4.add(v128.load(this.held + at), gain);
      v128.store(floor + at, f32x4.max(v128.load(floor + at), restored));
    }
  }

  private follow(floor: usize, bins: i32, maxChange: f32): void {
    const highest = f32x4.splat(maxChange);
    const lowest = f32x4.splat(-maxChange);
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const held = v128.load(this.held + at);
      const change = f32x4.max(lowest, f32x4.min(highest, f32x4.sub(v128.load(floor + at), held)));
      v128.store(this.held + at, f32x4.add(held, change));
    }
  }
}
