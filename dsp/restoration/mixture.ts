import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** What is softer can't be told from nothing. */
const quietest: f32 = 1e-6;

/** What parts that are to be found may have at first of what the given ones explain. */
const leftOver: f32 = 0.001;
const firstFittings = 8;

/**
 * Takes spectra for mixtures: sums of a few spectra that are always the same, each at a loudness of its own in each
 * frame. Both are found by multiplying them with what brings the sums nearer, which keeps them from falling below 0
 * (Lee and Seung, 2001, for the divergence). The first parts may be given.
 */
export class Mixture {
  /** The floats of a row over all bins, a multiple of 16. */
  readonly row: i32;
  /** The spectra of all frames, row by row. */
  readonly spectra: usize;
  /** The spectra of the parts, each adding up to 1. */
  readonly parts: usize;
  /** How loud the parts are, frame by frame. */
  private levels: usize;
  private sum: usize;
  /** What the frames ask of the parts that are not given. */
  private wishes: usize;
  /** How loud each part is in all frames together. */
  private loudness: usize;

  constructor(
    private frames: i32,
    private bins: i32,
    private count: i32,
    /** How many parts are given. */
    private given: i32,
  ) {
    this.row = (bins + 15) & ~15;
    this.spectra = allocateFloats(frames * this.row);
    this.parts = allocateFloats(count * this.row);
    this.levels = allocateFloats(frames * count);
    this.sum = allocateFloats(this.row);
    this.wishes = allocateFloats((count - given) * this.row);
    this.loudness = allocateFloats(count);
  }

  spectrum(frame: i32): usize {
    return pointerTo(this.spectra, frame * this.row);
  }

  part(index: i32): usize {
    return pointerTo(this.parts, index * this.row);
  }

  frameLevels(frame: i32): usize {
    return pointerTo(this.levels, frame * this.count);
  }

  /**
   * Gives the parts that are still to be found something to begin with: what sounds at different times and the given
   * parts leave over. They would explain the same sound just as well, and keep from it what they don't have at first.
   */
  begin(): void {
    const given = this.given;
    const free = this.count - given;
    for (let index = 0; index < given; index++) this.even(this.part(index));
    for (let frame = 0; frame < this.frames; frame++) {
      const spectrum = this.spectrum(frame);
      const levels = this.frameLevels(frame);
      const loudness = total(spectrum, this.row);
      for (let index = 0; index < given; index++) setFloat(levels, index, loudness / <f32>given);
      for (let i = 0; i < firstFittings && given > 0; i++) this.fit(spectrum, levels, given);
      this.add(0, given, levels, this.sum);
      const part = this.part(given + (frame * free) / this.frames);
      for (let bin = 0; bin < this.bins; bin++) {
        const size = floatAt(spectrum, bin);
        setFloat(part, bin, floatAt(part, bin) + max(size - floatAt(this.sum, bin), leftOver * size));
      }
      for (let index = 0; index < this.count; index++) {
        setFloat(levels, index, index < given ? floatAt(levels, index) / 2 : loudness / <f32>free);
      }
    }
    // Where nothing is left over, a part begins with something of all times.
    clearFloats(this.sum, this.row);
    for (let index = given; index < this.count; index++) {
      addScaled(this.sum, this.part(index), 0.1 / <f32>free, this.row);
    }
    let seed: u32 = 1;
    for (let index = given; index < this.count; index++) {
      const part = this.part(index);
      addScaled(part, this.sum, 1, this.row);
      for (let bin = 0; bin < this.bins; bin++) {
        seed = seed * 1664525 + 1013904223;
        const chance = <f32>(seed >> 8) / 16777216;
        setFloat(part, bin, (floatAt(part, bin) + quietest) * (chance + 0.5));
      }
      this.even(part);
    }
  }

  /** Scales a part to add up to 1. */
  private even(part: usize): void {
    const sum = total(part, this.row);
    if (sum > 0) scale(part, 1 / sum, this.row);
  }

  /** Brings parts and levels nearer to the spectra. */
  improve(): void {
    const given = this.given;
    clearFloats(this.wishes, (this.count - given) * this.row);
    clearFloats(this.loudness, this.count);
    for (let frame = 0; frame < this.frames; frame++) {
      const spectrum = this.spectrum(frame);
      const levels = this.frameLevels(frame);
      this.fit(spectrum, levels);
      this.compare(spectrum, levels, this.count);
      for (let index = 0; index < this.count; index++) {
        const level = floatAt(levels, index);
        if (level < quietest) continue;
        setFloat(this.loudness, index, floatAt(this.loudness, index) + level);
        if (index >= given) addScaled(this.wish(index), this.sum, level, this.row);
      }
    }
    for (let index = given; index < this.count; index++) {
      if (floatAt(this.loudness, index) == 0) continue;
      const part = this.part(index);
      multiply(part, this.wish(index), this.row);
      this.even(part);
    }
  }

