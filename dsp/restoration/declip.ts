import { copyFloats, floatAt, setFloat } from '../kit/floats';
import {
  allocate,
  allocateFloats,
  closeInstance,
  freeInstance,
  openInstance,
  usualNeed,
} from '../kit/memory';
import { TopFinder } from './top-finder';

const linearPrediction: i32 = 1;

/** Rebuilt tops rise to at most this many times the level at which they were cut. */
const highest: f32 = 3;

/**
 * Rebuilds what was cut off at `level`, in place: runs of at least `shortest` samples. `method` is 0 for cubic
 * curves, led to where a quick prediction expects the sound, and 1 for a thorough prediction as it is.
 */
export function rs_declip(samples: usize, length: i32, level: f32, shortest: i32, method: i32): i32 {
  if (length <= 0 || !(level > 0)) return 0;
  openInstance();
  const declipper = new Declipper(samples, length, level);
  const found = declipper.find(max(1, shortest));
  if (found > 0) {
    declipper.bend();
    if (method == linearPrediction) {
      declipper.predict(thorough);
    } else {
      declipper.predict(quick);
      declipper.smooth();
    }
  }
  freeInstance(closeInstance(declipper));
  return found;
}

const cut: u8 = 1;

/** Samples that are found together. */
const block = 4096;
/** Taps of the predictors, round by round. */
const thorough: StaticArray<i32> = [192, 384];
const quick: StaticArray<i32> = [128];
/** How much further out than the curve a prediction may lie. */
const mostPredicted: f32 = 1.5;

class Declipper {
  private original: usize;
  /** A byte a sample: whether it was cut off. */
  private states: usize;

  constructor(
    private samples: usize,
    private length: i32,
    private level: f32,
  ) {
    this.original = allocateFloats(length);
    copyFloats(this.original, samples, length);
    this.states = allocate(length);
  }

  /** Looks for runs on the same side, and answers how many there are. */
  find(shortest: i32): i32 {
    let found = 0;
    for (let start = 0; start < this.length; start++) {
      const end = this.endOfRun(start);
      if (end == start) continue;
      if (end - start >= shortest) {
        memory.fill(this.states + start, cut, end - start);
        found++;
      }
      start = end - 1;
    }
    return found;
  }

  private endOfRun(start: i32): i32 {
    const isAbove = floatAt(this.original, start) > 0;
    let end = start;
    while (end < this.length) {
      const sample = floatAt(this.original, end);
      if (!((isAbove ? sample : -sample) >= this.level)) break;
      end++;
    }
    return end;
  }

  private isCut(place: i32): bool {
    return load<u8>(this.states + place) == cut;
  }

  /**
   * Leads a cubic curve across each run that leaves its ends as the sound arrives there. It may rise too high:
   * predictors learn more from that than from tops that are missing.
   */
  bend(): void {
    for (let start = 0; start < this.length; start++) {
      if (!this.isCut(start)) continue;
      const end = this.endOfTop(start);
      const side = this.sideOf(start);
      const rise = this.slopeTowards(start, -1, end - start, side);
      const fall = this.slopeTowards(end - 1, 1, end - start, side);
      this.draw(start, end, rise, fall);
      start = end - 1;
    }
  }

  private sideOf(place: i32): f32 {
    return floatAt(this.original, place) > 0 ? 1 : -1;
  }

  /** Where the samples end that were cut off together, on one side. */
  private endOfTop(start: i32): i32 {
    const side = this.sideOf(start);
    let end = start + 1;
    while (end < this.length && this.isCut(end) && floatAt(this.original, end) * side > 0) end++;
    return end;
  }

  /** How far out the sound is at a place beside a run. */
  private heightAt(place: i32, side: f32): f32 {
    return place >= 0 && place < this.length ? floatAt(this.original, place) * side : this.level;
  }

  /** Draws the cubic curve with these slopes at its ends, which both look into the run. */
  private draw(start: i32, end: i32, rise: f32, fall: f32): void {
    const side = this.sideOf(start);
    const left = this.heightAt(start - 1, side);
    const right = this.heightAt(end, side);
    const span = <f32>(end - start + 1);
    for (let i = start; i < end; i++) {
      const t = <f32>(i - start + 1) / span;
      const u: f32 = 1 - t;
      const top: f32 =
        left * u * u * (1 + 2 * t) + right * t * t * (1 + 2 * u) + u * t * span * (rise * u + fall * t);
      this.raise(i, top * side, highest * this.level);
    }
  }

