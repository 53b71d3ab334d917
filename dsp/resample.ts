import { RealFft } from './kit/fft';
import { admitSamples, clearFloats, copyFloats, floatAt, pointerTo, setFloat } from './kit/floats';
import { Lowpass } from './kit/lowpass';
import { allocateFloats, closeInstance, freeInstance, openInstance, release } from './kit/memory';

/** An interpolated sample weighs this many around its place, and this many of them lie before it. */
const taps = 20;
const tapsBefore = 9;
const rowBytes: usize = 4 * taps;

/** A ratio of rates with more steps than this blends neighbouring rows of weights. */
const mostRows: i64 = 2048;

/** Callers feed at most this many samples at once, with room for what they become and so many more. */
const largestPiece = 65536;
const spareRoom = 1024;

/**
 * Converts one channel to another sample rate as it streams in. Output sample k is the sound at exactly
 * `k * from / to` input samples.
 *
 * A steep filter works on the spectra of overlapping frames. Leaving bins out, or adding empty ones, brings the
 * signal to a middle rate at the same time, at least twice the lower one, from where a short interpolation
 * reaches any rate. So the cost hardly depends on the quality.
 */
class Resampler {
  private received: i64 = 0;
  private sent: i64 = 0;

  /** Input samples; the filter reaches `half` of them to each side, so frames overlap by twice that. */
  private frame: usize;
  private filled: i32;
  private half: i32;
  private analysis: RealFft;
  private re: usize;
  private im: usize;

  private response: usize;
  private responseBins: i32;
  private synthesis: RealFft;
  private newRe: usize;
  private newIm: usize;
  private filtered: usize;

  /** The signal at the middle rate, read from `position` on. */
  private line: usize;
  private lineLength: i32 = 0;
  private position: i32;

  /** From one output sample to the next the position grows by `whole + part / steps`. */
  private whole: i32;
  private part: i64;
  private steps: i64;
  /** What the position lacks to the exact place, in steps. */
  private phase: i64 = 0;
  private rows: i64;
  private weights: usize;

  /** Quality runs from 0 to 100. Without `filter` the top of the band stays, and some of it folds back. */
  constructor(
    private from: f64,
    private to: f64,
    quality: f64,
    filter: bool,
  ) {
    const lower = min(from, to);
    let middle = 2 * from;
    while (middle >= 4 * lower) middle /= 2;
    const perMiddle = from / middle;

    const width = 0.145 - 0.001 * quality;
    const stop = filter ? 1 : 1 + width / 2;
    const nyquist = lower / 2 / max(from, middle);
    const lowpass = new Lowpass((stop - width) * nyquist, stop * nyquist, 76 + 0.6 * quality);

    const reach = (lowpass.reach * from) / max(from, middle);
    const grain = <i32>max(4, perMiddle);
    const half = (<i32>reach / grain + 1) * grain;
    let size = 1024;
    while (size < 8 * half) size <<= 1;
    while (size > largestPiece + spareRoom * (from / lower)) size >>= 1;
    const newSize = <i32>(size / perMiddle);

    this.half = half;
    this.analysis = new RealFft(size);
    this.synthesis = new RealFft(newSize);
    this.frame = allocateFloats(size);
    this.re = allocateFloats(size);
    this.im = allocateFloats(size);
    this.newRe = allocateFloats(newSize);
    this.newIm = allocateFloats(newSize);
    this.filtered = allocateFloats(newSize);
    this.response = responseOf(lowpass, size > newSize ? this.analysis : this.synthesis, 1 / perMiddle);
    this.responseBins = (<i32>Math.ceil((stop * lower * size) / from / 2) + 3) & ~3;

    // The first output samples reach back before the first input sample.
    const lead = 4 * max(grain, <i32>perMiddle * 4);
    this.filled = half + lead;
    this.position = <i32>(lead / perMiddle) - tapsBefore;
    this.line = allocateFloats(2 * newSize);

    // Rates that are no whole numbers count to 1/65536 Hz.
    const distance = <i64>Math.round(middle * 65536);
    const unit = <i64>Math.round(to * 65536);
    const divisor = commonDivisor(distance, unit);
    this.steps = unit / divisor;
    this.whole = <i32>(distance / unit);
    this.part = (distance / divisor) % this.steps;
    this.rows = min(this.steps, mostRows);
    this.weights = interpolationWeights(<i32>this.rows);
  }

