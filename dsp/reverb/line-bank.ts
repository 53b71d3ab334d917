import { clearFloats, copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** Frames that all parts of a room work on at a time. */
export const roomPiece: i32 = 32;

export const pieceBytes: usize = 128;

/** How many delay lines a room has. */
export const lines: i32 = 16;

/** A change of lengths fades over so many pieces. */
const fadePieces: i32 = 64;

/** How far reading points wander at most, in seconds, and how often a second. */
const widestWander: f32 = 0.0006;
const slowestWander: f32 = 0.08;
const fastestWander: f32 = 0.25;

/** A new width of wandering comes closer by this part in each piece: faster, it would bend the pitch. */
const wanderPace: f32 = 0.005;

const laneSteps = f32x4(0, 1, 2, 3);

/**
 * Sixteen long delay lines side by side. The reading points of every other pair wander slowly, which keeps
 * what circles in them from ringing. New lengths fade over.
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
  /** How far it gets in a piece. */
  private paces: usize = allocateFloats(lines);
  /**
   * How far reading points wander in frames, at the beginning and at the end of a piece, and where that goes.
   */
  private width: f32 = 0;
  private nextWidth: f32 = 0;
  private wantedWidth: f32 = 0;
  private widest: f32;
  private older: usize = allocateFloats(roomPiece);

  constructor(rate: f32, longestSeconds: f32) {
    this.widest = widestWander * rate;
    this.shortest = <f32>roomPiece + 2 + this.widest;
    this.longest = longestSeconds * rate;
    this.capacity = (<i32>(this.longest + this.widest) / roomPiece + 3) * roomPiece;
    // Rows that start a power of two apart would share few places in the processor's cache.
    const rowLength = this.capacity + 2 * roomPiece + 16 * (1 + ((this.capacity >> 4) & 1));
    this.rowBytes = pointerTo(0, rowLength);
    this.rows = allocateFloats(lines * rowLength);
    for (let line = 0; line < lines; line++) {
      const part = <f32>((line * 7) % lines) / <f32>lines;
      const speed = slowestWander + (fastestWander - slowestWander) * part;
      setFloat(this.paces, line, (2 * speed * <f32>roomPiece) / rate);
    }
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

  /**
   * How far reading points wander: 0 to stay, 1 for the widest way. The farther, the less a steady tone stays
   * one.
   */
  set wandering(share: f32) {
    this.wantedWidth = share * this.widest;
  }

  /** Writes the next piece of every line to `pieces`, one after the other. */
  read(pieces: usize): void {
    if (this.written == 0) this.width = this.wantedWidth;
    this.nextWidth = this.width + wanderPace * (this.wantedWidth - this.width);
    for (let line = 0; line < lines; line++, pieces += pieceBytes) {
      this.fetch(line, floatAt(this.lengths, line), pieces);
      if (!this.steady) {
        this.fetch(line, floatAt(this.oldLengths, line), this.older);
        fade(this.older, pieces, this.faded);
      }
      setFloat(this.phases, line, this.nextPhase(line));
    }
    this.width = this.nextWidth;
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

  private nextPhase(line: i32): f32 {
    const next = floatAt(this.phases, line) + floatAt(this.paces, line);
    return next >= 1 ? next - 2 : next;
  }

  private fetch(line: i32, length: f32, piece: usize): void {
    const wanders = (line & 2) == 0;
    const from = wanders ? length + this.width * wave(floatAt(this.phases, line)) : length;
    const whole = <i32>from;
    if (whole > this.written + roomPiece) return clearFloats(piece, roomPiece);
    if (!wanders) return copyFloats(piece, this.back(line, whole), roomPiece);
    const to = length + this.nextWidth * wave(this.nextPhase(line));
    this.interpolate(this.back(line, whole + 2), from - <f32>whole, to - from, piece);
  }

  /** Where the sample lies that a line took in `frames` frames ago. */
  private back(line: i32, frames: i32): usize {
    const place = this.head - frames;
    return pointerTo(this.rowOf(line), place < 0 ? place + this.capacity : place);
  }

  /**
   * Reads between the third and the second of the samples at `source`, at first `start` of the distance, and
   * farther by `change` at the end of the piece: the cubic through four samples.
   */
  private interpolate(source: usize, start: f32, change: f32, piece: usize): void {
    const slope = change / <f32>roomPiece;
    const four = f32x4.splat(4 * slope);
    let way = f32x4.add(f32x4.splat(start), f32x4.mul(laneSteps, f32x4.splat(slope)));
    const one = f32x4.splat(1);
    const two = f32x4.splat(2);
    const half = f32x4.splat(0.5);
    const sixth = f32x4.splat(1.0 / 6);
    for (const end = piece + pieceBytes; piece < end; piece += 16, source += 16) {
      const before = f32x4.sub(way, one);
      const farther = f32x4.sub(way, two);
      const after = f32x4.add(way, one);
      const inner = f32x4.sub(f32x4.mul(before, v128.load(source, 8)), f32x4.mul(way, v128.load(source, 4)));
      const outer = f32x4.sub(f32x4.mul(after, v128.load(source)), f32x4.mul(farther, v128.load(source, 12)));
      const innerWeight = f32x4.mul(f32x4.mul(after, farther), half);
      const outerWeight = f32x4.mul(f32x4.mul(way, before), sixth);
      v128.store(piece, f32x4.add(f32x4.mul(innerWeight, inner), f32x4.mul(outerWeight, outer)));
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
