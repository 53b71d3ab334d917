import { FilterDesign } from '../kit/filter-design';
import { clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Sections } from '../kit/sections';
import { pieceBytes } from '../reverb/delay-lines';
import { PreDelay } from '../reverb/pre-delay';
import { RearRoom } from '../reverb/rear-room';
import { Convolver } from './convolver';
import { stepFrames } from './partition-size';

/** The rows of the output. Front and rear have a left row, followed by a right one. */
export const front: i32 = 0;
export const center: i32 = 2;
export const lfe: i32 = 3;
export const rear: i32 = 4;
const rows: i32 = 6;

const maxImpulseSeconds: f32 = 8;
const maxDelay: f32 = 0.5;

/** The cutoff frequency of the LFE channel, in Hz. */
const maxLfeHz: f64 = 120;

const half = f32x4.splat(0.5);

/**
 * A convolution reverb for blocks of any length. Write the next frames of both inputs, read the next ones of each row,
 * and `advance`.
 */
export class ConvolutionRoom {
  private convolver: Convolver;
  private preDelay: PreDelay;
  private rearRoom: RearRoom;
  private lfeFilter: Sections = new Sections(1);
  /** The next step of input is collected while the output of an earlier one is read. */
  private inputs: usize = allocateFloats(2 * stepFrames);
  private outputs: usize = allocateFloats(rows * stepFrames);
  private filled: i32 = 0;

  constructor(rate: f32) {
    this.convolver = new Convolver(<i32>(maxImpulseSeconds * min<f32>(rate, 192000)));
    this.preDelay = new PreDelay(rate, maxDelay, 0);
    this.rearRoom = new RearRoom(rate);
    new FilterDesign(rate).lowpass(this.lfeFilter.at(0), maxLfeHz, Math.SQRT1_2, 0);
  }

  clear(): void {
    this.convolver.clear();
    this.preDelay.clear();
    this.rearRoom.clear();
    this.lfeFilter.clear();
    clearFloats(this.outputs, rows * stepFrames);
    this.filled = 0;
  }

  /** Loads an impulse response from a table that begins with its number of channels. Allocates. */
  load(table: usize, count: i32): void {
    this.convolver.load(table, count);
  }

  /** Sets the pre-delay in seconds. */
  set delay(seconds: f32) {
    this.preDelay.set(min(maxDelay, max<f32>(0, seconds)), 0);
  }

  /** The number of frames that can be written and read before the next `advance`. */
  get ready(): i32 {
    return stepFrames - this.filled;
  }

  /** Returns the address of the next frames of an input. Input 0 is the left one. */
  input(channel: i32): usize {
    return pointerTo(this.inputs, channel * stepFrames + this.filled);
  }

  /** Returns the address of the next frames of a row. The caller may change them. */
  output(row: i32): usize {
    return pointerTo(this.outputs, row * stepFrames + this.filled);
  }

  /** Advances by at most `ready` frames. */
  advance(count: i32): void {
    this.filled += count;
    if (this.filled < stepFrames) return;
    this.filled = 0;
    const left = this.output(front);
    const right = this.output(front + 1);
    copyFloats(left, this.inputs, 2 * stepFrames);
    for (let i: usize = 0; i < pointerTo(0, stepFrames); i += pieceBytes) {
      this.preDelay.process(left + i, right + i);
    }
    this.convolver.process(left, right);
    this.deriveRows(left, right);
  }

  /** Derives the centre, LFE and rear rows from the front ones. */
  private deriveRows(left: usize, right: usize): void {
    copyFloats(this.output(rear), left, 2 * stepFrames);
    this.rearRoom.process(this.output(rear), this.output(rear + 1), stepFrames);
    const middle = this.output(center);
    for (let i: usize = 0; i < pointerTo(0, stepFrames); i += 16) {
      v128.store(middle + i, f32x4.mul(half, f32x4.add(v128.load(left + i), v128.load(right + i))));
    }
    const lows = this.output(lfe);
    copyFloats(lows, middle, stepFrames);
    this.lfeFilter.process(lows, lows, stepFrames);
  }
}
