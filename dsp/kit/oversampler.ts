import { copyFloats, pointerTo } from './floats';
import { Doubler, Halver } from './half-band';
import { History } from './history';
import { allocateFloats } from './memory';

/** Frames that an oversampler takes at a time. */
export const oversampledPiece: i32 = 128;

/** How many fine samples make one. */
export const oversampling: i32 = 8;

/** How far the two finer doublings look, and how well they keep mirrored frequencies out, in dB. */
const middleReach: i32 = 5;
const middleAttenuation: f64 = 72;
const finestReach: i32 = 3;
const finestAttenuation: f64 = 62;
const coarsestAttenuation: f64 = 80;

/**
 * Lets one channel be distorted at eight times its sample rate, so that overtones which the rate cannot hold
 * are taken out before they come back as wrong tones: `raise`, change the fine samples in place, `lower`.
 *
 * Content close to half the sample rate is weakened. Lower only what the distortion adds, and add that to the
 * signal delayed by `latency`: what isn't distorted then stays as it was.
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

  /** `latency` is odd. What happens to the fine samples may itself lag by up to two of them: `lag`. */
  constructor(
    readonly latency: i32,
    lag: i32 = 0,
  ) {
    const reach = (latency - middleReach) / 2;
    this.coarsestUp = new Doubler(reach, coarsestAttenuation, oversampledPiece);
    this.coarsestDown = new Halver(reach, coarsestAttenuation, oversampledPiece);
    // With so much more, the doublings there and back add up to whole frames.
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

  /** Answers where the `8 * count` fine samples of up to 128 new ones lie. */
  raise(samples: usize, count: i32): usize {
    this.coarsestUp.process(samples, this.doubled, count);
    this.middleUp.process(this.doubled, this.quadrupled, 2 * count);
    this.finestUp.process(this.quadrupled, this.fine, 4 * count);
    return this.fine;
  }

  /** Writes the samples that the fine ones have become, and may spoil the four after them. */
  lower(target: usize, count: i32): void {
    const latest = this.delay.advance(oversampling * count);
    copyFloats(latest, this.fine, oversampling * count);
    this.finestDown.process(latest - this.rest, this.quadrupled, 4 * count);
    this.middleDown.process(this.quadrupled, this.doubled, 2 * count);
    this.coarsestDown.process(this.doubled, target, count);
  }
}
