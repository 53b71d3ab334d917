import { copyFloats, pointerTo } from './floats';
import { Doubler, Halver } from './half-band';
import { History } from './history';
import { allocateFloats } from './memory';

/** Frames that an oversampler takes at a time. */
export const oversampledPiece: i32 = 128;

/** The oversampling factor. */
export const oversampling: i32 = 8;

/** The reach of the filters for the two higher rates, and their attenuation of images, in dB. */
const middleReach: i32 = 5;
const middleAttenuation: f64 = 72;
const finestReach: i32 = 3;
const finestAttenuation: f64 = 62;
const coarsestAttenuation: f64 = 80;

/**
 * Oversamples one channel by 8, so that distortion causes no aliasing: `raise`, change the new samples in place,
 * `lower`.
 *
 * This attenuates frequencies close to half the sample rate. To avoid that, lower only the difference that the
 * distortion makes, and add it to the signal delayed by `latency`.
 */
export class Oversampler {
  private coarsestUp: Doubler;
  private middleUp: Doubler = new Doubler(middleReach, middleAttenuation, 2 * oversampledPiece);
  private finestUp: Doubler = new Doubler(finestReach, finestAttenuation, 4 * oversampledPiece);
  private finestDown: Halver = new Halver(finestReach, finestAttenuation, 4 * oversampledPiece);
  private middleDown: Halver = new Halver(middleReach, middleAttenuation, 2 * oversampledPiece);
  private coarsestDown: Halver;
  private delay: History;
  private doubled: usize = allocateFloats(2 * oversampledPiece + 8);
  private quadrupled: usize = allocateFloats(4 * oversampledPiece + 8);
  private fine: usize = allocateFloats(oversampling * oversampledPiece + 8);
  private rest: usize;

  /** `latency` is odd. `lag` is the latency of the processing in between, up to two oversampled samples. */
  constructor(
    readonly latency: i32,
    lag: i32 = 0,
  ) {
    const reach = (latency - middleReach) / 2;
    this.coarsestUp = new Doubler(reach, coarsestAttenuation, oversampledPiece);
    this.coarsestDown = new Halver(reach, coarsestAttenuation, oversampledPiece);
    // With this delay, the latency of all filters is a whole number of frames.
    this.rest = pointerTo(0, 2 - lag);
    this.delay = new History(4, oversampling * oversampledPiece);
  }

  clear(): void {
    this.coarsestUp.clear();
    this.middleUp.clear();
    this.finestUp.clear();
    this.delay.clear();
    this.finestDown.clear();
    this.middleDown.clear();
    this.coarsestDown.clear();
  }

  /** Oversamples up to 128 new samples. Returns the address of the `8 * count` results. */
  raise(samples: usize, count: i32): usize {
    this.coarsestUp.process(samples, this.doubled, count);
    this.middleUp.process(this.doubled, this.quadrupled, 2 * count);
    this.finestUp.process(this.quadrupled, this.fine, 4 * count);
    return this.fine;
  }

  /** Writes the downsampled results, and may overwrite the four samples after them. */
  lower(target: usize, count: i32): void {
    const latest = this.delay.advance(oversampling * count);
    copyFloats(latest, this.fine, oversampling * count);
    this.finestDown.process(latest - this.rest, this.quadrupled, 4 * count);
    this.middleDown.process(this.quadrupled, this.doubled, 2 * count);
    this.coarsestDown.process(this.doubled, target, count);
  }
}
