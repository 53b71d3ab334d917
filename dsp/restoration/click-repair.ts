import { floatAt, peakOf, pointerTo, setFloat } from '../kit/floats';
import { LeastSquaresInterpolator } from './least-squares-interpolator';
import { RobustPredictor } from './robust-predictor';

/**
 * The shortest and the longest context on each side of a gap that the predictor learns from, in samples. It grows with
 * the gap.
 */
const minContext = 512;
const maxContext = 2048;
const minTaps = 32;
const maxTaps = 512;
const minKnown = 16;
/** The highest ratio of a rebuilt sample to the peak beside the gap. Lower: clicks stay. */
const maxPeakRatio: f32 = 1.5;
/**
 * The highest ratio for samples that become larger than those they replace: the crest of a wave may lie within the gap.
 */
const maxRaisedRatio: f32 = 1.05;
/** The longest gap, in samples. */
export const maxGap = 512;

/** Clicks up to this length, in samples, are first rebuilt without their margins. */
export const maxShortClick = 8;
/** The highest power of the errors that may remain then, as a multiple of the usual one. Higher: some crackle stays. */
export const maxResidualRatio: f64 = 2;
/**
 * The highest power by which the margins of a click may change, as a share of that within it. Heuristic. Lower: clicks
 * in music stay. Higher: more of the sound is changed.
 */
const maxMarginChange: f64 = 0.011;

/**
 * An unmistakable click is repaired though it rings beyond its margins. It has at most `samplesPerLevel` samples for
 * each multiple of the threshold that it reaches. And it is `minProminence` times as high as everything that remains
 * within `prominenceSpan` samples, which includes the next pulse of a low voice. Up to `prominenceMargin` samples away,
 * that may be more of the click. With a lower `minProminence`, voices are damaged, and with a higher one, more pops
 * stay.
 */
const samplesPerLevel: f32 = 8;
const minProminence: f32 = 1.3;
const prominenceMargin: i32 = 16;
const prominenceSpan: i32 = 512;

/** Rebuilds short gaps and clicks by linear prediction. */
export class ClickRepair {
  private robustPredictor: RobustPredictor = new RobustPredictor(2 * maxContext + maxGap, maxTaps);
  private interpolator: LeastSquaresInterpolator = new LeastSquaresInterpolator(
    maxGap + 2 * maxTaps,
    maxGap + 2 * maxTaps,
    maxTaps,
  );
  /** The power of the errors that the last solution leaves, as a multiple of the usual one. */
  private residualRatio: f64 = 0;

  /** Rebuilds `count` of `length` samples from `start` on. Returns false if that fails. */
  fillGap(samples: usize, length: i32, start: i32, count: i32): bool {
    return this.write(this.solveWithMargin(0, samples, length, start, count), samples, start, count);
  }

  /**
   * Rebuilds a click with a `margin` on each side, in case it is longer than it seems. A short one is first tried
   * without margins, since shorter gaps are rebuilt more exactly. The margins are mostly sound: a solution that
   * changes them much is as wrong within the click. Then the click stays, unless it is unmistakable, and this returns
   * false.
   */
  repairClick(samples: usize, length: i32, start: i32, count: i32, margin: i32, level: f32): bool {
    const inner = count - 2 * margin;
    if (margin > 1 && inner <= maxShortClick) {
      const first = start + margin - 1;
      const taps = minTaps + 2 * (inner + 2);
      const gapIndex = this.solve(taps, samples, length, first, inner + 2);
      if (gapIndex >= 0 && this.residualRatio < maxResidualRatio)
        return this.write(gapIndex, samples, first, inner + 2);
    }
    let gapIndex = this.solveWithMargin(margin, samples, length, start, count);
    if (gapIndex < 0 && inner <= maxUnmistakableLength(level)) {
      gapIndex = this.solveWithMargin(0, samples, length, start, count);
      if (gapIndex >= 0 && !isProminent(this.interpolator, gapIndex, samples, length, start, count))
        return false;
    }
    return this.write(gapIndex, samples, start, count);
  }

  /** Solves for a gap whose `margin` on each side must hardly change. Returns what `solve` does. */
  private solveWithMargin(margin: i32, samples: usize, length: i32, start: i32, count: i32): i32 {
    // A predictor of high order can overshoot. Then a lower one is tried.
    for (let taps = min(maxTaps, minTaps + 2 * count); taps > 1; taps >>= 2) {
      const gapIndex = this.solve(taps, samples, length, start, count);
      const gap = pointerTo(samples, start);
      if (gapIndex >= 0 && keepsMargins(this.interpolator, gapIndex, gap, count, margin)) return gapIndex;
    }
    return -1;
  }

