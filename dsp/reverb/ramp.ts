import { roomPiece } from './line-bank';

const laneSteps = f32x4(1, 2, 3, 4);

/** A factor that moves evenly over each piece, towards where it was set. */
export class Ramp {
  target: f32 = 0;
  /** The factors of the next four frames, and what they grow by for the four after them. */
  factors: v128 = f32x4.splat(0);
  growth: v128 = f32x4.splat(0);
  private value: f32 = 0;
  private fresh: bool = true;

  /** Goes `pace` of the way to its target in each piece: 1 for all of it. */
  constructor(private pace: f32 = 1) {}

  /** Starts over at its target. */
  clear(): void {
    this.fresh = true;
  }

  /** Begins a piece. */
  begin(): void {
    if (this.fresh) this.value = this.target;
    this.fresh = false;
    const slope = ((this.target - this.value) * this.pace) / <f32>roomPiece;
    this.factors = f32x4.add(f32x4.splat(this.value), f32x4.mul(laneSteps, f32x4.splat(slope)));
    this.growth = f32x4.splat(4 * slope);
    this.value += slope * <f32>roomPiece;
  }
}