  private wish(index: i32): usize {
    return pointerTo(this.wishes, (index - this.given) * this.row);
  }

  /** Brings the levels of one frame nearer to its spectrum, using the first `count` parts. */
  fit(spectrum: usize, levels: usize, count: i32 = this.count): void {
    this.compare(spectrum, levels, count);
    for (let index = 0; index < count; index++) {
      setFloat(levels, index, floatAt(levels, index) * product(this.part(index), this.sum, this.row));
    }
  }

  /** Divides a spectrum by the sum of the parts. */
  private compare(spectrum: usize, levels: usize, count: i32): void {
    this.add(0, count, levels, this.sum);
    const least = f32x4.splat(quietest);
    for (let at = this.sum, end = pointerTo(at, this.row); at < end; at += 16, spectrum += 16) {
      v128.store(at, f32x4.div(v128.load(spectrum), f32x4.add(v128.load(at), least)));
    }
  }

  /** Writes the sum of the parts from `first` to `end`. */
  add(first: i32, end: i32, levels: usize, out: usize): void {
    const row = pointerTo(0, this.row);
    const last = this.part(end);
    levels = pointerTo(levels, first);
    for (let offset: usize = 0; offset < row; offset += 64) {
      let sum0 = f32x4.splat(0);
      let sum1 = sum0;
      let sum2 = sum0;
      let sum3 = sum0;
      let place = levels;
      for (let part = this.part(first) + offset; part < last; part += row, place += 4) {
        const level = v128.load32_splat(place);
        sum0 = f32x4.add(sum0, f32x4.mul(level, v128.load(part)));
        sum1 = f32x4.add(sum1, f32x4.mul(level, v128.load(part, 16)));
        sum2 = f32x4.add(sum2, f32x4.mul(level, v128.load(part, 32)));
        sum3 = f32x4.add(sum3, f32x4.mul(level, v128.load(part, 48)));
      }
      v128.store(out + offset, sum0);
      v128.store(out + offset, sum1, 16);
      v128.store(out + offset, sum2, 32);
      v128.store(out + offset, sum3, 48);
    }
  }
}

function addScaled(target: usize, source: usize, factor: f32, count: i32): void {
  const factors = f32x4.splat(factor);
  for (const end = pointerTo(target, count); target < end; target += 16, source += 16) {
    v128.store(target, f32x4.add(v128.load(target), f32x4.mul(factors, v128.load(source))));
  }
}

function scale(target: usize, factor: f32, count: i32): void {
  const factors = f32x4.splat(factor);
  for (const end = pointerTo(target, count); target < end; target += 16) {
    v128.store(target, f32x4.mul(factors, v128.load(target)));
  }
}

function multiply(target: usize, source: usize, count: i32): void {
  for (const end = pointerTo(target, count); target < end; target += 16, source += 16) {
    v128.store(target, f32x4.mul(v128.load(target), v128.load(source)));
  }
}

function total(values: usize, count: i32): f32 {
  let sums = f32x4.splat(0);
  for (const end = pointerTo(values, count); values < end; values += 16) {
    sums = f32x4.add(sums, v128.load(values));
  }
  return sumOfLanes(sums);
}

function product(a: usize, b: usize, count: i32): f32 {
  let sum0 = f32x4.splat(0);
  let sum1 = sum0;
  let sum2 = sum0;
  let sum3 = sum0;
  for (const end = pointerTo(a, count); a < end; a += 64, b += 64) {
    sum0 = f32x4.add(sum0, f32x4.mul(v128.load(a), v128.load(b)));
    sum1 = f32x4.add(sum1, f32x4.mul(v128.load(a, 16), v128.load(b, 16)));
    sum2 = f32x4.add(sum2, f32x4.mul(v128.load(a, 32), v128.load(b, 32)));
    sum3 = f32x4.add(sum3, f32x4.mul(v128.load(a, 48), v128.load(b, 48)));
  }
  return sumOfLanes(f32x4.add(f32x4.add(sum0, sum1), f32x4.add(sum2, sum3)));
}

function sumOfLanes(four: v128): f32 {
  return (
    f32x4.extract_lane(four, 0) +
    f32x4.extract_lane(four, 1) +
    f32x4.extract_lane(four, 2) +
    f32x4.extract_lane(four, 3)
  );
}
