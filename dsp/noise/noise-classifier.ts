import { clearFloats, copyFloats, fillFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { PrefixSums } from '../kit/prefix-sums';

/**
 * The time constant of the smoothed levels: seconds plus frames. Lower: less rumble is found. Higher: more of basses
 * and drums counts as noise.
 */
const smoothingSeconds: f32 = 0.05;
const smoothingFrames: f32 = 1.5;

/** The time constant of the variance of the levels. */
const varianceSeconds: f32 = 0.3;
/** The variance of the levels of noise, in dB², and the limits for that of other sound. */
const initialVariance: f32 = 30;
const minVariance = f32x4.splat(1);
const maxVariance = f32x4.splat(120);
/**
 * The weights of a high variance, as of strokes and voices, and of a low one, as of held tones. Heuristic. Lower: more
 * music counts as noise. Higher: less noise is found, or none.
 */
const highVarianceWeight = f32x4.splat(1 / 60);
const lowVarianceWeight = f32x4.splat(5);

/**
 * The weight of a bin's squared distance from the mean level around it: 2 dB² for noise, far more for partials.
 * Heuristic. Lower: more music counts as noise. Higher: less rumble is found.
 */
const unevennessWeight: f32 = 1 / 8;
const maxUnevenness = f32x4.splat(4);

/**
 * Bins on each side for the mean around a bin. Below `steepBins` there are fewer: rumble falls steeply.
 */
const neighbours = 16;
const steepBins = 32;
/**
 * In these lowest bins, a bass sounds like noise between two notes. So their distance from noise decays slowly: the
 * time constant is `bassMemory`, in s², divided by the duration of a frame.
 */
export const bassBins = 8;
const bassMemory: f32 = 0.032;

/**
 * Tells noise from other sound, bin by bin. Noise has a smooth spectrum, and levels that vary by a known variance.
 * Chords, notes and strokes differ in one or the other.
 */
export class NoiseClassifier {
  /** The levels in dB, smoothed over time. */
  readonly smoothed: usize;
  /** The distance of the sound around each bin from noise. That of noise itself is below 1.15. */
  readonly noiseDistance: usize;
  /** The distance of the lowest bins from noise, with a slow decay. */
  readonly bassNoiseDistance: usize = allocateFloats(bassBins);
  private variances: usize;
  private means: usize;
  private sums: PrefixSums;
  private frames: i32 = 0;

  constructor(private maxBins: i32) {
    this.smoothed = allocateFloats(maxBins + 3);
    this.noiseDistance = allocateFloats(maxBins + 3);
    this.variances = allocateFloats(maxBins + 3);
    this.means = allocateFloats(maxBins + 3);
    this.sums = new PrefixSums(maxBins);
  }

  restart(): void {
    this.frames = 0;
    clearFloats(this.bassNoiseDistance, bassBins);
    fillFloats(this.variances, this.maxBins, initialVariance);
  }

  /**
   * Analyses the levels of a frame. `seconds` is the hop, `overlap` the number of frames that overlap at each sample.
   */
  analyze(levels: usize, bins: i32, seconds: f32, overlap: f32): void {
    const smoothingTime = smoothingSeconds + smoothingFrames * overlap * seconds;
    this.frames++;
    if (this.frames == 1) copyFloats(this.smoothed, levels, bins);
    this.smooth(levels, bins, seconds, smoothingTime);
    // The spectrum of the first frames is uneven by chance.
    this.classify(bins, min<f32>(1, (<f32>this.frames * seconds) / (3 * smoothingTime)) * unevennessWeight);
    this.holdBass(<f32>Math.exp((-seconds * seconds * overlap) / bassMemory));
  }

  private smooth(levels: usize, bins: i32, seconds: f32, smoothingTime: f32): void {
    const smoothing = f32x4.splat(
      max<f32>(1 / <f32>this.frames, 1 - <f32>Math.exp(-seconds / smoothingTime)),
    );
    const varianceSmoothing = f32x4.splat(1 - <f32>Math.exp(-seconds / varianceSeconds));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const smoothed = v128.load(this.smoothed + at);
      const variance = v128.load(this.variances + at);
      const deviation = f32x4.sub(v128.load(levels + at), smoothed);
      v128.store(this.smoothed + at, f32x4.add(smoothed, f32x4.mul(smoothing, deviation)));
      const change = f32x4.sub(f32x4.min(maxVariance, f32x4.mul(deviation, deviation)), variance);
      v128.store(this.variances + at, f32x4.add(variance, f32x4.mul(varianceSmoothing, change)));
    }
  }

  private classify(bins: i32, weight: f32): void {
    const uneven = f32x4.splat(weight);
    this.sums.load(this.smoothed, bins);
    this.sums.writeMeans(this.means, neighbours);
    for (let bin = 0; bin < steepBins; bin++) setFloat(this.means, bin, this.sums.mean(bin, bin / 2));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const deviation = f32x4.sub(v128.load(this.smoothed + at), v128.load(this.means + at));
      const unevenness = f32x4.min(maxUnevenness, f32x4.mul(uneven, f32x4.mul(deviation, deviation)));
      const variance = f32x4.max(minVariance, v128.load(this.variances + at));
      const variation = f32x4.add(
        f32x4.mul(highVarianceWeight, variance),
        f32x4.div(lowVarianceWeight, variance),
      );
      v128.store(this.means + at, f32x4.add(unevenness, variation));
    }
    // The first bin is real, not complex, and has a higher variance than others.
    setFloat(this.means, 0, floatAt(this.means, 1));
    this.sums.load(this.means, bins);
    this.sums.writeMeans(this.noiseDistance, neighbours);
    for (let bin = 0; bin < steepBins; bin++)
      setFloat(this.noiseDistance, bin, this.sums.mean(bin, 1 + bin / 2));
  }

  private holdBass(kept: f32): void {
    for (let bin = 0; bin < bassBins; bin++) {
      const now = floatAt(this.noiseDistance, bin);
      setFloat(
        this.bassNoiseDistance,
        bin,
        max(now, now + (floatAt(this.bassNoiseDistance, bin) - now) * kept),
      );
    }
  }
}
