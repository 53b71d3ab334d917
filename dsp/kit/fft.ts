import { pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';

const oneHalf = f32x4.splat(0.5);

/**
 * A real FFT of `size` samples, a power of two from 32 up, and its inverse. A spectrum has two rows of size / 2 + 1
 * floats, the real and the imaginary parts, from 0 Hz to half the sample rate. `inverse` includes the scaling. Neither
 * allocates.
 *
 * The samples are transformed as size / 2 complex numbers by a self-sorting radix-4 FFT (Stockham), from one work area
 * to the other. Effects make transforms in real time, so the tables are computed by complex rotation, without a sine
 * and a cosine for each entry. Its error is far below the precision of a float.
 */
export class RealFft {
  readonly bins: i32;
  /** The number of complex numbers, half the size. */
  private length: i32;
  /** The areas that passes read and write in turn, `length` real parts and then the imaginary ones. */
  private buffer: usize;
  private otherBuffer: usize;
  /** Per pass the rows re w, im w, re w², im w², re w³, im w³. */
  private twiddles: usize;
  /** cos and -sin of each bin's angle, from bin 1. */
  private angles: usize;

  constructor(readonly size: i32) {
    const length = size >> 1;
    this.length = length;
    this.bins = length + 1;
    this.buffer = allocateFloats(2 * length);
    this.otherBuffer = allocateFloats(2 * length);
    this.twiddles = allocateFloats(2 * length);
    this.angles = allocateFloats(length);
    let row = this.twiddles;
    for (let points = length; points >= 4; points >>= 2) {
      const quarter = points >> 2;
      const stepRe = Math.cos((2 * Math.PI) / points);
      const stepIm = -Math.sin((2 * Math.PI) / points);
      let re: f64 = 1;
      let im: f64 = 0;
      for (let p = 0; p < quarter; p++) {
        const re2 = re * re - im * im;
        const im2 = 2 * re * im;
        setFloat(row, p, <f32>re);
        setFloat(row, p + quarter, <f32>im);
        setFloat(row, p + 2 * quarter, <f32>re2);
        setFloat(row, p + 3 * quarter, <f32>im2);
        setFloat(row, p + 4 * quarter, <f32>(re * re2 - im * im2));
        setFloat(row, p + 5 * quarter, <f32>(re * im2 + im * re2));
        const next = re * stepRe - im * stepIm;
        im = re * stepIm + im * stepRe;
        re = next;
      }
      row = pointerTo(row, 6 * quarter);
    }
    const half = length >> 1;
    const stepRe = Math.cos((2 * Math.PI) / size);
    const stepIm = -Math.sin((2 * Math.PI) / size);
    let re = stepRe;
    let im = stepIm;
    for (let k = 0; k < half; k++) {
      setFloat(this.angles, k, <f32>re);
      setFloat(this.angles, k + half, <f32>im);
      const next = re * stepRe - im * stepIm;
      im = re * stepIm + im * stepRe;
      re = next;
    }
  }

  /** Writes the spectrum of the samples at `signal`. */
  forward(signal: usize, re: usize, im: usize): void {
    const row = pointerTo(0, this.length);
    const result = this.transform(signal);
    const re0 = load<f32>(result);
    const im0 = load<f32>(result + row);
    // Bins k and length - k of the complex spectrum hold both parts of the real one's bins k and length - k.
    let low = <usize>4;
    let high = row - 16;
    const count = row >> 1;
    for (let angle = this.angles, end = angle + count; angle < end; angle += 16) {
      const lowRe = v128.load(result + low);
      const lowIm = v128.load(result + row + low);
      const highRe = reversed(v128.load(result + high));
      const highIm = reversed(v128.load(result + row + high));
      const evenRe = f32x4.mul(oneHalf, f32x4.add(lowRe, highRe));
      const evenIm = f32x4.mul(oneHalf, f32x4.sub(lowIm, highIm));
      const oddRe = f32x4.mul(oneHalf, f32x4.add(lowIm, highIm));
      const oddIm = f32x4.mul(oneHalf, f32x4.sub(highRe, lowRe));
      const cos = v128.load(angle);
      const sin = v128.load(angle + count);
      const rotatedRe = f32x4.sub(f32x4.mul(oddRe, cos), f32x4.mul(oddIm, sin));
      const rotatedIm = f32x4.add(f32x4.mul(oddRe, sin), f32x4.mul(oddIm, cos));
      v128.store(re + high, reversed(f32x4.sub(evenRe, rotatedRe)));
      v128.store(im + high, reversed(f32x4.sub(rotatedIm, evenIm)));
      v128.store(re + low, f32x4.add(evenRe, rotatedRe));
      v128.store(im + low, f32x4.add(evenIm, rotatedIm));
      low += 16;
      high -= 16;
    }
    store<f32>(re, re0 + im0);
    store<f32>(im, 0);
    store<f32>(re + row, re0 - im0);
    store<f32>(im + row, 0);
  }

  /** Writes the samples whose spectrum is given. */
  inverse(re: usize, im: usize, signal: usize): void {
    const row = pointerTo(0, this.length);
    const scale = f32x4.splat(1 / <f32>this.size);
    // A forward transform with the real and imaginary parts swapped before and after it is an inverse one.
    const swapped = this.otherBuffer;
    const first = load<f32>(re);
    const last = load<f32>(re + row);
    let low = <usize>4;
    let high = row - 16;
    const count = row >> 1;
    for (let angle = this.angles, end = angle + count; angle < end; angle += 16) {
      const lowRe = v128.load(re + low);
      const lowIm = v128.load(im + low);
      const highRe = reversed(v128.load(re + high));
      const highIm = reversed(v128.load(im + high));
      const evenRe = f32x4.mul(scale, f32x4.add(lowRe, highRe));
      const evenIm = f32x4.mul(scale, f32x4.sub(lowIm, highIm));
      const rotatedRe = f32x4.mul(scale, f32x4.sub(lowRe, highRe));
      const rotatedIm = f32x4.mul(scale, f32x4.add(lowIm, highIm));
      const cos = v128.load(angle);
      const sin = v128.load(angle + count);
      const oddRe = f32x4.add(f32x4.mul(rotatedRe, cos), f32x4.mul(rotatedIm, sin));
      const oddIm = f32x4.sub(f32x4.mul(rotatedIm, cos), f32x4.mul(rotatedRe, sin));
      storePairs(swapped + 2 * high, reversed(f32x4.sub(oddRe, evenIm)), reversed(f32x4.add(evenRe, oddIm)));
      storePairs(swapped + 2 * low, f32x4.add(evenIm, oddRe), f32x4.sub(evenRe, oddIm));
      low += 16;
      high -= 16;
    }
    store<f32>(swapped, (first - last) / <f32>this.size);
    store<f32>(swapped, (first + last) / <f32>this.size, 4);
    const result = this.transform(swapped);
    for (let i: usize = 0; i < row; i += 16) {
      storePairs(signal + 2 * i, v128.load(result + row + i), v128.load(result + i));
    }
  }

  /** Transforms the complex numbers at `pairs`. Returns the area that contains the spectrum. */
  private transform(pairs: usize): usize {
    let points = <usize>this.length;
    let twiddle = this.twiddles;
    let source = this.buffer;
    let target = this.otherBuffer;
    firstPass(pairs, source, points, twiddle);
    twiddle += 6 * points;
    points >>= 2;
    let stride = <usize>4;
    for (; points >= 4; points >>= 2, stride <<= 2) {
      radix4Pass(source, target, points, stride, twiddle);
      twiddle += 6 * points;
      const written = target;
      target = source;
      source = written;
    }
    if (points == 1) return source;
    radix2Pass(source, target, stride);
    return target;
  }
}

/** The first pass reads neighbouring points as pairs, four butterflies at a time. */
function firstPass(pairs: usize, target: usize, points: usize, twiddles: usize): void {
  const quarter = points << 1;
  const row = points << 2;
  for (let end = pairs + quarter; pairs < end; pairs += 32, twiddles += 16, target += 64) {
    const a = v128.load(pairs);
    const a2 = v128.load(pairs, 16);
    const b = v128.load(pairs + quarter);
    const b2 = v128.load(pairs + quarter, 16);
    const c = v128.load(pairs + 2 * quarter);
    const c2 = v128.load(pairs + 2 * quarter, 16);
    const d = v128.load(pairs + 3 * quarter);
    const d2 = v128.load(pairs + 3 * quarter, 16);
    const aRe = evens(a, a2);
    const aIm = odds(a, a2);
    const bRe = evens(b, b2);
    const bIm = odds(b, b2);
    const cRe = evens(c, c2);
    const cIm = odds(c, c2);
    const dRe = evens(d, d2);
    const dIm = odds(d, d2);
    const sumAcRe = f32x4.add(aRe, cRe);
    const sumAcIm = f32x4.add(aIm, cIm);
    const sumBdRe = f32x4.add(bRe, dRe);
    const sumBdIm = f32x4.add(bIm, dIm);
    const difAcRe = f32x4.sub(aRe, cRe);
    const difAcIm = f32x4.sub(aIm, cIm);
    const difBdRe = f32x4.sub(bRe, dRe);
    const difBdIm = f32x4.sub(bIm, dIm);
    const re1 = f32x4.add(difAcRe, difBdIm);
    const im1 = f32x4.sub(difAcIm, difBdRe);
    const re2 = f32x4.sub(sumAcRe, sumBdRe);
    const im2 = f32x4.sub(sumAcIm, sumBdIm);
    const re3 = f32x4.sub(difAcRe, difBdIm);
    const im3 = f32x4.add(difAcIm, difBdRe);
    const w1Re = v128.load(twiddles);
    const w1Im = v128.load(twiddles + points);
    const w2Re = v128.load(twiddles + 2 * points);
    const w2Im = v128.load(twiddles + 3 * points);
    const w3Re = v128.load(twiddles + 4 * points);
    const w3Im = v128.load(twiddles + 5 * points);
    storeColumns(
      target,
      f32x4.add(sumAcRe, sumBdRe),
      f32x4.sub(f32x4.mul(re1, w1Re), f32x4.mul(im1, w1Im)),
      f32x4.sub(f32x4.mul(re2, w2Re), f32x4.mul(im2, w2Im)),
      f32x4.sub(f32x4.mul(re3, w3Re), f32x4.mul(im3, w3Im)),
    );
    storeColumns(
      target + row,
      f32x4.add(sumAcIm, sumBdIm),
      f32x4.add(f32x4.mul(re1, w1Im), f32x4.mul(im1, w1Re)),
      f32x4.add(f32x4.mul(re2, w2Im), f32x4.mul(im2, w2Re)),
      f32x4.add(f32x4.mul(re3, w3Im), f32x4.mul(im3, w3Re)),
    );
  }
}

/** `stride` transforms of `points` points each, whose points lie `stride` apart. */
function radix4Pass(source: usize, target: usize, points: usize, stride: usize, twiddles: usize): void {
  const step = stride << 2;
  const quarter = points * stride;
  const row = quarter << 2;
  for (let p: usize = 0; p < points >> 2; p++, twiddles += 4) {
    const w1Re = v128.load32_splat(twiddles);
    const w1Im = v128.load32_splat(twiddles + points);
    const w2Re = v128.load32_splat(twiddles + 2 * points);
    const w2Im = v128.load32_splat(twiddles + 3 * points);
    const w3Re = v128.load32_splat(twiddles + 4 * points);
    const w3Im = v128.load32_splat(twiddles + 5 * points);
    for (let end = source + step; source < end; source += 16, target += 16) {
      const aRe = v128.load(source);
      const aIm = v128.load(source + row);
      const bRe = v128.load(source + quarter);
      const bIm = v128.load(source + quarter + row);
      const cRe = v128.load(source + 2 * quarter);
      const cIm = v128.load(source + 2 * quarter + row);
      const dRe = v128.load(source + 3 * quarter);
      const dIm = v128.load(source + 3 * quarter + row);
      const sumAcRe = f32x4.add(aRe, cRe);
      const sumAcIm = f32x4.add(aIm, cIm);
      const sumBdRe = f32x4.add(bRe, dRe);
      const sumBdIm = f32x4.add(bIm, dIm);
      const difAcRe = f32x4.sub(aRe, cRe);
      const difAcIm = f32x4.sub(aIm, cIm);
      const difBdRe = f32x4.sub(bRe, dRe);
      const difBdIm = f32x4.sub(bIm, dIm);
      const re1 = f32x4.add(difAcRe, difBdIm);
      const im1 = f32x4.sub(difAcIm, difBdRe);
      const re2 = f32x4.sub(sumAcRe, sumBdRe);
      const im2 = f32x4.sub(sumAcIm, sumBdIm);
      const re3 = f32x4.sub(difAcRe, difBdIm);
      const im3 = f32x4.add(difAcIm, difBdRe);
      v128.store(target, f32x4.add(sumAcRe, sumBdRe));
      v128.store(target + row, f32x4.add(sumAcIm, sumBdIm));
      v128.store(target + step, f32x4.sub(f32x4.mul(re1, w1Re), f32x4.mul(im1, w1Im)));
      v128.store(target + step + row, f32x4.add(f32x4.mul(re1, w1Im), f32x4.mul(im1, w1Re)));
      v128.store(target + 2 * step, f32x4.sub(f32x4.mul(re2, w2Re), f32x4.mul(im2, w2Im)));
      v128.store(target + 2 * step + row, f32x4.add(f32x4.mul(re2, w2Im), f32x4.mul(im2, w2Re)));
      v128.store(target + 3 * step, f32x4.sub(f32x4.mul(re3, w3Re), f32x4.mul(im3, w3Im)));
      v128.store(target + 3 * step + row, f32x4.add(f32x4.mul(re3, w3Im), f32x4.mul(im3, w3Re)));
    }
    target += 3 * step;
  }
}

/** The last pass where radix 4 leaves two points: `stride` pairs that lie `stride` apart. */
function radix2Pass(source: usize, target: usize, stride: usize): void {
  const step = stride << 2;
  for (let part = 0; part < 2; part++, source += step, target += step) {
    for (let end = source + step; source < end; source += 16, target += 16) {
      const a = v128.load(source);
      const b = v128.load(source + step);
      v128.store(target, f32x4.add(a, b));
      v128.store(target + step, f32x4.sub(a, b));
    }
  }
}

/** Writes four vectors as the columns of a square. */
function storeColumns(target: usize, a: v128, b: v128, c: v128, d: v128): void {
  const lowAb = v128.shuffle<f32>(a, b, 0, 4, 1, 5);
  const highAb = v128.shuffle<f32>(a, b, 2, 6, 3, 7);
  const lowCd = v128.shuffle<f32>(c, d, 0, 4, 1, 5);
  const highCd = v128.shuffle<f32>(c, d, 2, 6, 3, 7);
  v128.store(target, v128.shuffle<f64>(lowAb, lowCd, 0, 2));
  v128.store(target, v128.shuffle<f64>(lowAb, lowCd, 1, 3), 16);
  v128.store(target, v128.shuffle<f64>(highAb, highCd, 0, 2), 32);
  v128.store(target, v128.shuffle<f64>(highAb, highCd, 1, 3), 48);
}

/** Writes a0 b0 a1 b1 ... */
function storePairs(target: usize, a: v128, b: v128): void {
  v128.store(target, v128.shuffle<f32>(a, b, 0, 4, 1, 5));
  v128.store(target, v128.shuffle<f32>(a, b, 2, 6, 3, 7), 16);
}

function evens(a: v128, b: v128): v128 {
  return v128.shuffle<f32>(a, b, 0, 2, 4, 6);
}

function odds(a: v128, b: v128): v128 {
  return v128.shuffle<f32>(a, b, 1, 3, 5, 7);
}

function reversed(a: v128): v128 {
  return v128.shuffle<f32>(a, a, 3, 2, 1, 0);
}
