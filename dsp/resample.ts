import { RealFft } from './kit/fft';
import { clearFloats, copyFloats, floatAt, pointerTo, sanitizeSamples, setFloat } from './kit/floats';
import { Lowpass } from './kit/lowpass';
import {
  allocateFloats,
  closeInstance,
  defaultReserve,
  freeInstance,
  openInstance,
  release,
} from './kit/memory';

/** The number of samples that an output sample is interpolated from, and that of those before its position. */
const taps = 20;
const tapsBefore = 9;
const rowBytes: usize = 4 * taps;

/** The maximum number of rows of the polyphase filter. Ratios with more phases interpolate between rows. */
const maxRows: i64 = 2048;

/** The maximum number of input samples per call, and the extra space that the output of a call needs. */
const maxBlockSize = 65536;
const blockMargin = 1024;

/**
 * Converts the sample rate of a channel as a stream. Output sample k is the signal at exactly `k * from / to` input
 * samples.
 *
 * A steep low-pass filter is applied by fast convolution. Dropping or adding bins in the spectrum also brings the
 * signal to an intermediate rate, at least twice the lower one, from which a short polyphase interpolation reaches any
 * rate. So the cost hardly depends on the quality.
 */
class Resampler {
  /** The numbers of input and output samples since the input rate last changed. */
  private received: f64 = 0;
  private sent: i64 = 0;

  /**
   * The input frame. The filter's impulse response extends `halfWidth` samples to each side, so that frames overlap by
   * twice that.
   */
  private frame: usize;
  private filled: i32;
  private halfWidth: i32;
  private analysis: RealFft;
  private re: usize;
  private im: usize;

  private response: usize;
  private responseBins: i32;
  private synthesis: RealFft;
  private outRe: usize;
  private outIm: usize;
  private filtered: usize;

  /** The signal at the intermediate rate, which is read from `position` on. */
  private buffer: usize;
  private bufferLength: i32 = 0;
  private position: i32;

  /** The intermediate rate as a multiple of the input rate. */
  private upsampling: f64;
  /** The position advances by `wholeStep + phaseStep / phaseCount` per output sample. */
  private wholeStep: i32 = 0;
  private phaseStep: i64 = 0;
  private phaseCount: i64 = 1;
  /** The fractional part of the position, in phases. */
  private phase: i64 = 0;
  private rows: i64 = 0;
  private weights: usize = 0;

  /** Quality is from 0 to 100. Without `filter`, the top of the band stays, and some of it aliases. */
  constructor(
    private from: f64,
    private to: f64,
    quality: f64,
    filter: bool,
  ) {
    const lower = min(from, to);
    let intermediateRate = 2 * from;
    while (intermediateRate >= 4 * lower) intermediateRate /= 2;
    const decimation = from / intermediateRate;

    const transitionWidth = 0.145 - 0.001 * quality;
    const stopEdge = filter ? 1 : 1 + transitionWidth / 2;
    const nyquist = lower / 2 / max(from, intermediateRate);
    const lowpass = new Lowpass(
      (stopEdge - transitionWidth) * nyquist,
      stopEdge * nyquist,
      76 + 0.6 * quality,
    );

    const reach = (lowpass.halfWidth * from) / max(from, intermediateRate);
    const alignment = <i32>max(4, decimation);
    const halfWidth = (<i32>reach / alignment + 1) * alignment;
    let size = 1024;
    while (size < 8 * halfWidth) size <<= 1;
    while (size > maxBlockSize + blockMargin * (from / lower)) size >>= 1;
    const newSize = <i32>(size / decimation);

    this.halfWidth = halfWidth;
    this.analysis = new RealFft(size);
    this.synthesis = new RealFft(newSize);
    this.frame = allocateFloats(size);
    this.re = allocateFloats(size);
    this.im = allocateFloats(size);
    this.outRe = allocateFloats(newSize);
    this.outIm = allocateFloats(newSize);
    this.filtered = allocateFloats(newSize);
    this.response = frequencyResponse(
      lowpass,
      size > newSize ? this.analysis : this.synthesis,
      1 / decimation,
    );
    this.responseBins = (<i32>Math.ceil((stopEdge * lower * size) / from / 2) + 3) & ~3;

    // The first output samples are interpolated from silence before the input, too.
    const preRoll = 4 * max(alignment, <i32>decimation * 4);
    this.filled = halfWidth + preRoll;
    this.position = <i32>(preRoll / decimation) - tapsBefore;
    this.buffer = allocateFloats(2 * newSize);
    this.upsampling = intermediateRate / from;
    this.updateSteps();
  }

