import { copyFloats, pointerTo } from './floats';
import { Doubler, Halver } from './half-band';
import { History } from './history';
import { allocateFloats } from './memory';

/** Frames that an oversampler takes at a time. */
export const oversampledPiece = 128;

/** How many fine samples make one. */
export const oversampling = 4;

const innerReach = 4;

/**
 * Lets one channel be distorted at four times its sample rate, so that overtones which the rate cannot hold are taken
 * out before they come back as wrong tones: `raise`, change the fine samples in place, `lower`.
 *
 * Content close to half the sample rate is weakened. Lower only what the distortion adds, and add that to the
 * signal delayed by `latency`: what isn't distorted then stays as it was.
 */
export class Oversampler {
  private outerUp: Doubler;
  private innerUp: Doubler = new Doubler(innerReach, 2 * oversampledPiece);
  private innerDown: Halver = new Halver(innerReach, 2 * oversampledPiece);
  private outerDown: Halver;
  private delay: History;
  private doubled: usize = allocateFloats(2 * oversampledPiece + 8);
  private fine: usize = allocateFloats(oversampling * oversampledPiece + 8);
  private rest: usize;

  /** `latency` is odd. What happens to the fine samples may itself lag by up to two of them: `lag`. */
  constructor(
    readonly latency: i32,
    lag: i32 = 0,
  ) {
    const reach = (latency + 1 - innerReach) / 2;
    this.outerUp = new Doubler(reach, oversampledPiece);
    this.outerDown = new Halver(reach, oversampledPiece);
    this.rest = pointerTo(0, 2 - lag);
    this.delay = new History(4, oversampling * oversampledPiece);
  }

  clear(): void {
    this.outerUp.clear();
    this.innerUp.clear();
    this.delay.clear();
    this.innerDown.clear();
    this.outerDown.clear();
  }

  /** Answers where the `4 * count` fine samples of up to 128 new ones lie. */
  raise(samples: usize, count: i32): usize {
    this.outerUp.process(samples, this.doubled, count);
    this.innerUp.process(this.doubled, this.fine, 2 * count);
    return this.fine;
  }

  /** Writes the samples that the fine ones have become, and may spoil the four after them. */
  lower(target: usize, count: i32): void {
    const latest = this.delay.advance(oversampling * count);
    copyFloats(latest, this.fine, oversampling * count);
    this.innerDown.process(latest - this.rest, this.doubled, 2 * count);
    this.outerDown.process(this.doubled, target, count);
  }
}