  /** Takes `count` samples in and writes what they complete. Answers how many that are. */
  process(samples: usize, count: i32, out: usize, room: i32): i32 {
    this.received += count;
    let written = this.interpolate(out, room);
    while (count > 0) {
      const taken = min(count, this.analysis.size - this.filled);
      const target = pointerTo(this.frame, this.filled);
      copyFloats(target, samples, taken);
      admitSamples(target, taken);
      this.filled += taken;
      samples = pointerTo(samples, taken);
      count -= taken;
      if (this.filled < this.analysis.size) break;
      this.filter();
      written += this.interpolate(pointerTo(out, written), room - written);
    }
    return written;
  }

  /** Writes `count` samples more, with silence as the input. */
  finish(out: usize, count: i32): i32 {
    let written = this.interpolate(out, count);
    while (written < count) {
      const rest = this.analysis.size - this.filled;
      clearFloats(pointerTo(this.frame, this.filled), rest);
      this.filter();
      written += this.interpolate(pointerTo(out, written), count - written);
    }
    return written;
  }

  /** How many samples are missing to the exact length. */
  get missing(): i32 {
    return <i32>(<i64>Math.round((<f64>this.received * this.to) / this.from) - this.sent);
  }

  /** Filters the full frame, appends the result to the line and keeps what the next frame overlaps. */
  private filter(): void {
    const size = this.analysis.size;
    this.analysis.forward(this.frame, this.re, this.im);
    const middle = min(this.responseBins, size >> 1);
    for (let i: usize = 0, end = pointerTo(0, middle); i < end; i += 16) {
      const weights = v128.load(this.response + i);
      v128.store(this.newRe + i, f32x4.mul(v128.load(this.re + i), weights));
      v128.store(this.newIm + i, f32x4.mul(v128.load(this.im + i), weights));
    }
    // Above half the input rate its spectrum returns as a mirror image.
    for (let bin = middle; bin < this.responseBins; bin++) {
      const weight = floatAt(this.response, bin);
      setFloat(this.newRe, bin, floatAt(this.re, size - bin) * weight);
      setFloat(this.newIm, bin, -floatAt(this.im, size - bin) * weight);
    }
    this.synthesis.inverse(this.newRe, this.newIm, this.filtered);

    const read = min(this.position, this.lineLength);
    this.position -= read;
    this.lineLength -= read;
    copyFloats(this.line, pointerTo(this.line, read), this.lineLength);
    const newSize = this.synthesis.size;
    const edge = <i32>((<i64>this.half * newSize) / size);
    const count = min(newSize - 2 * edge, 2 * newSize - this.lineLength);
    const end = pointerTo(this.line, this.lineLength);
    copyFloats(end, pointerTo(this.filtered, edge), count);
    this.lineLength += count;

    const overlap = 2 * this.half;
    copyFloats(this.frame, pointerTo(this.frame, size - overlap), overlap);
    this.filled = overlap;
  }

