import { allocate } from '../kit/memory';

/** The number of lags that one pass over the samples computes. */
const lagsAtOnce = 5;

/** The share of the window that is tapered. */
const taperedShare = 0.5;

/**
 * The autocorrelation of a block, from which its optimal linear predictor follows. A Tukey window reduces the influence
 * of the edges.
 */
export class Autocorrelation {
  /** The autocorrelation at a lag of 0, 1, 2 ... frames. */
  readonly sums: StaticArray<f64>;
  /** The windowed block, padded with zeros. */
  private windowed: usize;
  /** The windows for a whole block, for half a block, and so on. */
  private windows: usize;
  private frames: i32 = 0;

  constructor(
    private blockSize: i32,
    private lags: i32,
    private divisions: i32,
  ) {
    const passes = lags / lagsAtOnce + 1;
    this.sums = new StaticArray<f64>(passes * lagsAtOnce);
    this.windowed = allocate(8 * (blockSize + this.padding));
    this.windows = allocate(8 * (blockSize + 2) * divisions);
  }

  /**
   * Computes the autocorrelation of one of `parts` equal parts of a block of 64-bit samples. Returns the length of the
   * part.
   */
  measure(samples: usize, frames: i32, part: i32, parts: i32): i32 {
    if (frames != this.frames) this.computeWindows(frames);
    const length = frames / parts;
    const start = samples + 8 * part * length;
    const window = this.windowOf(parts);
    for (let at = 0; at < 8 * length; at += 16) {
      v128.store(this.windowed + at, f64x2.mul(v128.load(start + at), v128.load(window + at)));
    }
    memory.fill(this.windowed + 8 * length, 0, 8 * this.padding);
    for (let lag = 0; lag < this.sums.length; lag += lagsAtOnce) this.sumProducts(length, lag);
    return length;
  }

  /** The number of zeros that are read after the end. */
  private get padding(): i32 {
    return this.sums.length + 4;
  }

  private sumProducts(length: i32, lag: i32): void {
    const end = this.windowed + 8 * length;
    let sums0 = f64x2.splat(0);
    let sums1 = sums0;
    let sums2 = sums0;
    let sums3 = sums0;
    let sums4 = sums0;
    for (let at = this.windowed; at < end; at += 32) {
      const early = v128.load(at);
      const late = v128.load(at, 16);
      const later = at + 8 * lag;
      sums0 = f64x2.add(sums0, multiply(early, late, later));
      sums1 = f64x2.add(sums1, multiply(early, late, later + 8));
      sums2 = f64x2.add(sums2, multiply(early, late, later + 16));
      sums3 = f64x2.add(sums3, multiply(early, late, later + 24));
      sums4 = f64x2.add(sums4, multiply(early, late, later + 32));
    }
    this.sums[lag] = total(sums0);
    this.sums[lag + 1] = total(sums1);
    this.sums[lag + 2] = total(sums2);
    this.sums[lag + 3] = total(sums3);
    this.sums[lag + 4] = total(sums4);
  }

  private computeWindows(frames: i32): void {
    this.frames = frames;
    for (let parts = 1; parts <= this.divisions; parts++) {
      const window = this.windowOf(parts);
      const length = frames / parts;
      const fade = <f64>length * (taperedShare / 2);
      for (let frame = 0; frame < length; frame++) {
        const edge = <f64>min(frame, length - 1 - frame) + 0.5;
        const weight = edge < fade ? 0.5 - 0.5 * Math.cos((Math.PI * edge) / fade) : 1;
        store<f64>(window + 8 * frame, weight);
      }
    }
  }

  private windowOf(parts: i32): usize {
    return this.windows + 8 * (this.blockSize + 2) * (parts - 1);
  }
}

function multiply(early: v128, late: v128, at: usize): v128 {
  return f64x2.add(f64x2.mul(early, v128.load(at)), f64x2.mul(late, v128.load(at, 16)));
}

function total(sums: v128): f64 {
  return f64x2.extract_lane(sums, 0) + f64x2.extract_lane(sums, 1);
}
