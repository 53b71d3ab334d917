import { audible } from '../kit/audible';
import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { pieceBytes, roomPiece } from './line-bank';
import { Ramp } from './ramp';

const stages: i32 = 5;

/** The longest delay of a stage, in seconds. */
const longest: f32 = 0.0081;

/** Smears both channels in time without a change of colour: all-passes in a row, after Schroeder. */
export class Diffuser {
  /** How much each stage feeds back: from 0, where a click stays a click, to about 0.7. */
  readonly strength: Ramp = new Ramp();
  /** A row a stage and channel. Its first piece stands a second time after its last. */
  private rows: usize;
  private rowLength: i32;
  private capacity: i32;
  private head: i32 = 0;
  private delays: usize = allocateFloats(2 * stages);

  constructor(rate: f32) {
    this.capacity = (<i32>(longest * rate) / roomPiece + 2) * roomPiece;
    this.rowLength = this.capacity + roomPiece;
    this.rows = allocateFloats(2 * stages * this.rowLength);
    for (let stage = 0; stage < stages; stage++) {
      const seconds = longest * Mathf.pow(1.74, <f32>(stage + 1 - stages));
      this.setDelay(stage, seconds * rate);
      this.setDelay(stages + stage, seconds * rate * (stage & 1 ? 0.94 : 0.89));
    }
  }

  clear(): void {
    this.strength.clear();
    clearFloats(this.rows, 2 * stages * this.rowLength);
    this.head = 0;
  }

  /** Changes a piece of either channel in place. */
  process(left: usize, right: usize): void {
    this.strength.begin();
    for (let stage = 0; stage < stages; stage++) {
      this.smear(stage, left);
      this.smear(stages + stage, right);
    }
    this.head += roomPiece;
    if (this.head == this.capacity) this.head = 0;
  }

  private setDelay(row: i32, frames: f32): void {
    setFloat(this.delays, row, max<f32>(<f32>roomPiece, floor(frames)));
  }

  private smear(row: i32, samples: usize): void {
    const start = pointerTo(this.rows, row * this.rowLength);
    let place = this.head - <i32>floatAt(this.delays, row);
    if (place < 0) place += this.capacity;
    const delayed = pointerTo(start, place);
    const target = pointerTo(start, this.head);
    const growth = this.strength.growth;
    let strength = this.strength.factors;
    for (let i: usize = 0; i < pieceBytes; i += 16) {
      const old = v128.load(delayed + i);
      const kept = audible(f32x4.add(v128.load(samples + i), f32x4.mul(strength, old)));
      v128.store(target + i, kept);
      v128.store(samples + i, f32x4.sub(old, f32x4.mul(strength, kept)));
      strength = f32x4.add(strength, growth);
    }
    if (this.head == 0) memory.copy(pointerTo(start, this.capacity), start, pieceBytes);
  }
}