  /** Writes up to `room` samples as far as the line reaches. */
  private interpolate(out: usize, room: i32): i32 {
    const exact = this.rows == this.steps;
    const blending = <f64>this.rows / <f64>this.steps;
    const steps = this.steps;
    const part = this.part;
    const whole = this.whole;
    const last = this.lineLength - taps;
    let position = this.position;
    let phase = this.phase;
    let written = 0;
    for (; written < room && position <= last; written++, out += 4) {
      const samples = pointerTo(this.line, position);
      if (exact) {
        store<f32>(out, weigh(samples, this.weights + <usize>phase * rowBytes));
      } else {
        const place = <f64>phase * blending;
        const row = this.weights + <usize>place * rowBytes;
        const lower = weigh(samples, row);
        store<f32>(out, lower + (weigh(samples, row + rowBytes) - lower) * <f32>(place - Math.floor(place)));
      }
      position += whole;
      phase += part;
      if (phase >= steps) {
        phase -= steps;
        position++;
      }
    }
    this.position = position;
    this.phase = phase;
    this.sent += written;
    return written;
  }
}

function weigh(samples: usize, weights: usize): f32 {
  let sum = f32x4.mul(v128.load(samples), v128.load(weights));
  sum = f32x4.add(sum, f32x4.mul(v128.load(samples, 16), v128.load(weights, 16)));
  sum = f32x4.add(sum, f32x4.mul(v128.load(samples, 32), v128.load(weights, 32)));
  sum = f32x4.add(sum, f32x4.mul(v128.load(samples, 48), v128.load(weights, 48)));
  sum = f32x4.add(sum, f32x4.mul(v128.load(samples, 64), v128.load(weights, 64)));
  sum = f32x4.add(sum, v128.shuffle<f32>(sum, sum, 2, 3, 0, 1));
  return f32x4.extract_lane(sum, 0) + f32x4.extract_lane(sum, 1);
}

/** A row of weights for each of `rows` places between two samples, and one for the second sample itself. */
function interpolationWeights(rows: i32): usize {
  const lowpass = new Lowpass(0.26, 0.74, 140);
  const weights = allocateFloats((rows + 1) * taps);
  for (let row = 0, at = weights; row <= rows; row++) {
    for (let tap = 0; tap < taps; tap++, at += 4) {
      store<f32>(at, <f32>lowpass.at(tap - tapsBefore - <f64>row / rows));
    }
  }
  return weights;
}

/** The filter's factor for each bin, with its middle at time 0, so that the phase stays. */
function responseOf(lowpass: Lowpass, fft: RealFft, gain: f64): usize {
  const impulse = allocateFloats(fft.size);
  const response = allocateFloats(fft.size);
  for (let i = 0; i < lowpass.reach; i++) {
    const value = <f32>(lowpass.at(i) * gain);
    setFloat(impulse, i, value);
    if (i) setFloat(impulse, fft.size - i, value);
  }
  fft.forward(impulse, response, impulse);
  release(impulse);
  return response;
}

function commonDivisor(a: i64, b: i64): i64 {
  while (b) {
    const rest = a % b;
    a = b;
    b = rest;
  }
  return a;
}

/** Writes one channel at another rate, `newLength` samples long. */
export function resample_block_q(
  samples: usize,
  length: i32,
  from: f64,
  to: f64,
  out: usize,
  newLength: i32,
  quality: f64,
  filter: bool,
): void {
  openInstance();
  const resampler = new Resampler(from, to, quality, filter);
  let written = 0;
  while (length > 0 && written < newLength) {
    const count = min(length, largestPiece);
    written += resampler.process(samples, count, pointerTo(out, written), newLength - written);
    samples = pointerTo(samples, count);
    length -= count;
  }
  resampler.finish(pointerTo(out, written), newLength - written);
  freeInstance(closeInstance(resampler));
}

export function rs_new_q(from: f64, to: f64, quality: f64, filter: bool): usize {
  openInstance();
  return closeInstance(new Resampler(from, to, quality, filter));
}

export function rs_free(resampler: usize): void {
  freeInstance(resampler);
}

export function rs_process(resampler: Resampler, samples: usize, count: i32, out: usize, room: i32): i32 {
  return resampler.process(samples, count, out, room);
}

export function rs_flush(resampler: Resampler, out: usize, room: i32): i32 {
  return resampler.finish(out, min(room, resampler.missing));
}
