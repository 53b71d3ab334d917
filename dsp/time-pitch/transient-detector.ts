import { RealFft } from '../kit/fft';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { hannWindow, writeWindow } from '../kit/window';
import { StreamBuffer } from './stream-buffer';

/** The minimum spectral flux of a transient, relative to the level. */
const minFluxShare: f32 = 0.35;

/** The minimum level of a transient, about -80 dB. */
const silence: f32 = 1e-4;

/** The distance between compared spectra in steps. Their frames don't overlap. */
const stepsBack = 4;

/** The minimum distance between transients in steps, about 43 ms. */
const minDistance = 16;

/** To locate a transient, each frame is divided into slices. This many on each side of a position are compared. */
const slices = 16;
const comparedSlices = 4;

/** Slices whose power is lower than this share of the strongest one hardly count: -15 dB. */
const relativeFloor: f32 = 0.03;

export const noTransient: f64 = Infinity;

/** Detects transients, such as the onsets of notes, drums and consonants, by their spectral flux. */
export class TransientDetector {
  private fft: RealFft;
  private hop: i32;
  private window: usize;
  private signal: usize;
  private re: usize;
  private im: usize;
  /** The spectra of the last steps, compressed to the square roots of their magnitudes. */
  private levels: usize;
  private step: i64 = 0;
  /** The highest flux since the last transient, and its step. */
  private maxFlux: f32 = 0;
  private maxFluxStep: i64 = 0;
  private transientStep: i64 = 0;
  /** Detected transients that are still to be returned, the earliest first. */
  private transients: StaticArray<f64> = new StaticArray<f64>(64);
  private count: i32 = 0;

  constructor(
    private input: StreamBuffer,
    private firstChannel: i32,
    private channels: i32,
    rate: f32,
  ) {
    let size = 64;
    while (<f32>size < rate / 128) size *= 2;
    this.fft = new RealFft(size);
    this.hop = size / stepsBack;
    this.window = allocateFloats(size);
    writeWindow(this.window, size, hannWindow);
    this.signal = allocateFloats(size);
    this.re = allocateFloats(size);
    this.im = allocateFloats(size);
    this.levels = allocateFloats((stepsBack + 1) * size);
  }

  /** The first transient after `time` and before `end`, or `noTransient`. Successive calls must not go back in time. */
  next(time: f64, end: f64): f64 {
    while (this.count > 0 && this.transients[0] <= time) {
      this.count--;
      for (let i = 0; i < this.count; i++) this.transients[i] = this.transients[i + 1];
    }
    while (this.count == 0 && <f64>(this.step * this.hop) < end) this.analyzeStep();
    return this.count > 0 && this.transients[0] < end ? this.transients[0] : noTransient;
  }

  private analyzeStep(): void {
    const size = this.fft.size;
    const now = this.levelsAt(this.step);
    const before = this.levelsAt(this.step - stepsBack);
    this.computeLevels(now);
    let sum: f32 = 0;
    let flux: f32 = 0;
    for (let bin = 1; bin < size / 2; bin++) {
      const level = floatAt(now, bin);
      // The maximum over neighbouring bins ignores tones that only move to the next bin.
      const previous = max(max(floatAt(before, bin - 1), floatAt(before, bin)), floatAt(before, bin + 1));
      sum += level;
      flux += max<f32>(0, level - previous);
    }
    const isAudible = sum * sum > silence * <f32>size * <f32>size;
    const fluxShare = isAudible ? flux / sum : 0;
    if (fluxShare >= minFluxShare && flux > this.maxFlux && this.step >= this.transientStep + minDistance) {
      this.maxFlux = flux;
      this.maxFluxStep = this.step;
    }
    // A peak is a transient once no higher one has followed for a while.
    if (this.maxFlux > 0 && this.step == this.maxFluxStep + stepsBack) {
      if (this.count < this.transients.length) {
        this.transients[this.count] = <f64>this.locate(this.maxFluxStep * this.hop);
        this.count++;
      }
      this.transientStep = this.maxFluxStep;
      this.maxFlux = 0;
    }
    this.step++;
  }

  /** Returns the position near `middle` where the energy grows most. */
  private locate(middle: i64): i64 {
    const size = this.fft.size;
    const sliceSize = size / slices;
    const start = middle - size;
    for (let i = 0; i < 2 * slices; i++) setFloat(this.re, i, 0);
    for (let channel = 0; channel < this.channels; channel++) {
      for (let half = 0; half < 2; half++) {
        this.input.copy(this.signal, this.firstChannel + channel, start + half * size, size);
        for (let i = 0; i < size; i++) {
          const at = half * slices + i / sliceSize;
          setFloat(this.re, at, floatAt(this.re, at) + floatAt(this.signal, i) * floatAt(this.signal, i));
        }
      }
    }
    let loudest: f32 = 1e-20;
    for (let i = 0; i < 2 * slices; i++) loudest = max(loudest, floatAt(this.re, i));
    let best = slices;
    let maxRise: f32 = 0;
    for (let at = comparedSlices; at + comparedSlices <= 2 * slices; at++) {
      let before: f32 = 0;
      let after: f32 = 0;
      for (let i = 0; i < comparedSlices; i++) {
        before += floatAt(this.re, at - 1 - i);
        after += floatAt(this.re, at + i);
      }
      // Drums may be loudest long after their onset, so that the relative growth counts.
      const rise = (after - before) / (after + before + relativeFloor * loudest);
      if (rise <= maxRise) continue;
      maxRise = rise;
      best = at;
    }
    return start + best * sliceSize;
  }

  /** Writes the compressed spectrum around the current step. */
  private computeLevels(levels: usize): void {
    const size = this.fft.size;
    const start = this.step * this.hop - size / 2;
    for (let bin = 0; bin < size / 2; bin++) setFloat(levels, bin, 0);
    for (let channel = 0; channel < this.channels; channel++) {
      this.input.copy(this.signal, this.firstChannel + channel, start, size);
      for (let i: usize = 0, end = pointerTo(0, size); i < end; i += 16) {
        v128.store(this.signal + i, f32x4.mul(v128.load(this.signal + i), v128.load(this.window + i)));
      }
      this.fft.forward(this.signal, this.re, this.im);
      for (let i: usize = 0, end = pointerTo(0, size / 2); i < end; i += 16) {
        const re = v128.load(this.re + i);
        const im = v128.load(this.im + i);
        const power = f32x4.add(f32x4.mul(re, re), f32x4.mul(im, im));
        v128.store(levels + i, f32x4.add(v128.load(levels + i), f32x4.sqrt(f32x4.sqrt(power))));
      }
    }
  }

  private levelsAt(step: i64): usize {
    const rows = stepsBack + 1;
    return pointerTo(this.levels, <i32>((step + rows) % rows) * this.fft.size);
  }
}