  /**
   * How steeply the sound moves outwards into a run from the side of `step`, a sample. Long runs are the tops of slow
   * waves, whose slope shows better over a longer way.
   */
  private slopeTowards(edge: i32, step: i32, length: i32, side: f32): f32 {
    for (let distance = max(1, length / 4); distance > 0; distance >>= 1) {
      const near = edge + step;
      const middle = near + step * distance;
      const far = middle + step * distance;
      if (far < 0 || far >= this.length || this.isCut(near) || this.isCut(middle) || this.isCut(far))
        continue;
      const nearest: f32 = 3 * floatAt(this.original, near);
      const others: f32 = floatAt(this.original, far) - 4 * floatAt(this.original, middle);
      return ((nearest + others) * side) / (<f32>distance * 2);
    }
    return 0;
  }

  /** Sets a sample that was cut off, which can only have been further out, but not beyond `limit`. */
  private raise(place: i32, value: f32, limit: f32): void {
    const sample = floatAt(this.original, place);
    const size = sample > 0 ? value : -value;
    const limited = min(limit, max(abs(sample), size));
    setFloat(this.samples, place, sample > 0 ? limited : -limited);
  }

  /** Puts cubic curves in the place of what was predicted: those that come nearest to it. */
  smooth(): void {
    for (let start = 0; start < this.length; start++) {
      if (!this.isCut(start)) continue;
      const end = this.endOfTop(start);
      const side = this.sideOf(start);
      const left = this.heightAt(start - 1, side);
      const right = this.heightAt(end, side);
      const span = <f32>(end - start + 1);
      // Least squares for both slopes. A single sample gives them equal shares.
      let riseSquares: f32 = 1e-6;
      let fallSquares: f32 = 1e-6;
      let products: f32 = 0;
      let riseSum: f32 = 0;
      let fallSum: f32 = 0;
      for (let i = start; i < end; i++) {
        const t = <f32>(i - start + 1) / span;
        const u: f32 = 1 - t;
        const byRise = u * u * t * span;
        const byFall = u * t * t * span;
        const flat = left * u * u * (1 + 2 * t) + right * t * t * (1 + 2 * u);
        const height = floatAt(this.samples, i) * side - flat;
        riseSquares += byRise * byRise;
        fallSquares += byFall * byFall;
        products += byRise * byFall;
        riseSum += byRise * height;
        fallSum += byFall * height;
      }
      const whole = riseSquares * fallSquares - products * products;
      const rise = (riseSum * fallSquares - fallSum * products) / whole;
      const fall = (fallSum * riseSquares - riseSum * products) / whole;
      this.draw(start, end, rise, fall);
      start = end - 1;
    }
  }

  /** Has predictors that are learned from the sound so far find the cut samples anew, each round with more taps. */
  predict(taps: StaticArray<i32>): void {
    const finder = new TopFinder(this.samples, this.length, block);
    const curve = allocateFloats(this.length);
    copyFloats(curve, this.samples, this.length);
    for (let start = 0; start < this.length; start += block) {
      const end = min(this.length, start + block);
      finder.enter(start, end);
      for (let place = finder.from; place < finder.to; place++) {
        if (this.isCut(place)) finder.lose(place);
      }
      if (finder.lost == 0) continue;
      // A curve smooths over what clicks spoil.
      const skipsClicks = taps.length > 1 && finder.shouldSkipClicks();
      for (let round = 0; round < taps.length; round++) {
        if (!finder.solve(taps[round], skipsClicks)) break;
        for (let i = 0; i < finder.lost; i++) {
          const place = finder.place(i);
          if (place < start || place >= end) continue;
          // Where little of a wave is left, a prediction may lead anywhere.
          const limit = min(highest * this.level, mostPredicted * abs(floatAt(curve, place)));
          this.raise(place, finder.value(i), limit);
        }
      }
    }
  }
}
