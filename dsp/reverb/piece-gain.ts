import { pieceFrames } from './delay-lines';

const laneOffsets = f32x4(1, 2, 3, 4);

/** A gain that changes linearly within each piece, towards its target. */
export class PieceGain {
  target: f32 = 0;
  /** The values of the next four frames, and the increment to the four after them. */
  factors: v128 = f32x4.splat(0);
  increment: v128 = f32x4.splat(0);
  private value: f32 = 0;
  private isCleared: bool = true;

  /** Covers `fraction` of the distance to the target in each piece. 1: a linear ramp of one piece. */
  constructor(private fraction: f32 = 1) {}

  /** Jumps to the target when the next piece begins. */
  clear(): void {
    this.isCleared = true;
  }

  /** Begins a piece. */
  begin(): void {
    if (this.isCleared) this.value = this.target;
    this.isCleared = false;
    const slope = ((this.target - this.value) * this.fraction) / <f32>pieceFrames;
    this.factors = f32x4.add(f32x4.splat(this.value), f32x4.mul(laneOffsets, f32x4.splat(slope)));
    this.increment = f32x4.splat(4 * slope);
    this.value += slope * <f32>pieceFrames;
  }
}
