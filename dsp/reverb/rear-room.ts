import { pieceBytes, pieceFrames } from './delay-lines';
import { Diffuser } from './diffuser';
import { PreDelay } from './pre-delay';

/** The delay of the rear channels, in seconds. */
const rearDelay: f32 = 0.023;

/** Derives rear channels from the front channels of a reverb: delayed and more diffuse. */
export class RearRoom {
  private preDelay: PreDelay = new PreDelay(this.rate, rearDelay, 0);
  private diffuser: Diffuser = new Diffuser(this.rate);

  constructor(private rate: f32) {
    this.preDelay.set(rearDelay, 0);
    this.diffuser.feedback.target = 0.6;
  }

  clear(): void {
    this.preDelay.clear();
    this.diffuser.clear();
  }

  /** Processes whole pieces of both channels in place. */
  process(left: usize, right: usize, frames: i32): void {
    for (let done = 0; done < frames; done += pieceFrames, left += pieceBytes, right += pieceBytes) {
      this.preDelay.process(left, right);
      this.diffuser.process(left, right);
    }
  }
}
