import { floatAt, peakOf, pointerTo, setFloat } from '../kit/floats';
import { CleanPredictor } from './clean-predictor';
import { GapFiller } from './gap-filler';

/** Samples on each side of a gap that the predictor learns from. It grows with the gap. */
const leastContext = 512;
const context = 2048;
const fewestTaps = 32;
const mostTaps = 512;
const fewestKnown = 16;
/** The highest ratio of a rebuilt sample to the peak beside the gap. Lower: clicks stay. */
const mostRise: f32 = 1.5;
/** The same for samples that come out higher than what they replace: the crest of a wave may lie within the gap. */
const crest: f32 = 1.05;
/** The longest gap, in samples. */
export const longestGap = 512;

/** Clicks up to this length, in samples, are first rebuilt without their margins. */
export const shortClick = 8;
/** The highest power of the errors that may remain then, as a multiple of the usual one. Higher: some crackle stays. */
export const mostLeft: f64 = 2;
/**
 * The highest power by which the margins of a click may change, as a share of that within it. Heuristic. Lower: clicks
 * in music stay. Higher: more of the sound is changed.
 */
const mostBeside: f64 = 0.011;

/**
 * An unmistakable click is repaired though it rings beyond its margins. It has at most `samplesPerLevel` samples for
 * each multiple of the threshold that it reaches. And it is `higher` times as high as everything that remains within
 * `reach` samples, which includes the next pulse of a low voice. Up to `beside` samples away, that may be more of the
 * click. With a lower `higher`, voices are damaged, and with a higher one, more pops stay.
 */
const samplesPerLevel: f32 = 8;
const higher: f32 = 1.3;
const beside: i32 = 16;
const reach: i32 = 512;

/** Rebuilds short gaps and clicks by linear prediction. */
export class GapRepair {
  private clean: CleanPredictor = new CleanPredictor(2 * context + longestGap, mostTaps);
  private filler: GapFiller = new GapFiller(longestGap + 2 * mostTaps, longestGap + 2 * mostTaps, mostTaps);
  /** The power of the errors that the last solution leaves, as a multiple of the usual one. */
  private residualRatio: f64 = 0;

  /** Rebuilds `count` of `length` samples from `start` on. Returns false if that fails. */
  fill(samples: usize, length: i32, start: i32, count: i32): bool {
    return this.write(this.find(0, samples, length, start, count), samples, start, count);
  }

  /**
   * Rebuilds a click with a `margin` on each side, in case it is longer than it seems. A short one is first tried
   * without margins, since shorter gaps are rebuilt more exactly. The margins are mostly sound: a solution that
   * changes them much is as wrong within the click. Then the click stays, unless it is unmistakable, and this returns
   * false.
   */
  mend(samples: usize, length: i32, start: i32, count: i32, margin: i32, level: f32): bool {
    const alone = count - 2 * margin;
    if (margin > 1 && alone <= shortClick) {
      const first = start + margin - 1;
      const taps = fewestTaps + 2 * (alone + 2);
      const found = this.solve(taps, samples, length, first, alone + 2);
      if (found >= 0 && this.residualRatio < mostLeft) return this.write(found, samples, first, alone + 2);
    }
    let found = this.find(margin, samples, length, start, count);
    if (found < 0 && alone <= longestUnmistakable(level)) {
      found = this.find(0, samples, length, start, count);
      if (found >= 0 && !isProminent(this.filler, found, samples, length, start, count)) return false;
    }
    return this.write(found, samples, start, count);
  }

  /** Solves for a gap whose `margin` on each side must hardly change. Returns what `solve` does. */
  private find(margin: i32, samples: usize, length: i32, start: i32, count: i32): i32 {
    // A predictor of high order can overshoot. Then a lower one is tried.
    for (let taps = min(mostTaps, fewestTaps + 2 * count); taps > 1; taps >>= 2) {
      const found = this.solve(taps, samples, length, start, count);
      const gap = pointerTo(samples, start);
      if (found >= 0 && keepsMargins(this.filler, found, gap, count, margin)) return found;
    }
    return -1;
  }

