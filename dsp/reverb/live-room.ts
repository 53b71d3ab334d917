import { addFloats, clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { StereoMatrix } from '../kit/stereo-matrix';
import { pieceBytes, pieceFrames } from './delay-lines';
import { Room } from './room';

/** Runs a room on blocks of any length, and mixes its output with the dry signal. */
export class LiveRoom {
  readonly room: Room;
  /** The stereo matrices of the send, the dry signal and the reverb's output. */
  readonly send: StereoMatrix = new StereoMatrix();
  readonly dry: StereoMatrix = new StereoMatrix();
  readonly wet: StereoMatrix = new StereoMatrix();
  /** Since the room processes whole pieces, the next one is collected while the last one is played. */
  private input: usize = allocateFloats(2 * pieceFrames);
  private output: usize = allocateFloats(2 * pieceFrames);
  private filled: i32 = 0;

  constructor(rate: f32) {
    this.room = new Room(rate);
  }

  clear(): void {
    this.room.clear();
    this.filled = 0;
    clearFloats(this.output, 2 * pieceFrames);
  }

  /** Processes both channels in place. */
  process(left: usize, right: usize, frames: i32): void {
    while (frames > 0) {
      const count = min(frames, pieceFrames - this.filled);
      this.mix(left, right, count);
      left = pointerTo(left, count);
      right = pointerTo(right, count);
      frames -= count;
    }
  }

  private mix(left: usize, right: usize, count: i32): void {
    const leftIn = pointerTo(this.input, this.filled);
    const rightIn = leftIn + pieceBytes;
    copyFloats(leftIn, left, count);
    copyFloats(rightIn, right, count);
    this.send.apply(leftIn, rightIn, count);
    this.dry.apply(left, right, count);
    const leftOut = pointerTo(this.output, this.filled);
    const rightOut = leftOut + pieceBytes;
    this.wet.apply(leftOut, rightOut, count);
    addFloats(left, leftOut, count);
    addFloats(right, rightOut, count);
    this.filled += count;
    if (this.filled < pieceFrames) return;
    this.filled = 0;
    const piece = this.input;
    this.input = this.output;
    this.output = piece;
    this.room.process(piece, piece + pieceBytes);
  }
}
