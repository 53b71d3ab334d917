import { powersToDecibels } from './kit/decibels';
import { RealFft } from './kit/fft';
import { floatAt, pointerTo, setFloat } from './kit/floats';
import { allocateFloats, closeInstance, freeInstance, openInstance } from './kit/memory';
import { writeWindow } from './kit/window';

const maxFinite = f32x4.splat(f32.MAX_VALUE);

/** Analyses the spectra of windowed frames. A sine at full scale has 0 dB with every window. */
export class SpectrumAnalyzer {
  private fft: RealFft;
  private window: usize;
  private frame: usize;
  private re: usize;
  private im: usize;

  constructor(
    readonly size: i32,
    shape: i32,
  ) {
    this.fft = new RealFft(size);
    this.frame = allocateFloats(size);
    this.re = allocateFloats(size);
    this.im = allocateFloats(size);
    const window = allocateFloats(size);
    writeWindow(window, size, shape);
    let sum: f64 = 0;
    for (let i = 0; i < size; i++) sum += floatAt(window, i);
    for (let i = 0; i < size; i++) setFloat(window, i, <f32>((2 * floatAt(window, i)) / sum));
    this.window = window;
  }

  get bins(): i32 {
    return this.fft.bins;
  }

  /** Transforms a frame. Samples after the first `count` count as silence. */
  analyze(samples: usize, count: i32): void {
    const frame = this.frame;
    const offset = this.window - frame;
    const source = samples - frame;
    const end = pointerTo(frame, min(max(count, 0), this.size));
    let at = frame;
    for (; at + 16 <= end; at += 16) {
      const values = v128.load(at + source);
      const finite = f32x4.le(f32x4.abs(values), maxFinite);
      v128.store(at, f32x4.mul(v128.and(values, finite), v128.load(at + offset)));
    }
    for (; at < end; at += 4) {
      const value = load<f32>(at + source);
      store<f32>(at, isFinite(value) ? value * load<f32>(at + offset) : 0);
    }
    memory.fill(at, 0, pointerTo(frame, this.size) - at);
    this.fft.forward(frame, this.re, this.im);
    // Other bins are doubled, since they share their energy with a negative frequency.
    const last = this.size / 2;
    setFloat(this.re, 0, floatAt(this.re, 0) / 2);
    setFloat(this.re, last, floatAt(this.re, last) / 2);
  }

  /** The powers of four bins, of which the first is at `offset` bytes. */
  powers(offset: usize): v128 {
    const re = v128.load(this.re + offset);
    const im = v128.load(this.im + offset);
    return f32x4.add(f32x4.mul(re, re), f32x4.mul(im, im));
  }
}

export function spec_new(size: i32, window: i32): usize {
  openInstance();
  return closeInstance(new SpectrumAnalyzer(size, window));
}

export function spec_free(analyzer: usize): void {
  freeInstance(analyzer);
}

/** Writes the level of each bin of a frame in dB. */
export function spec_frame(analyzer: SpectrumAnalyzer, samples: usize, count: i32, out: usize): void {
  analyzer.analyze(samples, count);
  const last: usize = 2 * analyzer.size;
  for (let i: usize = 0; i < last; i += 16) v128.store(out + i, powersToDecibels(analyzer.powers(i)));
  store<f32>(out + last, f32x4.extract_lane(powersToDecibels(analyzer.powers(last)), 0));
}

/** Writes `count` columns of bytes, from 0 for `floor` dB and below to 255 for 0 dB and above. */
export function spec_columns(
  analyzer: SpectrumAnalyzer,
  samples: usize,
  length: i32,
  hop: i32,
  count: i32,
  floor: f32,
  out: usize,
): void {
  const scale = f32x4.splat(-255 / floor);
  const top = f32x4.splat(255.5);
  const last: usize = analyzer.size / 2;
  for (let column = 0; column < count; column++, out += last + 1) {
    const start = column * hop;
    analyzer.analyze(pointerTo(samples, start), length - start);
    for (let bin: usize = 0; bin < last; bin += 4) {
      v128.store32_lane(out + bin, toBytes(analyzer.powers(bin << 2), scale, top), 0);
    }
    v128.store8_lane(out + last, toBytes(analyzer.powers(last << 2), scale, top), 0);
  }
}

function toBytes(powers: v128, scale: v128, top: v128): v128 {
  const levels = f32x4.add(f32x4.mul(powersToDecibels(powers), scale), top);
  const words = i16x8.narrow_i32x4_s(i32x4.trunc_sat_f32x4_s(levels), i32x4.splat(0));
  return i8x16.narrow_i16x8_u(words, words);
}

/** Writes the level of each bin's mean power over `frames` frames in dB. */
export function spec_average(
  analyzer: SpectrumAnalyzer,
  samples: usize,
  length: i32,
  hop: i32,
  frames: i32,
  out: usize,
): void {
  const last: usize = 2 * analyzer.size;
  memory.fill(out, 0, last + 4);
  for (let frame = 0; frame < frames; frame++) {
    const start = frame * hop;
    analyzer.analyze(pointerTo(samples, start), length - start);
    for (let i: usize = 0; i < last; i += 16) {
      v128.store(out + i, f32x4.add(v128.load(out + i), analyzer.powers(i)));
    }
    store<f32>(out + last, load<f32>(out + last) + f32x4.extract_lane(analyzer.powers(last), 0));
  }
  const share = f32x4.splat(1 / <f32>max(frames, 1));
  for (let i: usize = 0; i < last; i += 16) {
    v128.store(out + i, powersToDecibels(f32x4.mul(v128.load(out + i), share)));
  }
  const mean = f32x4.mul(v128.load32_splat(out + last), share);
  store<f32>(out + last, f32x4.extract_lane(powersToDecibels(mean), 0));
}