  /** Returns the index of the gap among the filler's lost samples, or -1 if there is no plausible solution. */
  private solve(taps: i32, samples: usize, length: i32, start: i32, count: i32): i32 {
    const end = start + count;
    const reach = min(context, leastContext + 16 * count);
    const first = max(0, start - reach);
    const last = min(length, end + reach);
    if (last - first - count < fewestKnown) return -1;
    this.clean.learn(pointerTo(samples, first), last - first, taps, start - first, end - first);

    const from = max(first, start - taps);
    const to = min(last, end + taps);
    const filler = this.filler;
    filler.restart();
    let before = 0;
    for (let place = from; place < to; place++) {
      if (place == start) before = filler.lost;
      // Clicks beside the gap count as lost, too.
      if ((place >= start && place < end) || this.clean.isClick(place - first)) filler.lose(place - from);
    }
    const predictor = this.clean.predictor;
    if (!filler.solve(pointerTo(samples, from), to - from, predictor)) return -1;
    this.residualRatio = filler.residualRatio(to - from, predictor);

    const loudest = this.loudestBeside(samples, first, last, start, end);
    return isPlausible(filler, before, pointerTo(samples, start), count, loudest) ? before : -1;
  }

  private write(found: i32, samples: usize, start: i32, count: i32): bool {
    if (found < 0) return false;
    for (let i = 0; i < count; i++) setFloat(samples, start + i, <f32>this.filler.value(found + i));
    return true;
  }

  /** The peak on both sides of a gap, without other clicks. */
  private loudestBeside(samples: usize, first: i32, last: i32, start: i32, end: i32): f32 {
    const reach = reachBeside(end - start);
    let loudest: f32 = 0;
    for (let i = max(first, start - reach); i < min(last, end + reach); i++) {
      if (i == start) i = end;
      if (i < last && !this.clean.isClick(i - first)) loudest = max(loudest, abs(floatAt(samples, i)));
    }
    return loudest;
  }
}

/**
 * Whether the solution for a gap, the filler's lost samples from `first` on, is hardly higher than the `loudest` sample
 * beside it, and no higher than what it replaces. Solutions can overshoot where little is known.
 */
export function isPlausible(filler: GapFiller, first: i32, gap: usize, count: i32, loudest: f32): bool {
  const limit = min(mostRise * loudest, max(crest * loudest, peakOf(gap, count)));
  for (let i = first; i < first + count; i++) {
    if (!(Math.abs(filler.value(i)) <= limit)) return false;
  }
  return true;
}

/** Whether a solution changes the `margin` on each side of a click far less than the click itself. */
export function keepsMargins(filler: GapFiller, first: i32, gap: usize, count: i32, margin: i32): bool {
  if (margin == 0) return true;
  const within = count - 2 * margin;
  const changed = changeOf(filler, first, gap, count);
  const inside = changeOf(filler, first + margin, pointerTo(gap, margin), within);
  return (changed - inside) / <f64>(2 * margin) < (mostBeside * inside) / <f64>within;
}

/** The longest unmistakable click, for a strength as a multiple of the threshold. */
export function longestUnmistakable(level: f32): i32 {
  return <i32>(samplesPerLevel * level);
}

/** Whether a click, and the change by its repair, are much higher than everything that remains around it. */
export function isProminent(
  filler: GapFiller,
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
    const after = <f32>filler.value(first + i);
    height = max(height, abs(before));
    change = max(change, abs(before - after));
    left = max(left, abs(after));
  }
  const end = start + count;
  left = max(left, largestWithin(samples, max(0, start - reach), start - beside));
  left = max(left, largestWithin(samples, end + beside, min(length, end + reach)));
  return min(height, change) > higher * left;
}

function largestWithin(samples: usize, start: i32, end: i32): f32 {
  return end > start ? peakOf(pointerTo(samples, start), end - start) : 0;
}

/** The energy of the change that the filler's solution makes. */
function changeOf(filler: GapFiller, first: i32, samples: usize, count: i32): f64 {
  let power: f64 = 0;
  for (let i = 0; i < count; i++) {
    const change = filler.value(first + i) - <f64>floatAt(samples, i);
    power += change * change;
  }
  return power;
}

/** Samples on each side that limit how high a gap of `count` samples can get. */
export function reachBeside(count: i32): i32 {
  return 2 * (count + 16);
}
