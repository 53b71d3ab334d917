import { addFloats, clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { StereoMatrix } from '../kit/stereo-matrix';
import { pieceBytes, roomPiece } from './line-bank';
import { Room } from './room';

/** A room for blocks of any length, beside the dry sound. */
export class LiveRoom {
  readonly room: Room;
  /** How both channels go into the room, what stays of them, and how what comes back is heard. */
  readonly send: StereoMatrix = new StereoMatrix();
  readonly dry: StereoMatrix = new StereoMatrix();
  readonly wet: StereoMatrix = new StereoMatrix();
  /** The room takes whole pieces: one fills up while what it made of the last one is heard. */
  private filling: usize = allocateFloats(2 * roomPiece);
  private heard: usize = allocateFloats(2 * roomPiece);
  private filled: i32 = 0;

  constructor(rate: f32) {
    this.room = new Room(rate);
  }

  clear(): void {
    this.room.clear();
    this.filled = 0;
    clearFloats(this.heard, 2 * roomPiece);
  }

  /** Changes both channels in place. */
  process(left: usize, right: usize, frames: i32): void {
    while (frames > 0) {
      const count = min(frames, roomPiece - this.filled);
      this.mix(left, right, count);
      left = pointerTo(left, count);
      right = pointerTo(right, count);
      frames -= count;
    }
  }

  private mix(left: usize, right: usize, count: i32): void {
    const leftIn = pointerTo(this.filling, this.filled);
    const rightIn = leftIn + pieceBytes;
    copyFloats(leftIn, left, count);
    copyFloats(rightIn, right, count);
    this.send.apply(leftIn, rightIn, count);
    this.dry.apply(left, right, count);
    const leftOut = pointerTo(this.heard, this.filled);
    const rightOut = leftOut + pieceBytes;
    this.wet.apply(leftOut, rightOut, count);
    addFloats(left, leftOut, count);
    addFloats(right, rightOut, count);
    this.filled += count;
    if (this.filled < roomPiece) return;
    this.filled = 0;
    const made = this.filling;
    this.filling = this.heard;
    this.heard = made;
    this.room.process(made, made + pieceBytes);
  }
}
