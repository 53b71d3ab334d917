import { flushDenormals } from '../kit/denormals';
import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { pieceBytes, pieceFrames } from './delay-lines';
import { PieceGain } from './piece-gain';

const stages: i32 = 5;

/** The delay of the last stage, in seconds. */
const maxDelaySeconds: f32 = 0.0081;

/** Schroeder all-passes in series: they spread transients in time and keep the spectrum. */
export class Diffuser {
  /** The feedback gain of each all-pass: 0 passes a click unchanged, 0.7 spreads it widely. */
  readonly feedback: PieceGain = new PieceGain();
  /** A ring buffer for each stage and channel. Its first piece is repeated behind its end, so that reads never wrap. */
  private rows: usize;
  private rowLength: i32;
  private capacity: i32;
  private head: i32 = 0;
  private delays: usize = allocateFloats(2 * stages);

  constructor(rate: f32) {
    this.capacity = (<i32>(maxDelaySeconds * rate) / pieceFrames + 2) * pieceFrames;
    this.rowLength = this.capacity + pieceFrames;
    this.rows = allocateFloats(2 * stages * this.rowLength);
    for (let stage = 0; stage < stages; stage++) {
      const seconds = maxDelaySeconds * Mathf.pow(1.74, <f32>(stage + 1 - stages));
      this.setDelay(stage, seconds * rate);
      this.setDelay(stages + stage, seconds * rate * (stage & 1 ? 0.94 : 0.89));
    }
  }

  clear(): void {
    this.feedback.clear();
    clearFloats(this.rows, 2 * stages * this.rowLength);
    this.head = 0;
  }

  /** Processes a piece of both channels in place. */
  process(left: usize, right: usize): void {
    this.feedback.begin();
    for (let stage = 0; stage < stages; stage++) {
      this.processStage(stage, left);
      this.processStage(stages + stage, right);
    }
    this.head += pieceFrames;
    if (this.head == this.capacity) this.head = 0;
  }

  private setDelay(row: i32, frames: f32): void {
    setFloat(this.delays, row, max<f32>(<f32>pieceFrames, floor(frames)));
  }

  private processStage(row: i32, samples: usize): void {
    const start = pointerTo(this.rows, row * this.rowLength);
    let position = this.head - <i32>floatAt(this.delays, row);
    if (position < 0) position += this.capacity;
    const delayed = pointerTo(start, position);
    const target = pointerTo(start, this.head);
    const increment = this.feedback.increment;
    let gain = this.feedback.factors;
    for (let i: usize = 0; i < pieceBytes; i += 16) {
      const old = v128.load(delayed + i);
      const kept = flushDenormals(f32x4.add(v128.load(samples + i), f32x4.mul(gain, old)));
      v128.store(target + i, kept);
      v128.store(samples + i, f32x4.sub(old, f32x4.mul(gain, kept)));
      gain = f32x4.add(gain, increment);
    }
    if (this.head == 0) memory.copy(pointerTo(start, this.capacity), start, pieceBytes);
  }
}
