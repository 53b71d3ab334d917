import { Diffuser } from './diffuser';
import { pieceBytes, roomPiece } from './line-bank';
import { Onset } from './onset';

/** How much later a room answers from behind, in seconds. */
const lateness: f32 = 0.023;

/** What a room that is heard from the front sounds like from behind: later, and with its details smeared. */
export class RearRoom {
  private onset: Onset = new Onset(this.rate, lateness, 0);
  private diffuser: Diffuser = new Diffuser(this.rate);

  constructor(private rate: f32) {
    this.onset.set(lateness, 0);
    this.diffuser.strength.target = 0.6;
  }

  clear(): void {
    this.onset.clear();
    this.diffuser.clear();
  }

  /** Changes both channels in place, in whole pieces. */
  process(left: usize, right: usize, frames: i32): void {
    for (let done = 0; done < frames; done += roomPiece, left += pieceBytes, right += pieceBytes) {
      this.onset.process(left, right);
      this.diffuser.process(left, right);
    }
  }
}
