import { clearFloats, floatAt, pointerTo, setFloat, sumLanes } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** Keeps divisions finite. Smaller activations count as 0. */
const epsilon: f32 = 1e-6;

/** The minimum share of a spectrum that free bases start with, though the given ones explain it. */
const minUnexplainedShare: f32 = 0.001;
const firstUpdates = 8;

/**
 * Nonnegative matrix factorization of a magnitude spectrogram: approximates each frame by a sum of basis spectra, each
 * with an activation. Uses the multiplicative updates for the Kullback-Leibler divergence (Lee and Seung, 2001). The
 * first bases may be given, the others are free.
 */
export class Factorization {
  /** The length of a row of bins in floats, a multiple of 16. */
  readonly row: i32;
  /** The spectra of all frames, row by row. */
  readonly spectra: usize;
  /** The basis spectra, each with a sum of 1. */
  readonly bases: usize;
  /** The activations of all bases, frame by frame. */
  private activations: usize;
  private sum: usize;
  /** The factors that the next update multiplies the free bases with. */
  private updates: usize;
  /** The sum of each basis's activations over all frames. */
  private totals: usize;

  constructor(
    private frames: i32,
    private bins: i32,
    private count: i32,
    /** The number of given bases. */
    private fixedCount: i32,
  ) {
    this.row = (bins + 15) & ~15;
    this.spectra = allocateFloats(frames * this.row);
    this.bases = allocateFloats(count * this.row);
    this.activations = allocateFloats(frames * count);
    this.sum = allocateFloats(this.row);
    this.updates = allocateFloats((count - fixedCount) * this.row);
    this.totals = allocateFloats(count);
  }

  spectrum(frame: i32): usize {
    return pointerTo(this.spectra, frame * this.row);
  }

  basis(index: i32): usize {
    return pointerTo(this.bases, index * this.row);
  }

  activationsOf(frame: i32): usize {
    return pointerTo(this.activations, frame * this.count);
  }

  /**
   * Initializes the free bases with what the fixed ones leave unexplained, each from another part of the time.
   * Otherwise, they would explain the given sound as well. Updates are multiplicative, so values near 0 stay there.
   */
  begin(): void {
    const fixedCount = this.fixedCount;
    const free = this.count - fixedCount;
    for (let index = 0; index < fixedCount; index++) this.normalize(this.basis(index));
    for (let frame = 0; frame < this.frames; frame++) {
      const spectrum = this.spectrum(frame);
      const activations = this.activationsOf(frame);
      const magnitudeSum = total(spectrum, this.row);
      for (let index = 0; index < fixedCount; index++)
        setFloat(activations, index, magnitudeSum / <f32>fixedCount);
      for (let i = 0; i < firstUpdates && fixedCount > 0; i++) this.fit(spectrum, activations, fixedCount);
      this.add(0, fixedCount, activations, this.sum);
      const basis = this.basis(fixedCount + (frame * free) / this.frames);
      for (let bin = 0; bin < this.bins; bin++) {
        const magnitude = floatAt(spectrum, bin);
        setFloat(
          basis,
          bin,
          floatAt(basis, bin) + max(magnitude - floatAt(this.sum, bin), minUnexplainedShare * magnitude),
        );
      }
      for (let index = 0; index < this.count; index++) {
        setFloat(
          activations,
          index,
          index < fixedCount ? floatAt(activations, index) / 2 : magnitudeSum / <f32>free,
        );
      }
    }
    // A part of the time may leave nothing unexplained: each basis also gets a little of the others.
    clearFloats(this.sum, this.row);
    for (let index = fixedCount; index < this.count; index++) {
      addScaled(this.sum, this.basis(index), 0.1 / <f32>free, this.row);
    }
    let seed: u32 = 1;
    for (let index = fixedCount; index < this.count; index++) {
      const basis = this.basis(index);
      addScaled(basis, this.sum, 1, this.row);
      for (let bin = 0; bin < this.bins; bin++) {
        seed = seed * 1664525 + 1013904223;
        const chance = <f32>(seed >> 8) / 16777216;
        setFloat(basis, bin, (floatAt(basis, bin) + epsilon) * (chance + 0.5));
      }
      this.normalize(basis);
    }
  }

  /** Scales a basis to a sum of 1. */
  private normalize(basis: usize): void {
    const sum = total(basis, this.row);
    if (sum > 0) scale(basis, 1 / sum, this.row);
  }

  /** Updates all activations and the free bases once. */
  iterate(): void {
    const fixedCount = this.fixedCount;
    clearFloats(this.updates, (this.count - fixedCount) * this.row);
    clearFloats(this.totals, this.count);
    for (let frame = 0; frame < this.frames; frame++) {
      const spectrum = this.spectrum(frame);
      const activations = this.activationsOf(frame);
      this.fit(spectrum, activations);
      this.divide(spectrum, activations, this.count);
      for (let index = 0; index < this.count; index++) {
        const activation = floatAt(activations, index);
        if (activation < epsilon) continue;
        setFloat(this.totals, index, floatAt(this.totals, index) + activation);
        if (index >= fixedCount) addScaled(this.updateOf(index), this.sum, activation, this.row);
      }
    }
    for (let index = fixedCount; index < this.count; index++) {
      if (floatAt(this.totals, index) == 0) continue;
      const basis = this.basis(index);
      multiply(basis, this.updateOf(index), this.row);
      this.normalize(basis);
    }
  }

  private updateOf(index: i32): usize {
    return pointerTo(this.updates, (index - this.fixedCount) * this.row);
  }

  /** Updates the activations of one frame once, using the first `count` bases. */
  fit(spectrum: usize, activations: usize, count: i32 = this.count): void {
    this.divide(spectrum, activations, count);
    for (let index = 0; index < count; index++) {
      setFloat(
        activations,
        index,
        floatAt(activations, index) * product(this.basis(index), this.sum, this.row),
      );
    }
  }

  /** Divides a spectrum by its approximation. */
  private divide(spectrum: usize, activations: usize, count: i32): void {
    this.add(0, count, activations, this.sum);
    const minimum = f32x4.splat(epsilon);
    for (let at = this.sum, end = pointerTo(at, this.row); at < end; at += 16, spectrum += 16) {
      v128.store(at, f32x4.div(v128.load(spectrum), f32x4.add(v128.load(at), minimum)));
    }
  }

  /** Writes the sum of the bases from `first` to `end`, weighted by their activations. */
  add(first: i32, end: i32, activations: usize, out: usize): void {
    const row = pointerTo(0, this.row);
    const last = this.basis(end);
    activations = pointerTo(activations, first);
    for (let offset: usize = 0; offset < row; offset += 64) {
      let sum0 = f32x4.splat(0);
      let sum1 = sum0;
      let sum2 = sum0;
      let sum3 = sum0;
      let pointer = activations;
      for (let basis = this.basis(first) + offset; basis < last; basis += row, pointer += 4) {
        const activation = v128.load32_splat(pointer);
        sum0 = f32x4.add(sum0, f32x4.mul(activation, v128.load(basis)));
        sum1 = f32x4.add(sum1, f32x4.mul(activation, v128.load(basis, 16)));
        sum2 = f32x4.add(sum2, f32x4.mul(activation, v128.load(basis, 32)));
        sum3 = f32x4.add(sum3, f32x4.mul(activation, v128.load(basis, 48)));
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
  return sumLanes(sums);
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
  return sumLanes(f32x4.add(f32x4.add(sum0, sum1), f32x4.add(sum2, sum3)));
}