  /** Changes the input rate by at most some thousandths, from the next output sample on. */
  tune(from: f64): void {
    if (from == this.from) return;
    this.received -= (<f64>this.sent * this.from) / this.to;
    this.sent = 0;
    this.from = from;
    const fraction = <f64>this.phase / <f64>this.phaseCount;
    this.updateSteps();
    this.phase = min(<i64>Math.round(fraction * <f64>this.phaseCount), this.phaseCount - 1);
  }

  /** Updates the distance of the output samples. Fractional rates are rounded to 1/65536 Hz. */
  private updateSteps(): void {
    const numerator = <i64>Math.round(this.from * this.upsampling * 65536);
    const denominator = <i64>Math.round(this.to * 65536);
    const divisor = greatestCommonDivisor(numerator, denominator);
    this.phaseCount = denominator / divisor;
    this.wholeStep = <i32>(numerator / denominator);
    this.phaseStep = (numerator / divisor) % this.phaseCount;
    const rows = min(this.phaseCount, maxRows);
    if (rows == this.rows) return;
    release(this.weights);
    this.rows = rows;
    this.weights = interpolationWeights(<i32>rows);
  }

  /** Adds `count` samples and writes the output that they complete. Returns its length. */
  process(samples: usize, count: i32, out: usize, capacity: i32): i32 {
    this.received += count;
    let written = this.interpolate(out, capacity);
    while (count > 0) {
      const taken = min(count, this.analysis.size - this.filled);
      const target = pointerTo(this.frame, this.filled);
      copyFloats(target, samples, taken);
      sanitizeSamples(target, taken);
      this.filled += taken;
      samples = pointerTo(samples, taken);
      count -= taken;
      if (this.filled < this.analysis.size) break;
      this.filter();
      written += this.interpolate(pointerTo(out, written), capacity - written);
    }
    return written;
  }

  /** Writes `count` more samples, with silence as the input. */
  finish(out: usize, count: i32): i32 {
    let written = this.interpolate(out, count);
    while (written < count) {
      const space = this.analysis.size - this.filled;
      clearFloats(pointerTo(this.frame, this.filled), space);
      this.filter();
      written += this.interpolate(pointerTo(out, written), count - written);
    }
    return written;
  }

  /** The number of samples that the exact length still requires. */
  get remaining(): i32 {
    return <i32>(<i64>Math.round((this.received * this.to) / this.from) - this.sent);
  }

  /** Filters the full frame, appends the result to the buffer and keeps the overlap for the next frame. */
  private filter(): void {
    const size = this.analysis.size;
    this.analysis.forward(this.frame, this.re, this.im);
    const directBins = min(this.responseBins, size >> 1);
    for (let i: usize = 0, end = pointerTo(0, directBins); i < end; i += 16) {
      const weights = v128.load(this.response + i);
      v128.store(this.outRe + i, f32x4.mul(v128.load(this.re + i), weights));
      v128.store(this.outIm + i, f32x4.mul(v128.load(this.im + i), weights));
    }
    // Above half the input rate, its spectrum is mirrored.
    for (let bin = directBins; bin < this.responseBins; bin++) {
      const weight = floatAt(this.response, bin);
      setFloat(this.outRe, bin, floatAt(this.re, size - bin) * weight);
      setFloat(this.outIm, bin, -floatAt(this.im, size - bin) * weight);
    }
    this.synthesis.inverse(this.outRe, this.outIm, this.filtered);

    const read = min(this.position, this.bufferLength);
    this.position -= read;
    this.bufferLength -= read;
    copyFloats(this.buffer, pointerTo(this.buffer, read), this.bufferLength);
    const newSize = this.synthesis.size;
    const edge = <i32>((<i64>this.halfWidth * newSize) / size);
    const count = min(newSize - 2 * edge, 2 * newSize - this.bufferLength);
    const end = pointerTo(this.buffer, this.bufferLength);
    copyFloats(end, pointerTo(this.filtered, edge), count);
    this.bufferLength += count;

    const overlap = 2 * this.halfWidth;
    copyFloats(this.frame, pointerTo(this.frame, size - overlap), overlap);
    this.filled = overlap;
  }

