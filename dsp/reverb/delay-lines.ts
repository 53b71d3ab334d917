import { clearFloats, copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** Frames processed at a time. */
export const pieceFrames: i32 = 32;

export const pieceBytes: usize = 128;

export const lineCount: i32 = 16;

/** The length of the crossfade after a change of lengths, in pieces. */
const fadePieces: i32 = 64;

/** The modulation of the read positions: its largest depth in seconds, and its lowest and highest rate in Hz. */
const maxDepthSeconds: f32 = 0.0006;
const minModulationHz: f32 = 0.08;
const maxModulationHz: f32 = 0.25;

/** The share of a change of depth that each piece makes. Higher: audible pitch bends. */
const depthSmoothing: f32 = 0.005;

const laneOffsets = f32x4(0, 1, 2, 3);

/**
 * The sixteen delay lines of a feedback delay network. Half of them are slowly modulated, which breaks up resonances.
 * Changes of length are crossfaded.
 */
export class DelayLines {
  /** The range of lengths, in frames. */
  readonly minLength: f32;
  readonly maxLength: f32;
  /** A ring buffer for each line. Its first samples are repeated behind its end, so that reads never wrap. */
  private rows: usize;
  private rowBytes: usize;
  private capacity: i32;
  private head: i32 = 0;
  private written: i32 = 0;
  /** The lengths of the lines in frames. The old ones are audible until the crossfade is over. */
  private lengths: usize = allocateFloats(lineCount);
  private oldLengths: usize = allocateFloats(lineCount);
  private fadedPieces: i32 = fadePieces;
  /** The phase of each line's modulation, from -1 to 1. */
  private phases: usize = allocateFloats(lineCount);
  /** The phase increment of each line per piece. */
  private phaseSteps: usize = allocateFloats(lineCount);
  /** The modulation depth in frames: at the beginning and at the end of a piece, and its target. */
  private depth: f32 = 0;
  private nextDepth: f32 = 0;
  private targetDepth: f32 = 0;
  private maxDepth: f32;
  private oldPiece: usize = allocateFloats(pieceFrames);

  constructor(rate: f32, maxSeconds: f32) {
    this.maxDepth = maxDepthSeconds * rate;
    this.minLength = <f32>pieceFrames + 2 + this.maxDepth;
    this.maxLength = maxSeconds * rate;
    this.capacity = (<i32>(this.maxLength + this.maxDepth) / pieceFrames + 3) * pieceFrames;
    // Rows at a distance of a power of two would compete for the same lines of the processor's cache.
    const rowLength = this.capacity + 2 * pieceFrames + 16 * (1 + ((this.capacity >> 4) & 1));
    this.rowBytes = pointerTo(0, rowLength);
    this.rows = allocateFloats(lineCount * rowLength);
    for (let line = 0; line < lineCount; line++) {
      const part = <f32>((line * 7) % lineCount) / <f32>lineCount;
      const speed = minModulationHz + (maxModulationHz - minModulationHz) * part;
      setFloat(this.phaseSteps, line, (2 * speed * <f32>pieceFrames) / rate);
    }
    this.clear();
  }

  /** Marks older contents as silence in place of clearing them, so the cost does not depend on the length. */
  clear(): void {
    for (let line = 0; line < lineCount; line++) {
      clearFloats(pointerTo(this.rowOf(line), this.capacity - 2 * pieceFrames), 4 * pieceFrames);
      setFloat(this.phases, line, <f32>((line * 11) % lineCount) / 8 - 1);
    }
    this.head = 0;
    this.written = 0;
    this.fadedPieces = fadePieces;
  }

  /** Whether no crossfade is running, so that new lengths take effect at once. */
  get steady(): bool {
    return this.fadedPieces >= fadePieces;
  }

  length(line: i32): f32 {
    return floatAt(this.lengths, line);
  }

  /** Sets the lengths of all lines, in frames. */
  setLengths(lengths: usize): void {
    memory.copy(this.oldLengths, this.lengths, 4 * lineCount);
    memory.copy(this.lengths, lengths, 4 * lineCount);
    if (this.written > 0) this.fadedPieces = 0;
  }

  /** Sets the modulation depth, from 0 to 1. High values detune steady tones audibly. */
  set modulation(depth: f32) {
    this.targetDepth = depth * this.maxDepth;
  }

  /** Reads the next piece of every line into `pieces`, one after the other. */
  read(pieces: usize): void {
    if (this.written == 0) this.depth = this.targetDepth;
    this.nextDepth = this.depth + depthSmoothing * (this.targetDepth - this.depth);
    for (let line = 0; line < lineCount; line++, pieces += pieceBytes) {
      this.fetch(line, floatAt(this.lengths, line), pieces);
      if (!this.steady) {
        this.fetch(line, floatAt(this.oldLengths, line), this.oldPiece);
        fade(this.oldPiece, pieces, this.fadedPieces);
      }
      setFloat(this.phases, line, this.nextPhase(line));
    }
    this.depth = this.nextDepth;
    if (!this.steady) this.fadedPieces++;
  }

  /** The address of the next piece of a line. Every line must be written before `advance`. */
  writePointer(line: i32): usize {
    return pointerTo(this.rowOf(line), this.head);
  }

  /** Advances by a piece. */
  advance(): void {
    if (this.head < 2 * pieceFrames) {
      const mirror = pointerTo(0, this.capacity);
      for (let line = 0; line < lineCount; line++) {
        const piece = this.writePointer(line);
        memory.copy(piece + mirror, piece, pieceBytes);
      }
    }
    this.head += pieceFrames;
    if (this.head == this.capacity) this.head = 0;
    this.written = min(this.written + pieceFrames, this.capacity);
  }

  private rowOf(line: i32): usize {
    return this.rows + <usize>line * this.rowBytes;
  }

  private nextPhase(line: i32): f32 {
    const next = floatAt(this.phases, line) + floatAt(this.phaseSteps, line);
    return next >= 1 ? next - 2 : next;
  }

  private fetch(line: i32, length: f32, piece: usize): void {
    const isModulated = (line & 2) == 0;
    const from = isModulated ? length + this.depth * parabolicSine(floatAt(this.phases, line)) : length;
    const whole = <i32>from;
    if (whole > this.written + pieceFrames) return clearFloats(piece, pieceFrames);
    if (!isModulated) return copyFloats(piece, this.readPointer(line, whole), pieceFrames);
    const to = length + this.nextDepth * parabolicSine(this.nextPhase(line));
    this.interpolate(this.readPointer(line, whole + 2), from - <f32>whole, to - from, piece);
  }

  /** The address of the sample that was written `frames` frames ago. */
  private readPointer(line: i32, frames: i32): usize {
    const position = this.head - frames;
    return pointerTo(this.rowOf(line), position < 0 ? position + this.capacity : position);
  }

  /**
   * Reads a piece by cubic Lagrange interpolation over four samples from `source` on. The position between the third
   * and the second one is `start` at first and changes by `change` over the piece.
   */
  private interpolate(source: usize, start: f32, change: f32, piece: usize): void {
    const slope = change / <f32>pieceFrames;
    const four = f32x4.splat(4 * slope);
    let position = f32x4.add(f32x4.splat(start), f32x4.mul(laneOffsets, f32x4.splat(slope)));
    const one = f32x4.splat(1);
    const two = f32x4.splat(2);
    const half = f32x4.splat(0.5);
    const sixth = f32x4.splat(1.0 / 6);
    for (const end = piece + pieceBytes; piece < end; piece += 16, source += 16) {
      const before = f32x4.sub(position, one);
      const farther = f32x4.sub(position, two);
      const after = f32x4.add(position, one);
      const inner = f32x4.sub(
        f32x4.mul(before, v128.load(source, 8)),
        f32x4.mul(position, v128.load(source, 4)),
      );
      const outer = f32x4.sub(f32x4.mul(after, v128.load(source)), f32x4.mul(farther, v128.load(source, 12)));
      const innerWeight = f32x4.mul(f32x4.mul(after, farther), half);
      const outerWeight = f32x4.mul(f32x4.mul(position, before), sixth);
      v128.store(piece, f32x4.add(f32x4.mul(innerWeight, inner), f32x4.mul(outerWeight, outer)));
      position = f32x4.add(position, four);
    }
  }
}

/** Approximates a sine of period 2 by two parabolas. */
function parabolicSine(phase: f32): f32 {
  return 4 * phase * (1 - abs(phase));
}

/** Crossfades from `from` to `to` with equal power, since the two are uncorrelated. */
function fade(from: usize, to: usize, elapsed: i32): void {
  const angle = Mathf.PI / 2 / <f32>fadePieces;
  for (let i = 0; i < pieceFrames; i++) {
    const turn = angle * (<f32>elapsed + <f32>i / <f32>pieceFrames);
    setFloat(to, i, Mathf.sin(turn) * floatAt(to, i) + Mathf.cos(turn) * floatAt(from, i));
  }
}
