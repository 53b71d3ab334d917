import { setFloat } from '../kit/floats';
import { closeInstance, freeInstance, openInstance } from '../kit/memory';
import { ClickFinder } from './click-finder';
import { healGap } from './gap-healer';
import { GapRepair, longestGap } from './gap-repair';

/**
 * Goes through the clicks of a channel, each with what `oversample` adds on both sides, as a share of the click, and one
 * sample more.
 */
class ClickRuns {
  readonly finder: ClickFinder;
  start: i32 = 0;
  end: i32 = 0;

  constructor(
    private length: i32,
    private detection: f32,
    private discrimination: f32,
    private longest: i32,
    private oversample: f32,
  ) {
    this.finder = new ClickFinder(length);
  }

  listen(samples: usize): void {
    this.finder.listen(samples, this.length);
    this.end = 0;
  }

  next(): bool {
    const finder = this.finder;
    while (finder.next(this.detection, this.discrimination, this.longest)) {
      // Callers work it out again from the run.
      const margins = <i32>nearest(this.oversample * <f32>finder.count * 2) + 2;
      const last = min(this.length, finder.start + finder.count + margins - margins / 2);
      // What lies within the margins of the click before belongs to that one.
      if (last <= this.end) continue;
      this.start = max(this.end, finder.start - margins / 2);
      this.end = last;
      return true;
    }
    return false;
  }
}

/**
 * Writes the clicks of a channel as triples: the first sample, the length with its margins, and how far the click stands
 * out, from 2 up. Answers how many there are, of which at most `most` are written.
 */
export function rs_click_detect(
  samples: usize,
  length: i32,
  detection: f32,
  discrimination: f32,
  longest: i32,
  oversample: f32,
  out: usize,
  most: i32,
): i32 {
  if (length <= 0) return 0;
  openInstance();
  const clicks = new ClickRuns(length, detection, discrimination, longest, oversample);
  clicks.listen(samples);
  let found = 0;
  for (; clicks.next(); found++) {
    if (found >= most) continue;
    setFloat(out, 3 * found, <f32>clicks.start);
    setFloat(out, 3 * found + 1, <f32>(clicks.end - clicks.start));
    setFloat(out, 3 * found + 2, clicks.finder.ratio);
  }
  freeInstance(closeInstance(clicks));
  return found;
}

/** Finds clicks and rebuilds them, again and again until a pass finds none. Answers how many there were. */
export function rs_declick(
  samples: usize,
  length: i32,
  detection: f32,
  discrimination: f32,
  longest: i32,
  oversample: f32,
  passes: i32,
): i32 {
  if (length <= 0) return 0;
  openInstance();
  const clicks = new ClickRuns(length, detection, discrimination, longest, oversample);
  const repair = new GapRepair();
  const instance = closeInstance(clicks);
  let repaired = 0;
  for (let pass = 0; pass < passes; pass++) {
    const before = repaired;
    clicks.listen(samples);
    while (clicks.next()) {
      const count = clicks.end - clicks.start;
      const margin = max(0, (count - clicks.finder.count) / 2);
      const isFilled =
        count <= longestGap
          ? repair.mend(samples, length, clicks.start, count, margin, clicks.finder.ratio / detection)
          : healGap(samples, length, clicks.start, count);
      if (isFilled) repaired++;
    }
    if (repaired == before) break;
  }
  freeInstance(instance);
  return repaired;
}

/** Rebuilds `count` samples from `start` on out of those around them. Answers 0 where there is nothing to build from. */
export function rs_fill_gap(samples: usize, length: i32, start: i32, count: i32): i32 {
  if (start < 0 || count <= 0 || start + count > length) return 0;
  if (count > longestGap) return healGap(samples, length, start, count) ? 1 : 0;
  openInstance();
  const repair = new GapRepair();
  const isFilled = repair.fill(samples, length, start, count);
  freeInstance(closeInstance(repair));
  return isFilled ? 1 : 0;
}

/**
 * Rebuilds a click of `count` samples, of which the `margin` on each side is only in case that it reaches further than it
 * seems. It stands out by so many times what was asked for. Answers 0 where it may be part of the sound.
 */
export function rs_mend_click(
  samples: usize,
  length: i32,
  start: i32,
  count: i32,
  margin: i32,
  level: f32,
): i32 {
  if (start < 0 || margin < 0 || count <= 2 * margin || start + count > length) return 0;
  if (count > longestGap) return healGap(samples, length, start, count) ? 1 : 0;
  openInstance();
  const repair = new GapRepair();
  const isMended = repair.mend(samples, length, start, count, margin, level);
  freeInstance(closeInstance(repair));
  return isMended ? 1 : 0;
}
