import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { within } from '../kit/range';
import { StereoMatrix } from '../kit/stereo-matrix';
import { pieceBytes, roomPiece } from '../reverb/line-bank';
import { Room } from '../reverb/room';
import { Effect } from './effect';

/** Effects that put the sound into a room and add what comes back. */
export abstract class RoomEffect extends Effect {
  protected room: Room = new Room(this.rate);
  /** How both channels go into the room, how loud they stay themselves, and how the room is heard. */
  protected send: StereoMatrix = new StereoMatrix();
  protected dry: StereoMatrix = new StereoMatrix();
  protected wet: StereoMatrix = new StereoMatrix();
  /** The room takes whole pieces: one fills up while what it made of the last one is heard. */
  private filling: usize = allocateFloats(2 * roomPiece);
  private heard: usize = allocateFloats(2 * roomPiece);
  private filled: i32 = 0;
  private spare: usize = allocateFloats(roomPiece);

  clear(): void {
    this.room.clear();
    this.filled = 0;
    memory.fill(this.heard, 0, 2 * pieceBytes);
  }

  render(samples: usize, stride: usize, frames: i32): void {
    while (frames > 0) {
      const count = min(frames, roomPiece - this.filled);
      const other = this.channels > 1 ? samples + stride : this.spare;
      if (this.channels == 1) copyFloats(other, samples, count);
      this.mix(samples, other, count);
      samples = pointerTo(samples, count);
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

  /** A percentage as a factor. */
  protected part(index: i32, most: f32 = 1): f32 {
    return within(this.value(index) / 100, 0, most);
  }

  /** A time in ms as seconds. */
  protected seconds(index: i32, least: f32, most: f32): f32 {
    return within(this.value(index) / 1000, least, most);
  }

  /** Sets how loud the room is, and how far its sides stand apart. */
  protected hear(level: f32, width: f32, frames: i32): void {
    const own = (level * (1 + width)) / 2;
    const other = (level * (1 - width)) / 2;
    this.wet.slideTo(own, other, other, own, frames);
  }

  /** Sends both channels as they are, or their sum from both sides. */
  protected sum(share: f32, frames: i32): void {
    this.send.slideTo(1 - share / 2, share / 2, share / 2, 1 - share / 2, frames);
  }
}
