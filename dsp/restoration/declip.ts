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
/** Where a curve alone would lead further above that level than this many times it, tops are seldom any higher. */
const highestCurve: f32 = 1;

/**
 * Rebuilds what was cut off at `level`, in place: runs of at least `shortest` samples. `method` is 0 for a curve that
 * goes on as the sound around it does, and 1 for what a predictor makes of that curve.
 */
export function rs_declip(samples: usize, length: i32, level: f32, shortest: i32, method: i32): i32 {
  if (length <= 0 || !(level > 0)) return 0;
  openInstance();
  const declipper = new Declipper(samples, length, level);
  const found = declipper.find(max(1, shortest));
  if (found > 0) {
    declipper.bend(method != linearPrediction);
    if (method == linearPrediction) declipper.predict();
  }
  freeInstance(closeInstance(declipper));
  return found;
}

const cut: u8 = 1;

/** Samples that are found together. */
const block = 4096;
/** Taps of the predictors, round by round. */
const taps: StaticArray<i32> = [192, 384];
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
   * Leads a cubic curve across each run that leaves its ends as the sound arrives there. Unless it is `isFinal`, it may
   * rise too high: predictors learn more from that than from tops that are missing.
   */
  bend(isFinal: bool): void {
    for (let start = 0; start < this.length; start++) {
      if (!this.isCut(start)) continue;
      const side: f32 = floatAt(this.original, start) > 0 ? 1 : -1;
      let end = start + 1;
      while (end < this.length && this.isCut(end) && floatAt(this.original, end) * side > 0) end++;
      const span = <f32>(end - start + 1);
      let rise = this.slopeTowards(start, -1, end - start, side);
      let fall = this.slopeTowards(end - 1, 1, end - start, side);
      if (isFinal) {
        rise = min(rise, this.flattestWay(start, -1, end - start, side));
        fall = min(fall, this.flattestWay(end - 1, 1, end - start, side));
        const height: f32 = (span / 8) * (rise + fall);
        const share = min<f32>(1, (highestCurve * this.level) / max<f32>(height, 1e-20));
        rise *= share;
        fall *= share;
      }
      const left = start > 0 ? floatAt(this.original, start - 1) * side : this.level;
      const right = end < this.length ? floatAt(this.original, end) * side : this.level;
      for (let i = start; i < end; i++) {
        const t = <f32>(i - start + 1) / span;
        const u: f32 = 1 - t;
        const top: f32 =
          left * u * u * (1 + 2 * t) + right * t * t * (1 + 2 * u) + u * t * span * (rise * u + fall * t);
        this.raise(i, top * side, highest * this.level);
      }
      start = end - 1;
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

  /**
   * The least steep way into a run over a quarter to half of its length, but not downwards. A wave only gets flatter
   * towards its top: where it came in less steeply before, a ripple makes it steep, which ends soon.
   */
  private flattestWay(edge: i32, step: i32, length: i32, side: f32): f32 {
    const near = edge + step;
    let flattest: f32 = Infinity;
    for (let distance = max(1, length / 4); distance <= max(1, length / 2); distance++) {
      const far = near + step * distance;
      if (far < 0 || far >= this.length || this.isCut(near) || this.isCut(far)) break;
      const rise = (floatAt(this.original, near) - floatAt(this.original, far)) * side;
      flattest = min(flattest, rise / <f32>distance);
    }
    return max(0, flattest);
  }

  /** Sets a sample that was cut off, which can only have been further out, but not beyond `limit`. */
  private raise(place: i32, value: f32, limit: f32): void {
    const sample = floatAt(this.original, place);
    const size = sample > 0 ? value : -value;
    const limited = min(limit, max(abs(sample), size));
    setFloat(this.samples, place, sample > 0 ? limited : -limited);
  }

  /** Has predictors that are learned from the sound so far find the cut samples anew, each round with more taps. */
  predict(): void {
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
      const skipsClicks = finder.shouldSkipClicks();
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
