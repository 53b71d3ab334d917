import { setFloat } from '../kit/floats';
import { closeInstance, freeInstance, openInstance } from '../kit/memory';
import { ClickFinder } from './click-finder';
import { ClickRepair, maxGap } from './click-repair';
import { healGap } from './gap-healer';

/**
 * Iterates over the clicks of a channel. Each gets a margin on both sides: the share `oversample` of its length, and
 * one sample.
 */
class ClickIterator {
  readonly finder: ClickFinder;
  start: i32 = 0;
  end: i32 = 0;

  constructor(
    private length: i32,
    private detection: f32,
    private discrimination: f32,
    private maxLength: i32,
    private oversample: f32,
  ) {
    this.finder = new ClickFinder(length);
  }

  load(samples: usize): void {
    this.finder.load(samples, this.length);
    this.end = 0;
  }

  next(): bool {
    const finder = this.finder;
    while (finder.next(this.detection, this.discrimination, this.maxLength)) {
      // Callers derive the length of the click from that with its margins by the same formula.
      const margins = <i32>nearest(this.oversample * <f32>finder.count * 2) + 2;
      const last = min(this.length, finder.start + finder.count + margins - margins / 2);
      // A click within the margins of the previous one belongs to that.
      if (last <= this.end) continue;
      this.start = max(this.end, finder.start - margins / 2);
      this.end = last;
      return true;
    }
    return false;
  }
}

/**
 * Writes the clicks of a channel as triples: first sample and length, both with margins, and strength, from 2 up.
 * Returns their number, of which at most `maxClicks` are written.
 */
export function rs_click_detect(
  samples: usize,
  length: i32,
  detection: f32,
  discrimination: f32,
  maxLength: i32,
  oversample: f32,
  out: usize,
  maxClicks: i32,
): i32 {
  if (length <= 0) return 0;
  openInstance();
  const clicks = new ClickIterator(length, detection, discrimination, maxLength, oversample);
  clicks.load(samples);
  let found = 0;
  for (; clicks.next(); found++) {
    if (found >= maxClicks) continue;
    setFloat(out, 3 * found, <f32>clicks.start);
    setFloat(out, 3 * found + 1, <f32>(clicks.end - clicks.start));
    setFloat(out, 3 * found + 2, clicks.finder.ratio);
  }
  freeInstance(closeInstance(clicks));
  return found;
}

/** Finds and repairs clicks, in at most `passes` passes. Returns the number of repaired clicks. */
export function rs_declick(
  samples: usize,
  length: i32,
  detection: f32,
  discrimination: f32,
  maxLength: i32,
  oversample: f32,
  passes: i32,
): i32 {
  if (length <= 0) return 0;
  openInstance();
  const clicks = new ClickIterator(length, detection, discrimination, maxLength, oversample);
  const repair = new ClickRepair();
  const instance = closeInstance(clicks);
  let repaired = 0;
  for (let pass = 0; pass < passes; pass++) {
    const before = repaired;
    clicks.load(samples);
    while (clicks.next()) {
      const count = clicks.end - clicks.start;
      const margin = max(0, (count - clicks.finder.count) / 2);
      const isFilled =
        count <= maxGap
          ? repair.repairClick(samples, length, clicks.start, count, margin, clicks.finder.ratio / detection)
          : healGap(samples, length, clicks.start, count);
      if (isFilled) repaired++;
    }
    if (repaired == before) break;
  }
  freeInstance(instance);
  return repaired;
}

/** Interpolates `count` samples from `start` on. Returns 0 if that fails. */
export function rs_fill_gap(samples: usize, length: i32, start: i32, count: i32): i32 {
  if (start < 0 || count <= 0 || start + count > length) return 0;
  if (count > maxGap) return healGap(samples, length, start, count) ? 1 : 0;
  openInstance();
  const repair = new ClickRepair();
  const isFilled = repair.fillGap(samples, length, start, count);
  freeInstance(closeInstance(repair));
  return isFilled ? 1 : 0;
}

/**
 * Repairs a click of `count` samples, including a `margin` on each side. `level` is its strength as a multiple of the
 * threshold. Returns 0 if it may be part of the sound, and stays.
 */
export function rs_repair_click(
  samples: usize,
  length: i32,
  start: i32,
  count: i32,
  margin: i32,
  level: f32,
): i32 {
  if (start < 0 || margin < 0 || count <= 2 * margin || start + count > length) return 0;
  if (count > maxGap) return healGap(samples, length, start, count) ? 1 : 0;
  openInstance();
  const repair = new ClickRepair();
  const isRepaired = repair.repairClick(samples, length, start, count, margin, level);
  freeInstance(closeInstance(repair));
  return isRepaired ? 1 : 0;
}
