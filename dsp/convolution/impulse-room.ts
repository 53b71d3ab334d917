import { FilterDesign } from '../kit/filter-design';
import { clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Sections } from '../kit/sections';
import { pieceBytes } from '../reverb/delay-lines';
import { PreDelay } from '../reverb/pre-delay';
import { RearRoom } from '../reverb/rear-room';
import { Convolver } from './convolver';
import { stepFrames } from './partition-size';

/** Where a room is heard from: the rows of its answer. Front and rear have a left row and a right one after it. */
export const front: i32 = 0;
export const center: i32 = 2;
export const lowest: i32 = 3;
export const rear: i32 = 4;
const rows: i32 = 6;

const longestImpulse: f32 = 8;
const longestDelay: f32 = 0.5;

/** What an LFE speaker plays, in Hz. */
const highestLfe: f64 = 120;

const half = f32x4.splat(0.5);

/**
 * A room that an impulse was taken in, for blocks of any length. Write the next frames of both inputs, read the
 * next ones of each row, and `advance`.
 */
export class ImpulseRoom {
  private convolver: Convolver;
  private onset: PreDelay;
  private rearRoom: RearRoom;
  private lows: Sections = new Sections(1);
  /** Both inputs fill up for a step while the answer to an earlier one is heard. */
  private inputs: usize = allocateFloats(2 * stepFrames);
  private answers: usize = allocateFloats(rows * stepFrames);
  private filled: i32 = 0;

  constructor(rate: f32) {
    this.convolver = new Convolver(<i32>(longestImpulse * min<f32>(rate, 192000)));
    this.onset = new PreDelay(rate, longestDelay, 0);
    this.rearRoom = new RearRoom(rate);
    new FilterDesign(rate).lowpass(this.lows.at(0), highestLfe, Math.SQRT1_2, 0);
  }

  clear(): void {
    this.convolver.clear();
    this.onset.clear();
    this.rearRoom.clear();
    this.lows.clear();
    clearFloats(this.answers, rows * stepFrames);
    this.filled = 0;
  }

  /** Takes an impulse as a table that begins with its number of channels. Allocates. */
  load(table: usize, count: i32): void {
    this.convolver.load(table, count);
  }

  /** How long the room waits with its answer, in seconds. */
  set delay(seconds: f32) {
    this.onset.set(min(longestDelay, max<f32>(0, seconds)), 0);
  }

  /** For how many frames the rows are good. */
  get ready(): i32 {
    return stepFrames - this.filled;
  }

  /** Input 0 is the left one. */
  input(channel: i32): usize {
    return pointerTo(this.inputs, channel * stepFrames + this.filled);
  }

  /** The row is the caller's to change. */
  answer(row: i32): usize {
    return pointerTo(this.answers, row * stepFrames + this.filled);
  }

  /** Goes on by at most as many frames as are ready. */
  advance(count: i32): void {
    this.filled += count;
    if (this.filled < stepFrames) return;
    this.filled = 0;
    const left = this.answer(front);
    const right = this.answer(front + 1);
    copyFloats(left, this.inputs, 2 * stepFrames);
    for (let i: usize = 0; i < pointerTo(0, stepFrames); i += pieceBytes) {
      this.onset.process(left + i, right + i);
    }
    this.convolver.process(left, right);
    this.spread(left, right);
  }

  /** Makes the other rows of those in front. */
  private spread(left: usize, right: usize): void {
    copyFloats(this.answer(rear), left, 2 * stepFrames);
    this.rearRoom.process(this.answer(rear), this.answer(rear + 1), stepFrames);
    const middle = this.answer(center);
    for (let i: usize = 0; i < pointerTo(0, stepFrames); i += 16) {
      v128.store(middle + i, f32x4.mul(half, f32x4.add(v128.load(left + i), v128.load(right + i))));
    }
    const lows = this.answer(lowest);
    copyFloats(lows, middle, stepFrames);
    this.lows.process(lows, lows, stepFrames);
  }
}
