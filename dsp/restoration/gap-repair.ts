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
/** The longest gap. */
export const longestGap = 512;

/** Rebuilds short gaps from what is around them. */
export class GapRepair {
  private clean: CleanPredictor = new CleanPredictor(2 * context + longestGap, mostTaps);
  private filler: GapFiller = new GapFiller(longestGap + 2 * mostTaps, longestGap + 2 * mostTaps, mostTaps);

  /** Rebuilds `count` of `length` samples from `start` on. Answers false where there is nothing to build from. */
  fill(samples: usize, length: i32, start: i32, count: i32): bool {
    // Where much is unclear, a predictor with many taps may lead anywhere. One with few takes a plain way across.
    for (let taps = min(mostTaps, fewestTaps + 2 * count); taps > 1; taps >>= 2) {
      if (this.fillWith(taps, samples, length, start, count)) return true;
    }
    return false;
  }

  private fillWith(taps: i32, samples: usize, length: i32, start: i32, count: i32): bool {
    const end = start + count;
    const reach = min(context, leastContext + 16 * count);
    const first = max(0, start - reach);
    const last = min(length, end + reach);
    if (last - first - count < fewestKnown) return false;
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
    if (!filler.solve(pointerTo(samples, from), to - from, this.clean.predictor)) return false;

    const loudest = this.loudestBeside(samples, first, last, start, end);
    if (!fitsIn(filler, before, pointerTo(samples, start), count, loudest)) return false;
    for (let i = 0; i < count; i++) setFloat(samples, start + i, <f32>filler.value(before + i));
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
  const limit = min(mostRise * loudest, max(loudest, largestSize(gap, count)));
  for (let i = first; i < first + count; i++) {
    if (!(Math.abs(filler.value(i)) <= limit)) return false;
  }
  return true;
}

/** How far from a gap of so many samples its neighbours tell how loud it may be. */
export function reachBeside(count: i32): i32 {
  return 2 * (count + 16);
}