  /** Writes up to `capacity` samples, as far as the buffer allows. */
  private interpolate(out: usize, capacity: i32): i32 {
    const exact = this.rows == this.phaseCount;
    const rowsPerPhase = <f64>this.rows / <f64>this.phaseCount;
    const phaseCount = this.phaseCount;
    const phaseStep = this.phaseStep;
    const wholeStep = this.wholeStep;
    const last = this.bufferLength - taps;
    let position = this.position;
    let phase = this.phase;
    let written = 0;
    for (; written < capacity && position <= last; written++, out += 4) {
      const samples = pointerTo(this.buffer, position);
      if (exact) {
        store<f32>(out, dotProduct(samples, this.weights + <usize>phase * rowBytes));
      } else {
        const rowPosition = <f64>phase * rowsPerPhase;
        const row = this.weights + <usize>rowPosition * rowBytes;
        const lower = dotProduct(samples, row);
        store<f32>(
          out,
          lower +
            (dotProduct(samples, row + rowBytes) - lower) * <f32>(rowPosition - Math.floor(rowPosition)),
        );
      }
      position += wholeStep;
      phase += phaseStep;
      if (phase >= phaseCount) {
        phase -= phaseCount;
        position++;
      }
    }
    this.position = position;
    this.phase = phase;
    this.sent += written;
    return written;
  }
}

function dotProduct(samples: usize, weights: usize): f32 {
  let sum = f32x4.mul(v128.load(samples), v128.load(weights));
  sum = f32x4.add(sum, f32x4.mul(v128.load(samples, 16), v128.load(weights, 16)));
  sum = f32x4.add(sum, f32x4.mul(v128.load(samples, 32), v128.load(weights, 32)));
  sum = f32x4.add(sum, f32x4.mul(v128.load(samples, 48), v128.load(weights, 48)));
  sum = f32x4.add(sum, f32x4.mul(v128.load(samples, 64), v128.load(weights, 64)));
  sum = f32x4.add(sum, v128.shuffle<f32>(sum, sum, 2, 3, 0, 1));
  return f32x4.extract_lane(sum, 0) + f32x4.extract_lane(sum, 1);
}

/**
 * The weights of the polyphase filter: `rows` rows for positions from one sample up to the next, and a row for the next
 * sample itself.
 */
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

/** The frequency response of a zero-phase filter. */
function frequencyResponse(lowpass: Lowpass, fft: RealFft, gain: f64): usize {
  const impulse = allocateFloats(fft.size);
  const response = allocateFloats(fft.size);
  for (let i = 0; i < lowpass.halfWidth; i++) {
    const value = <f32>(lowpass.at(i) * gain);
    setFloat(impulse, i, value);
    if (i) setFloat(impulse, fft.size - i, value);
  }
  fft.forward(impulse, response, impulse);
  release(impulse);
  return response;
}

function greatestCommonDivisor(a: i64, b: i64): i64 {
  while (b) {
    const remainder = a % b;
    a = b;
    b = remainder;
  }
  return a;
}

/** Converts the sample rate of a whole channel to `newLength` samples. */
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
    const count = min(length, maxBlockSize);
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

/** Changes the input rate by at most some thousandths. */
export function rs_tune(resampler: Resampler, from: f64): void {
  openInstance(defaultReserve, changetype<usize>(resampler));
  resampler.tune(from);
  closeInstance(resampler);
}

export function rs_free(resampler: usize): void {
  freeInstance(resampler);
}

export function rs_process(resampler: Resampler, samples: usize, count: i32, out: usize, capacity: i32): i32 {
  return resampler.process(samples, count, out, capacity);
}

export function rs_flush(resampler: Resampler, out: usize, capacity: i32): i32 {
  return resampler.finish(out, min(capacity, resampler.remaining));
}
