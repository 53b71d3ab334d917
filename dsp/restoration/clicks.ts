import { setFloat } from '../kit/floats';
import { closeInstance, freeInstance, openInstance } from '../kit/memory';
import { ClickFinder } from './click-finder';
import { healGap } from './gap-healer';
import { GapRepair, longestGap } from './gap-repair';

/**
 * Writes the clicks of a channel as triples: the first sample, the length, and how far the click stands out, from 2
 * up. The length takes in what `oversample` adds on each side, as a share of the click, and one sample more. Answers
 * how many there are, of which at most `most` are written.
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
  const finder = new ClickFinder(length);
  finder.listen(samples, length);
  let found = 0;
  let end = 0;
  while (finder.next(detection, discrimination, longest)) {
    const margins = marginsOf(finder.count, oversample);
    const last = min(length, finder.start + finder.count + margins - margins / 2);
    // What lies within the margins of the click before belongs to that one.
    if (last <= end) continue;
    const start = max(end, finder.start - margins / 2);
    end = last;
    if (found < most) {
      setFloat(out, 3 * found, <f32>start);
      setFloat(out, 3 * found + 1, <f32>(end - start));
      setFloat(out, 3 * found + 2, finder.ratio);
    }
    found++;
  }
  freeInstance(closeInstance(finder));
  return found;
}

/** How much longer a run is than its click, which callers work out again from the run. */
function marginsOf(count: i32, oversample: f32): i32 {
  return <i32>nearest(oversample * <f32>count * 2) + 2;
}

/** How much of a run of `count` samples is margin on each side. */
function marginWithin(count: i32, click: i32): i32 {
  return max(0, (count - click) / 2);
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
  const finder = new ClickFinder(length);
  const repair = new GapRepair();
  const instance = closeInstance(finder);
  let repaired = 0;
  for (let pass = 0; pass < passes; pass++) {
    const before = repaired;
    finder.listen(samples, length);
    let end = 0;
    while (finder.next(detection, discrimination, longest)) {
      const margins = marginsOf(finder.count, oversample);
      const last = min(length, finder.start + finder.count + margins - margins / 2);
      if (last <= end) continue;
      const start = max(end, finder.start - margins / 2);
      end = last;
      const count = end - start;
      const isFilled =
        count <= longestGap
          ? repair.mend(samples, length, start, count, marginWithin(count, finder.count))
          : healGap(samples, length, start, count);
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
 * seems. Answers 0 where that would make it worse.
 */
export function rs_mend_click(samples: usize, length: i32, start: i32, count: i32, margin: i32): i32 {
  if (start < 0 || margin < 0 || count <= 2 * margin || start + count > length) return 0;
  if (count > longestGap) return healGap(samples, length, start, count) ? 1 : 0;
  openInstance();
  const repair = new GapRepair();
  const isMended = repair.mend(samples, length, start, count, margin);
  freeInstance(closeInstance(repair));
  return isMended ? 1 : 0;
}
