import { pointerTo } from './floats';

/** Mixes two channels by a 2 x 2 matrix with linear ramps, which avoid clicks. */
export class StereoMatrix {
  private leftToLeft: f32 = 1;
  private rightToLeft: f32 = 0;
  private leftToRight: f32 = 0;
  private rightToRight: f32 = 1;
  /** The changes per frame. */
  private leftToLeftSlope: f32 = 0;
  private rightToLeftSlope: f32 = 0;
  private leftToRightSlope: f32 = 0;
  private rightToRightSlope: f32 = 0;
  private ramping: bool = false;

  /** Ramps to new factors in `frames` frames, or sets them at once if that is 0. */
  rampTo(leftToLeft: f32, rightToLeft: f32, leftToRight: f32, rightToRight: f32, frames: i32): void {
    this.ramping = frames > 0;
    if (this.ramping) {
      const count = <f32>frames;
      this.leftToLeftSlope = (leftToLeft - this.leftToLeft) / count;
      this.rightToLeftSlope = (rightToLeft - this.rightToLeft) / count;
      this.leftToRightSlope = (leftToRight - this.leftToRight) / count;
      this.rightToRightSlope = (rightToRight - this.rightToRight) / count;
      return;
    }
    this.leftToLeft = leftToLeft;
    this.rightToLeft = rightToLeft;
    this.leftToRight = leftToRight;
    this.rightToRight = rightToRight;
  }

  /** Scales the mid signal by `middle` and the side signal by `side`. */
  rampToWidth(middle: f32, side: f32, frames: i32): void {
    const sameGain = (middle + side) / 2;
    const crossGain = (middle - side) / 2;
    this.rampTo(sameGain, crossGain, crossGain, sameGain, frames);
  }

  /** Mixes two channels in place. */
  apply(left: usize, right: usize, frames: i32): void {
    const end = pointerTo(left, frames);
    if (this.ramping) {
      for (; left < end; left += 4, right += 4) {
        this.leftToLeft += this.leftToLeftSlope;
        this.rightToLeft += this.rightToLeftSlope;
        this.leftToRight += this.leftToRightSlope;
        this.rightToRight += this.rightToRightSlope;
        const l = load<f32>(left);
        const r = load<f32>(right);
        store<f32>(left, l * this.leftToLeft + r * this.rightToLeft);
        store<f32>(right, l * this.leftToRight + r * this.rightToRight);
      }
      return;
    }
    const leftToLeft = f32x4.splat(this.leftToLeft);
    const rightToLeft = f32x4.splat(this.rightToLeft);
    const leftToRight = f32x4.splat(this.leftToRight);
    const rightToRight = f32x4.splat(this.rightToRight);
    for (; left + 16 <= end; left += 16, right += 16) {
      const l = v128.load(left);
      const r = v128.load(right);
      v128.store(left, f32x4.add(f32x4.mul(l, leftToLeft), f32x4.mul(r, rightToLeft)));
      v128.store(right, f32x4.add(f32x4.mul(l, leftToRight), f32x4.mul(r, rightToRight)));
    }
    for (; left < end; left += 4, right += 4) {
      const l = load<f32>(left);
      const r = load<f32>(right);
      store<f32>(left, l * this.leftToLeft + r * this.rightToLeft);
      store<f32>(right, l * this.leftToRight + r * this.rightToRight);
    }
  }
}