  /**
   * Returns the index of the gap's first sample among the lost samples of the interpolator. -1: there is no plausible
   * solution.
   */
  private solve(taps: i32, samples: usize, length: i32, start: i32, count: i32): i32 {
    const end = start + count;
    const contextLength = min(maxContext, minContext + 16 * count);
    const first = max(0, start - contextLength);
    const last = min(length, end + contextLength);
    if (last - first - count < minKnown) return -1;
    this.robustPredictor.learn(pointerTo(samples, first), last - first, taps, start - first, end - first);

    const from = max(first, start - taps);
    const to = min(last, end + taps);
    const interpolator = this.interpolator;
    interpolator.restart();
    let gapIndex = 0;
    for (let position = from; position < to; position++) {
      if (position == start) gapIndex = interpolator.lostCount;
      // Clicks beside the gap count as lost, too.
      if ((position >= start && position < end) || this.robustPredictor.isClick(position - first))
        interpolator.markLost(position - from);
    }
    const predictor = this.robustPredictor.predictor;
    if (!interpolator.solve(pointerTo(samples, from), to - from, predictor)) return -1;
    this.residualRatio = interpolator.residualRatio(to - from, predictor);

    const peak = this.peakBeside(samples, first, last, start, end);
    return isPlausible(interpolator, gapIndex, pointerTo(samples, start), count, peak) ? gapIndex : -1;
  }

  private write(gapIndex: i32, samples: usize, start: i32, count: i32): bool {
    if (gapIndex < 0) return false;
    for (let i = 0; i < count; i++) setFloat(samples, start + i, <f32>this.interpolator.value(gapIndex + i));
    return true;
  }

  /** The peak on both sides of a gap, without other clicks. */
  private peakBeside(samples: usize, first: i32, last: i32, start: i32, end: i32): f32 {
    const span = levelSpanBeside(end - start);
    let peak: f32 = 0;
    for (let i = max(first, start - span); i < min(last, end + span); i++) {
      if (i == start) i = end;
      if (i < last && !this.robustPredictor.isClick(i - first)) peak = max(peak, abs(floatAt(samples, i)));
    }
    return peak;
  }
}

/**
 * Whether the solution for a gap, the lost samples from `first` on, is hardly higher than the `peak` beside it, and no
 * higher than what it replaces. Solutions can overshoot where little is known.
 */
export function isPlausible(
  interpolator: LeastSquaresInterpolator,
  first: i32,
  gap: usize,
  count: i32,
  peak: f32,
): bool {
  const limit = min(maxPeakRatio * peak, max(maxRaisedRatio * peak, peakOf(gap, count)));
  for (let i = first; i < first + count; i++) {
    if (!(Math.abs(interpolator.value(i)) <= limit)) return false;
  }
  return true;
}

/** Whether a solution changes the `margin` on each side of a click far less than the click itself. */
export function keepsMargins(
  interpolator: LeastSquaresInterpolator,
  first: i32,
  gap: usize,
  count: i32,
  margin: i32,
): bool {
  if (margin == 0) return true;
  const within = count - 2 * margin;
  const changed = changeEnergy(interpolator, first, gap, count);
  const inside = changeEnergy(interpolator, first + margin, pointerTo(gap, margin), within);
  return (changed - inside) / <f64>(2 * margin) < (maxMarginChange * inside) / <f64>within;
}

/** The longest unmistakable click, for a strength as a multiple of the threshold. */
export function maxUnmistakableLength(level: f32): i32 {
  return <i32>(samplesPerLevel * level);
}

/** Whether a click, and the change by its repair, are much higher than everything that remains around it. */
export function isProminent(
  interpolator: LeastSquaresInterpolator,
  first: i32,
  samples: usize,
  length: i32,
  start: i32,
  count: i32,
): bool {
  let height: f32 = 0;
  let change: f32 = 0;
  let left: f32 = 0;
  for (let i = 0; i < count; i++) {
    const before = floatAt(samples, start + i);
    const after = <f32>interpolator.value(first + i);
    height = max(height, abs(before));
    change = max(change, abs(before - after));
    left = max(left, abs(after));
  }
  const end = start + count;
  left = max(left, peakWithin(samples, max(0, start - prominenceSpan), start - prominenceMargin));
  left = max(left, peakWithin(samples, end + prominenceMargin, min(length, end + prominenceSpan)));
  return min(height, change) > minProminence * left;
}

function peakWithin(samples: usize, start: i32, end: i32): f32 {
  return end > start ? peakOf(pointerTo(samples, start), end - start) : 0;
}

/** The energy of the change that the interpolator's solution makes. */
function changeEnergy(interpolator: LeastSquaresInterpolator, first: i32, samples: usize, count: i32): f64 {
  let power: f64 = 0;
  for (let i = 0; i < count; i++) {
    const change = interpolator.value(first + i) - <f64>floatAt(samples, i);
    power += change * change;
  }
  return power;
}

/** Samples on each side that limit how high a gap of `count` samples can get. */
export function levelSpanBeside(count: i32): i32 {
  return 2 * (count + 16);
}
