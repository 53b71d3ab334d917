import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** Frames that all parts of a room work on at a time. */
export const roomPiece: i32 = 32;

export const pieceBytes: usize = 128;

/** How many delay lines a room has. */
export const lines: i32 = 16;

/** A change of lengths fades over so many pieces. */
const fadePieces: i32 = 64;

/** How far reading points wander, in seconds, and how often a second. */
const wanderDepth: f32 = 0.0008;
const slowestWander: f32 = 0.08;
const fastestWander: f32 = 0.25;

const laneSteps = f32x4(0, 1, 2, 3);

/**
 * Sixteen long delay lines side by side. Their reading points wander slowly, which keeps what circles in them from
 * ringing. New lengths fade over.
 */
export class LineBank {
  /** The shortest and the longest delay, in frames. */
  readonly shortest: f32;
  readonly longest: f32;
  /** One row a line. Its first samples stand a second time after its last, so that readers never wrap. */
  private rows: usize;
  private rowBytes: usize;
  private capacity: i32;
  private head: i32 = 0;
  private written: i32 = 0;
  /** In frames; the old ones are heard until the new ones have faded in. */
  private lengths: usize = allocateFloats(lines);
  private oldLengths: usize = allocateFloats(lines);
  private faded: i32 = fadePieces;
  /** Where each line's reading point is on its way, from -1 to 1. */
  private phases: usize = allocateFloats(lines);
  private depth: f32;
  private faster: usize = allocateFloats(roomPiece);

  constructor(
    private rate: f32,
    longestSeconds: f32,
  ) {
    this.depth = wanderDepth * rate;
    this.shortest = <f32>roomPiece + 2 + this.depth;
    this.longest = longestSeconds * rate;
    this.capacity = (<i32>(this.longest + this.depth) / roomPiece + 3) * roomPiece;
    // Rows that start a power of two apart would share few places in the processor's cache.
    const rowLength = this.capacity + 2 * roomPiece + 16 * (1 + ((this.capacity >> 4) & 1));
    this.rowBytes = pointerTo(0, rowLength);
    this.rows = allocateFloats(lines * rowLength);
    this.clear();
  }

  /** What lies in the lines from before counts as silence: clearing costs the same for any length. */
  clear(): void {
    for (let line = 0; line < lines; line++) {
      clearFloats(pointerTo(this.rowOf(line), this.capacity - 2 * roomPiece), 4 * roomPiece);
      setFloat(this.phases, line, <f32>((line * 11) % lines) / 8 - 1);
    }
    this.head = 0;
    this.written = 0;
    this.faded = fadePieces;
  }

  /** Whether lengths set now are heard at once, or after what was set before them. */
  get steady(): bool {
    return this.faded >= fadePieces;
  }

  length(line: i32): f32 {
    return floatAt(this.lengths, line);
  }

  /** Lines get the lengths at `lengths`, in frames. */
  setLengths(lengths: usize): void {
    memory.copy(this.oldLengths, this.lengths, 4 * lines);
    memory.copy(this.lengths, lengths, 4 * lines);
    if (this.written > 0) this.faded = 0;
  }

  /** Writes the next piece of every line to `pieces`, one after the other. */
  read(pieces: usize): void {
    const pace = (<f32>roomPiece * 2) / this.rate;
    for (let line = 0; line < lines; line++, pieces += pieceBytes) {
      const phase = floatAt(this.phases, line);
      const speed =
        slowestWander + ((fastestWander - slowestWander) * <f32>((line * 7) % lines)) / <f32>lines;
      let next = phase + speed * pace;
      if (next >= 1) next -= 2;
      setFloat(this.phases, line, next);
      const from = this.depth * wave(phase);
      const to = this.depth * wave(next);
      this.readLine(line, floatAt(this.lengths, line), from, to, pieces);
      if (this.steady) continue;
      this.readLine(line, floatAt(this.oldLengths, line), from, to, this.faster);
      fade(this.faster, pieces, this.faded);
    }
    if (!this.steady) this.faded++;
  }

  /** Where the next piece of a line goes; every line must get one before `advance`. */
  place(line: i32): usize {
    return pointerTo(this.rowOf(line), this.head);
  }

  /** Ends a piece. */
  advance(): void {
    if (this.head < 2 * roomPiece) {
      const mirror = pointerTo(0, this.capacity);
      for (let line = 0; line < lines; line++) {
        const place = this.place(line);
        memory.copy(place + mirror, place, pieceBytes);
      }
    }
    this.head += roomPiece;
    if (this.head == this.capacity) this.head = 0;
    this.written = min(this.written + roomPiece, this.capacity);
  }

  private rowOf(line: i32): usize {
    return this.rows + <usize>line * this.rowBytes;
  }

  /** Reads `length + from` frames back at first and `length + to` at the end of the piece. */
  private readLine(line: i32, length: f32, from: f32, to: f32, piece: usize): void {
    const whole = <i32>floor(length + from);
    if (whole > this.written + roomPiece) return clearFloats(piece, roomPiece);
    let place = this.head - whole - 2;
    if (place < 0) place += this.capacity;
    let source = pointerTo(this.rowOf(line), place);
    const slope = (to - from) / <f32>roomPiece;
    const four = f32x4.splat(4 * slope);
    // The cubic through four samples, as a polynomial of the way from the second to the third.
    let way = f32x4.add(f32x4.splat(length + from - <f32>whole), f32x4.mul(laneSteps, f32x4.splat(slope)));
    const one = f32x4.splat(1);
    const two = f32x4.splat(2);
    const half = f32x4.splat(0.5);
    const sixth = f32x4.splat(1.0 / 6);
    for (const end = piece + pieceBytes; piece < end; piece += 16, source += 16) {
      const before = f32x4.sub(way, one);
      const farther = f32x4.sub(way, two);
      const after = f32x4.add(way, one);
      const outer = f32x4.mul(f32x4.mul(way, before), sixth);
      const inner = f32x4.mul(f32x4.mul(after, farther), half);
      let sum = f32x4.mul(v128.load(source, 8), f32x4.mul(inner, before));
      sum = f32x4.sub(sum, f32x4.mul(v128.load(source, 4), f32x4.mul(inner, way)));
      sum = f32x4.sub(sum, f32x4.mul(v128.load(source, 12), f32x4.mul(outer, farther)));
      sum = f32x4.add(sum, f32x4.mul(v128.load(source), f32x4.mul(outer, after)));
      v128.store(piece, sum);
      way = f32x4.add(way, four);
    }
  }
}

/** A smooth wave through 0 at -1, 0 and 1. */
function wave(phase: f32): f32 {
  return 4 * phase * (1 - abs(phase));
}

/** Brings `to` in over `from`, whose levels add up as those of unrelated sounds do. */
function fade(from: usize, to: usize, elapsed: i32): void {
  const angle = Mathf.PI / 2 / <f32>fadePieces;
  for (let i = 0; i < roomPiece; i++) {
    const turn = angle * (<f32>elapsed + <f32>i / <f32>roomPiece);
    setFloat(to, i, Mathf.sin(turn) * floatAt(to, i) + Mathf.cos(turn) * floatAt(from, i));
  }
}
