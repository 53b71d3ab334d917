import { floatAt, largestSize, pointerTo, setFloat } from '../kit/floats';
import { CleanPredictor } from './clean-predictor';
import { GapFiller } from './gap-filler';

/** Samples on each side of a gap that tell what belongs in it: fewer for short ones. */
const leastContext = 512;
const context = 2048;
const fewestTaps = 32;
const mostTaps = 512;
const fewestKnown = 16;
/** How much louder than its neighbours a rebuilt sample may be. */
const mostRise: f32 = 1.5;
/** The crest of a wave may lie within a gap, by so much above what is seen of it. */
const crest: f32 = 1.05;
/** The longest gap. */
export const longestGap = 512;

/** Clicks up to this long are rebuilt alone where nothing of them is left beside. */
export const shortClick = 8;
/** The power that errors may then have around them, as a multiple of the usual one. */
export const mostLeft: f64 = 2;
/** By how much samples beside a click may change: a share of the power by which those within it do. */
const mostBeside: f64 = 0.011;

/**
 * What is surely a click may ring on beyond its margins. The longer it is, the further it stands out: by one `level`, which
 * is what is asked of clicks, for so many samples. And it is so many times as high as anything that is left within reach,
 * which is the next pulse of a low voice. Right beside it, that may be more of the click.
 */
const samplesPerLevel: f32 = 8;
const higher: f32 = 1.3;
const beside: i32 = 16;
const reach: i32 = 512;

/** Rebuilds short gaps from what is around them. */
export class GapRepair {
  private clean: CleanPredictor = new CleanPredictor(2 * context + longestGap, mostTaps);
  private filler: GapFiller = new GapFiller(longestGap + 2 * mostTaps, longestGap + 2 * mostTaps, mostTaps);
  /** The power of the errors that the last solution leaves, as a multiple of the usual one. */
  private errorsLeft: f64 = 0;

  /** Rebuilds `count` of `length` samples from `start` on. Answers false where there is nothing to build from. */
  fill(samples: usize, length: i32, start: i32, count: i32): bool {
    return this.write(this.find(0, samples, length, start, count), samples, start, count);
  }

  /**
   * Rebuilds a click, which has a margin on each side in case that it reaches further than it seems. The shorter a gap,
   * the closer it is met: a short click is first tried alone. What would change the margins much, which are mostly sound,
   * is as far from it within the click. That one stays, unless it is surely a click, and the answer is false.
   */
  mend(samples: usize, length: i32, start: i32, count: i32, margin: i32, level: f32): bool {
    const alone = count - 2 * margin;
    if (margin > 1 && alone <= shortClick) {
      const first = start + margin - 1;
      const taps = fewestTaps + 2 * (alone + 2);
      const found = this.solve(taps, samples, length, first, alone + 2);
      if (found >= 0 && this.errorsLeft < mostLeft) return this.write(found, samples, first, alone + 2);
    }
    let found = this.find(margin, samples, length, start, count);
    if (found < 0 && alone <= longestSure(level)) {
      found = this.find(0, samples, length, start, count);
      if (found >= 0 && !towers(this.filler, found, samples, length, start, count)) return false;
    }
    return this.write(found, samples, start, count);
  }

  /** What belongs in a gap, and in the `margin` on each side nearly what is there. */
  private find(margin: i32, samples: usize, length: i32, start: i32, count: i32): i32 {
    // Where much is unclear, a predictor with many taps may lead anywhere. One with few takes a plain way across.
    for (let taps = min(mostTaps, fewestTaps + 2 * count); taps > 1; taps >>= 2) {
      const found = this.solve(taps, samples, length, start, count);
      const gap = pointerTo(samples, start);
      if (found >= 0 && sparesMargins(this.filler, found, gap, count, margin)) return found;
    }
    return -1;
  }

  /** Finds what belongs in a gap. Answers where the filler has it, or -1 if nothing fits in. */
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
      // Clicks beside the gap tell nothing of it.
      if ((place >= start && place < end) || this.clean.isClick(place - first)) filler.lose(place - from);
    }
    const predictor = this.clean.predictor;
    if (!filler.solve(pointerTo(samples, from), to - from, predictor)) return -1;
    this.errorsLeft = filler.excess(to - from, predictor);

    const loudest = this.loudestBeside(samples, first, last, start, end);
    return fitsIn(filler, before, pointerTo(samples, start), count, loudest) ? before : -1;
  }

  private write(found: i32, samples: usize, start: i32, count: i32): bool {
    if (found < 0) return false;
    for (let i = 0; i < count; i++) setFloat(samples, start + i, <f32>this.filler.value(found + i));
    return true;
  }

  /** How loud the sound is on both sides, without other clicks. */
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
 * Whether what was found for the gap, the filler's lost ones from `first` on, is hardly louder than the `loudest` beside
 * it, and no louder than what it replaces. Where little is clear, a solution may lead anywhere.
 */
export function fitsIn(filler: GapFiller, first: i32, gap: usize, count: i32, loudest: f32): bool {
  const limit = min(mostRise * loudest, max(crest * loudest, largestSize(gap, count)));
  for (let i = first; i < first + count; i++) {
    if (!(Math.abs(filler.value(i)) <= limit)) return false;
  }
  return true;
}

/** Whether what was found for the gap changes the `margin` on each side of a click little beside the click itself. */
export function sparesMargins(filler: GapFiller, first: i32, gap: usize, count: i32, margin: i32): bool {
  if (margin == 0) return true;
  const within = count - 2 * margin;
  const changed = changeOf(filler, first, gap, count);
  const inside = changeOf(filler, first + margin, pointerTo(gap, margin), within);
  return (changed - inside) / <f64>(2 * margin) < (mostBeside * inside) / <f64>within;
}

/** How long a click may surely be that stands out so far. */
export function longestSure(level: f32): i32 {
  return <i32>(samplesPerLevel * level);
}

/** Whether a click, by itself and by what its repair changes, is much higher than all that this leaves around it. */
export function towers(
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
  return end > start ? largestSize(pointerTo(samples, start), end - start) : 0;
}

/** The power by which samples change that the filler has found anew. */
function changeOf(filler: GapFiller, first: i32, samples: usize, count: i32): f64 {
  let power: f64 = 0;
  for (let i = 0; i < count; i++) {
    const change = filler.value(first + i) - <f64>floatAt(samples, i);
    power += change * change;
  }
  return power;
}

/** How far from a gap of so many samples its neighbours tell how loud it may be. */
export function reachBeside(count: i32): i32 {
  return 2 * (count + 16);
}
