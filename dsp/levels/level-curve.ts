import { pointerTo } from '../kit/floats';
import { toFactors } from './gain-row';

const zero = f32x4.splat(0);
const half = f32x4.splat(0.5);

/** Narrower knees are corners. */
const minKnee: f32 = 1e-4;

/** The margin of a limiter below its threshold, in dB, for rounding errors. */
const limiterMargin: f32 = 0.0001;

/** A gain for each level. */
export abstract class LevelCurve {
  /** Writes the gains for a row of levels in dB. */
  abstract write(levels: usize, gains: usize, count: i32): void;
}

/** The static curve of a compressor, with gains in dB. */
export class CompressionCurve extends LevelCurve {
  private threshold: f32 = 0;
  private ratio: f32 = 1;
  private knee: f32 = 0;
  private maxReduction: f32 = Infinity;

  /** `knee` is the width of the soft knee, `maxReduction` the highest gain reduction, both in dB. */
  set(threshold: f32, ratio: f32, knee: f32, maxReduction: f32 = Infinity): void {
    this.threshold = threshold;
    this.ratio = ratio;
    this.knee = knee;
    this.maxReduction = maxReduction;
  }

  /** Makes it the curve of a limiter. */
  setLimit(threshold: f32): void {
    this.set(threshold - limiterMargin, Infinity, 0);
  }

  write(levels: usize, gains: usize, count: i32): void {
    const threshold = f32x4.splat(this.threshold);
    const slope = f32x4.splat(1 / max<f32>(1, this.ratio) - 1);
    const minGain = f32x4.splat(-this.maxReduction);
    const width = f32x4.splat(max(minKnee, this.knee));
    for (let at: usize = 0, end = pointerTo(0, count); at < end; at += 16) {
      const distance = f32x4.sub(v128.load(levels + at), threshold);
      v128.store(gains + at, f32x4.pmax(minGain, f32x4.mul(slope, excess(distance, width))));
    }
  }
}

/** The static curve of a downward expander, with gains as factors. */
export class ExpansionCurve extends LevelCurve {
  private threshold: f32 = 0;
  private ratio: f32 = 1;
  private knee: f32 = 0;

  /** `knee` is the width of the soft knee, in dB. */
  set(threshold: f32, ratio: f32, knee: f32): void {
    this.threshold = threshold;
    this.ratio = ratio;
    this.knee = knee;
  }

  write(levels: usize, gains: usize, count: i32): void {
    const threshold = f32x4.splat(this.threshold);
    const slope = f32x4.splat(1 - max<f32>(1, this.ratio));
    const width = f32x4.splat(max(minKnee, this.knee));
    for (let at: usize = 0, end = pointerTo(0, count); at < end; at += 16) {
      const distance = f32x4.sub(threshold, v128.load(levels + at));
      v128.store(gains + at, f32x4.mul(slope, excess(distance, width)));
    }
    toFactors(gains, count);
  }
}

/** The distance of levels beyond the threshold, with a soft knee. */
function excess(distance: v128, width: v128): v128 {
  const halfWidth = f32x4.mul(half, width);
  const inKnee = f32x4.pmin(width, f32x4.pmax(zero, f32x4.add(distance, halfWidth)));
  const kneeExcess = f32x4.div(f32x4.mul(inKnee, inKnee), f32x4.add(width, width));
  return f32x4.add(kneeExcess, f32x4.pmax(zero, f32x4.sub(distance, halfWidth)));
}
