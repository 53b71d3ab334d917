import { largestSize, pointerTo, setFloat } from '../kit/floats';
import { CleanPredictor } from './clean-predictor';
import { GapFiller } from './gap-filler';

/** Samples on each side of a gap that tell what belongs in it: fewer for short ones. */
const leastContext = 512;
const context = 1024;
const fewestTaps = 32;
const mostTaps = 128;
const fewestKnown = 16;
/** The longest gap. */
export const longestGap = 512;

/** Rebuilds short gaps from what is around them. */
export class GapRepair {
  private clean: CleanPredictor = new CleanPredictor(2 * context + longestGap, mostTaps);
  private filler: GapFiller = new GapFiller(longestGap + 2 * mostTaps, longestGap + 2 * mostTaps, mostTaps);

  /** Rebuilds `count` of `length` samples from `start` on. Answers false where there is nothing to build from. */
  fill(samples: usize, length: i32, start: i32, count: i32): bool {
    // Where much is unclear, a predictor with many taps may lead anywhere. One with few takes a plain way across.
    for (let taps = min(mostTaps, fewestTaps + count); taps > 1; taps >>= 2) {
      if (this.fillWith(taps, samples, length, start, count)) return true;
    }
    return false;
  }

  private fillWith(taps: i32, samples: usize, length: i32, start: i32, count: i32): bool {
    const end = start + count;
    const reach = min(context, leastContext + 8 * count);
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

    if (!fitsIn(filler, before, samples, length, start, end)) return false;
    for (let i = 0; i < count; i++) setFloat(samples, start + i, <f32>filler.value(before + i));
    return true;
  }
}

/**
 * Whether what was found for the samples from `start` to `end`, the filler's lost ones from `first` on, is hardly louder
 * than the sound on both sides. Where little is clear, a solution may lead anywhere.
 */
export function fitsIn(
  filler: GapFiller,
  first: i32,
  samples: usize,
  length: i32,
  start: i32,
  end: i32,
): bool {
  const count = end - start;
  const reach = 2 * (count + 16);
  const left = max(0, start - reach);
  const loudest = max(
    largestSize(pointerTo(samples, left), start - left),
    largestSize(pointerTo(samples, end), min(length, end + reach) - end),
  );
  for (let i = first; i < first + count; i++) {
    if (!(Math.abs(filler.value(i)) <= 1.5 * loudest)) return false;
  }
  return true;
}
