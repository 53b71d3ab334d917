import { copyFloats, pointerTo } from './floats';
import { HalfBandDownsampler, HalfBandUpsampler } from './half-band';
import { History } from './history';
import { allocateFloats } from './memory';

/** Frames that an oversampler takes at a time. */
export const maxOversampledFrames: i32 = 128;

/** The oversampling factor. */
export const oversampling: i32 = 8;

/** The half-width of the filters for 4 and 8 times the rate, and the attenuation of images for each rate, in dB. */
const halfWidth4: i32 = 5;
const attenuation4: f64 = 72;
const halfWidth8: i32 = 3;
const attenuation8: f64 = 62;
const attenuation2: f64 = 80;

/**
 * Oversamples one channel by 8, so that distortion causes no aliasing: `upsample`, change the new samples in place,
 * `downsample`.
 *
 * This attenuates frequencies close to half the sample rate. To avoid that, downsample only the difference that the
 * distortion makes, and add it to the signal delayed by `latency`.
 */
export class Oversampler {
  private upTo2: HalfBandUpsampler;
  private upTo4: HalfBandUpsampler = new HalfBandUpsampler(
    halfWidth4,
    attenuation4,
    2 * maxOversampledFrames,
  );
  private upTo8: HalfBandUpsampler = new HalfBandUpsampler(
    halfWidth8,
    attenuation8,
    4 * maxOversampledFrames,
  );
  private downTo4: HalfBandDownsampler = new HalfBandDownsampler(
    halfWidth8,
    attenuation8,
    4 * maxOversampledFrames,
  );
  private downTo2: HalfBandDownsampler = new HalfBandDownsampler(
    halfWidth4,
    attenuation4,
    2 * maxOversampledFrames,
  );
  private downTo1: HalfBandDownsampler;
  private delay: History;
  private doubled: usize = allocateFloats(2 * maxOversampledFrames + 8);
  private quadrupled: usize = allocateFloats(4 * maxOversampledFrames + 8);
  private oversampled: usize = allocateFloats(oversampling * maxOversampledFrames + 8);
  private alignment: usize;

  /** `latency` is odd. `innerLatency` is that of the processing in between, up to two oversampled samples. */
  constructor(
    readonly latency: i32,
    innerLatency: i32 = 0,
  ) {
    const halfWidth = (latency - halfWidth4) / 2;
    this.upTo2 = new HalfBandUpsampler(halfWidth, attenuation2, maxOversampledFrames);
    this.downTo1 = new HalfBandDownsampler(halfWidth, attenuation2, maxOversampledFrames);
    // With this delay, the latency of all filters is a whole number of frames.
    this.alignment = pointerTo(0, 2 - innerLatency);
    this.delay = new History(4, oversampling * maxOversampledFrames);
  }

  clear(): void {
    this.upTo2.clear();
    this.upTo4.clear();
    this.upTo8.clear();
    this.delay.clear();
    this.downTo4.clear();
    this.downTo2.clear();
    this.downTo1.clear();
  }

  /** Oversamples up to 128 new samples. Returns the address of the `8 * count` results. */
  upsample(samples: usize, count: i32): usize {
    this.upTo2.process(samples, this.doubled, count);
    this.upTo4.process(this.doubled, this.quadrupled, 2 * count);
    this.upTo8.process(this.quadrupled, this.oversampled, 4 * count);
    return this.oversampled;
  }

  /** Writes the downsampled results, and may overwrite the four samples after them. */
  downsample(target: usize, count: i32): void {
    const latest = this.delay.advance(oversampling * count);
    copyFloats(latest, this.oversampled, oversampling * count);
    this.downTo4.process(latest - this.alignment, this.quadrupled, 4 * count);
    this.downTo2.process(this.quadrupled, this.doubled, 2 * count);
    this.downTo1.process(this.doubled, target, count);
  }
}
