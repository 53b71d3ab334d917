import { angleOf } from '../kit/angles';
import { clearFloats, copyFloats, floatAt, multiplyFloats, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { SpectralEnvelope } from './spectral-envelope';

/** The growth in power from one frame to the next at which a partial counts as new. */
const onsetRatio: f32 = 4;

/** A peak exceeds this many bins on each side. Frames with longer analysis windows resolve closer partials. */
const peakRadius = 2;
const closePeakRadius = 1;

/**
 * Frames that are shifted by whole bins partly cancel in the overlap-add. The gain that compensates this, per squared
 * error in bins.
 */
const offBinGain: f32 = 0.353;

/** The padding of a row of bins, for loops that handle four at a time. */
const paddingBins = 8;

/**
 * A pitch shifter in the frequency domain: moves each spectral peak together with the bins around it, which keep their
 * phases relative to the peak (identity phase locking). Phases of new partials are shifted from their common onset on,
 * so that transients stay sharp. After Laroche and Dolson, "New phase-vocoder techniques for pitch-shifting" (1999).
 * All channels are processed alike, which preserves the stereo image.
 */
export class SpectralPitchShifter {
  /** The spectra and powers of the previous frame. */
  private lastRe: usize;
  private lastIm: usize;
  private lastPowers: usize;
  private powers: usize;
  /** The phase advance of each bin since the previous frame. */
  private phaseAdvances: usize;
  /** The phase rotation of each bin in the previous frame. */
  private rotations: usize;
  private shiftedRe: usize;
  private shiftedIm: usize;
  private row: i32;
  private envelope: SpectralEnvelope;
  private envelopeGains: usize;

  constructor(
    maxSize: i32,
    private channels: i32,
    rate: f32,
  ) {
    this.envelope = new SpectralEnvelope(rate);
    this.envelopeGains = allocateFloats(maxSize / 2 + 1 + paddingBins);
    const row = maxSize / 2 + 1 + paddingBins;
    this.row = row;
    this.lastRe = allocateFloats(channels * row);
    this.lastIm = allocateFloats(channels * row);
    this.lastPowers = allocateFloats(row);
    this.powers = allocateFloats(row);
    this.phaseAdvances = allocateFloats(row);
    this.rotations = allocateFloats(row);
    this.shiftedRe = allocateFloats(channels * row);
    this.shiftedIm = allocateFloats(channels * row);
  }

  restart(): void {
    clearFloats(this.lastRe, this.channels * this.row);
    clearFloats(this.lastIm, this.channels * this.row);
    clearFloats(this.powers, this.row);
    clearFloats(this.rotations, this.row);
    this.envelope.restart();
  }

  /** Measures the powers and phase advances of a frame. */
  analyze(frames: OverlapAdd): void {
    const bins = frames.bins;
    const before = this.lastPowers;
    this.lastPowers = this.powers;
    this.powers = before;
    for (let i: usize = 0, end = pointerTo(0, bins); i < end; i += 16) {
      let power = f32x4.splat(0);
      let sumRe = f32x4.splat(0);
      let sumIm = f32x4.splat(0);
      for (let channel = 0; channel < this.channels; channel++) {
        const a = v128.load(frames.re(channel) + i);
        const b = v128.load(frames.im(channel) + i);
        const last = pointerTo(i, channel * this.row);
        const c = v128.load(this.lastRe + last);
        const d = v128.load(this.lastIm + last);
        power = f32x4.add(power, f32x4.add(f32x4.mul(a, a), f32x4.mul(b, b)));
        sumRe = f32x4.add(sumRe, f32x4.add(f32x4.mul(a, c), f32x4.mul(b, d)));
        sumIm = f32x4.add(sumIm, f32x4.sub(f32x4.mul(b, c), f32x4.mul(a, d)));
        v128.store(this.lastRe + last, a);
        v128.store(this.lastIm + last, b);
      }
      v128.store(this.powers + i, power);
      v128.store(this.phaseAdvances + i, angleOf(sumRe, sumIm));
    }
  }

  /** Shifts the frame that was analysed last by a ratio. */
  shift(frames: OverlapAdd, ratio: f32, preservesFormants: bool): void {
    if (preservesFormants && ratio != 1) this.preserveEnvelope(frames, ratio);
    clearFloats(this.shiftedRe, this.channels * this.row);
    clearFloats(this.shiftedIm, this.channels * this.row);
    const bins = frames.bins;
    const powers = this.powers;
    const onset = this.onsetTime(frames);
    const radius = frames.latency < frames.size ? closePeakRadius : peakRadius;
    let first = 0;
    let peak = 0;
    for (let bin = 1; bin < bins; bin++) {
      if (!this.isPeak(bin, bins, radius)) continue;
      // The weakest bin between two peaks separates their regions.
      let border = peak + 1;
      for (let between = peak + 1; between < bin; between++) {
        if (floatAt(powers, between) < floatAt(powers, border)) border = between;
      }
      this.shiftPeak(frames, peak, first, border, ratio, onset);
      first = border;
      peak = bin;
    }
    this.shiftPeak(frames, peak, first, bins, ratio, onset);
    for (let channel = 0; channel < this.channels; channel++) {
      copyFloats(frames.re(channel), pointerTo(this.shiftedRe, channel * this.row), bins);
      copyFloats(frames.im(channel), pointerTo(this.shiftedIm, channel * this.row), bins);
    }
  }

  /** Compensates the shift of the spectral envelope in advance. */
  private preserveEnvelope(frames: OverlapAdd, ratio: f32): void {
    this.envelope.writeGains(this.envelopeGains, this.powers, frames.bins, ratio);
    for (let channel = 0; channel < this.channels; channel++) {
      multiplyFloats(frames.re(channel), this.envelopeGains, frames.bins);
      multiplyFloats(frames.im(channel), this.envelopeGains, frames.bins);
    }
  }

  private isPeak(bin: i32, bins: i32, radius: i32): bool {
    const power = floatAt(this.powers, bin);
    for (let near = max(0, bin - radius); near < bin; near++) {
      if (floatAt(this.powers, near) >= power) return false;
    }
    for (let near = bin + 1; near <= min(bins - 1, bin + radius); near++) {
      if (floatAt(this.powers, near) > power) return false;
    }
    return power > 0;
  }

  private isOnset(bin: i32): bool {
    return floatAt(this.powers, bin) > onsetRatio * floatAt(this.lastPowers, bin);
  }

  /** The common onset of new partials by their group delay, in samples from the centre of the frame. */
  private onsetTime(frames: OverlapAdd): f32 {
    let re: f32 = 0;
    let im: f32 = 0;
    for (let channel = 0; channel < this.channels; channel++) {
      const rowRe = frames.re(channel);
      const rowIm = frames.im(channel);
      for (let bin = 1; bin + 1 < frames.bins; bin++) {
        if (!this.isOnset(bin)) continue;
        const a = floatAt(rowRe, bin + 1);
        const b = floatAt(rowIm, bin + 1);
        const c = floatAt(rowRe, bin);
        const d = floatAt(rowIm, bin);
        re += a * c + b * d;
        im += b * c - a * d;
      }
    }
    const phase = NativeMathf.atan2(-im, re) / <f32>(2 * Math.PI);
    return (phase < 0 ? phase + 1 : phase) * <f32>frames.size - <f32>frames.center;
  }

  /** Shifts the bins from `first` up to `end` together with their peak. */
  private shiftPeak(frames: OverlapAdd, peak: i32, first: i32, end: i32, ratio: f32, onset: f32): void {
    const perBin = <f32>(2 * Math.PI) / <f32>frames.size;
    const hop = <f32>frames.hop;
    let binShift = 0;
    let rotation: f32 = 0;
    let gain: f32 = 1;
    const windowShare = <f32>frames.synthesisLength / <f32>frames.size;
    if (peak > 0) {
      const expected = perBin * <f32>peak * hop;
      const advance = expected + wrap(floatAt(this.phaseAdvances, peak) - expected);
      const change = (ratio - 1) * advance;
      const exact = change / (perBin * hop);
      binShift = <i32>nearest(exact);
      gain += offBinGain * windowShare * windowShare * (exact - <f32>binShift) * (exact - <f32>binShift);
      const isNew = this.isOnset(peak);
      rotation = wrap(isNew ? (-change * onset) / hop : floatAt(this.rotations, peak) + change);
    }
    for (let bin = first; bin < end; bin++) setFloat(this.rotations, bin, rotation);
    // Phases are rotated about the centre of the frame.
    const angle = wrap(rotation - perBin * <f32>binShift * <f32>frames.center);
    const cos = gain * NativeMathf.cos(angle);
    const sin = gain * NativeMathf.sin(angle);
    const from = max(first, 1 - binShift);
    const to = min(end, frames.bins - 1 - binShift);
    for (let channel = 0; channel < this.channels; channel++) {
      const sourceRe = frames.re(channel);
      const sourceIm = frames.im(channel);
      const targetRe = pointerTo(this.shiftedRe, channel * this.row + binShift);
      const targetIm = pointerTo(this.shiftedIm, channel * this.row + binShift);
      for (let bin = binShift == 0 ? first : from; bin < (binShift == 0 ? end : to); bin++) {
        const re = floatAt(sourceRe, bin);
        const im = floatAt(sourceIm, bin);
        setFloat(targetRe, bin, floatAt(targetRe, bin) + re * cos - im * sin);
        setFloat(targetIm, bin, floatAt(targetIm, bin) + re * sin + im * cos);
      }
    }
  }
}

function wrap(angle: f32): f32 {
  return angle - <f32>(2 * Math.PI) * nearest(angle * <f32>(0.5 / Math.PI));
}
