import { angleOf } from '../kit/angles';
import { clearFloats, copyFloats, floatAt, multiplyFloats, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { Formants } from './formants';

/** A partial that is louder than this by its former self begins anew. */
const risen: f32 = 4;

/** A partial is louder than so many bins to either side. Frames that look further back tell closer ones apart. */
const peakReach = 2;
const closePeakReach = 1;

/** Frames that are moved by whole bins add up to less than they should, by this part a square bin if all is heard. */
const offBin: f32 = 0.353;

/** Bins that loops may touch past the last one. */
const spare = 8;

/**
 * Moves the partials of overlapping frames to other frequencies, each with the bins around it, and turns their phases
 * so that they go on evenly. What has just begun turns from the moment when it did: partials that began together stay
 * together, and an attack stays sharp. After Laroche and Dolson, "New phase-vocoder techniques for pitch-shifting"
 * (1999). All channels are treated alike, so everything stays at its place between them.
 */
export class PitchShift {
  /** The spectra of the frame before, and how loud its bins were. */
  private lastRe: usize;
  private lastIm: usize;
  private lastPowers: usize;
  private powers: usize;
  /** By how much each bin's phase has grown since then. */
  private advances: usize;
  /** By how much each bin was turned in the frame before. */
  private turns: usize;
  private shiftedRe: usize;
  private shiftedIm: usize;
  private row: i32;
  private formants: Formants;
  private gains: usize;

  constructor(
    largest: i32,
    private channels: i32,
    rate: f32,
  ) {
    this.formants = new Formants(rate);
    this.gains = allocateFloats(largest / 2 + 1 + spare);
    const row = largest / 2 + 1 + spare;
    this.row = row;
    this.lastRe = allocateFloats(channels * row);
    this.lastIm = allocateFloats(channels * row);
    this.lastPowers = allocateFloats(row);
    this.powers = allocateFloats(row);
    this.advances = allocateFloats(row);
    this.turns = allocateFloats(row);
    this.shiftedRe = allocateFloats(channels * row);
    this.shiftedIm = allocateFloats(channels * row);
  }

  restart(): void {
    clearFloats(this.lastRe, this.channels * this.row);
    clearFloats(this.lastIm, this.channels * this.row);
    clearFloats(this.powers, this.row);
    clearFloats(this.turns, this.row);
    this.formants.restart();
  }

  /** Compares a frame with the one before. */
  measure(frames: OverlapAdd): void {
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
      v128.store(this.advances + i, angleOf(sumRe, sumIm));
    }
  }

  /** Moves the frame that was measured last by `ratio`, with its formants or without. */
  shift(frames: OverlapAdd, ratio: f32, keepsFormants: bool): void {
    if (keepsFormants && ratio != 1) this.shape(frames, ratio);
    clearFloats(this.shiftedRe, this.channels * this.row);
    clearFloats(this.shiftedIm, this.channels * this.row);
    const bins = frames.bins;
    const powers = this.powers;
    const start = this.start(frames);
    const reach = frames.lag < frames.size ? closePeakReach : peakReach;
    let first = 0;
    let peak = 0;
    for (let bin = 1; bin < bins; bin++) {
      if (!this.isPeak(bin, bins, reach)) continue;
      // Between two partials, the quietest bin is the border.
      let border = peak + 1;
      for (let between = peak + 1; between < bin; between++) {
        if (floatAt(powers, between) < floatAt(powers, border)) border = between;
      }
      this.moveAround(frames, peak, first, border, ratio, start);
      first = border;
      peak = bin;
    }
    this.moveAround(frames, peak, first, bins, ratio, start);
    for (let channel = 0; channel < this.channels; channel++) {
      copyFloats(frames.re(channel), pointerTo(this.shiftedRe, channel * this.row), bins);
      copyFloats(frames.im(channel), pointerTo(this.shiftedIm, channel * this.row), bins);
    }
  }

  /** Keeps the outline of the spectrum where it is. */
  private shape(frames: OverlapAdd, ratio: f32): void {
    this.formants.write(this.gains, this.powers, frames.bins, ratio);
    for (let channel = 0; channel < this.channels; channel++) {
      multiplyFloats(frames.re(channel), this.gains, frames.bins);
      multiplyFloats(frames.im(channel), this.gains, frames.bins);
    }
  }

  private isPeak(bin: i32, bins: i32, reach: i32): bool {
    const power = floatAt(this.powers, bin);
    for (let near = max(0, bin - reach); near < bin; near++) {
      if (floatAt(this.powers, near) >= power) return false;
    }
    for (let near = bin + 1; near <= min(bins - 1, bin + reach); near++) {
      if (floatAt(this.powers, near) > power) return false;
    }
    return power > 0;
  }

  private hasRisen(bin: i32): bool {
    return floatAt(this.powers, bin) > risen * floatAt(this.lastPowers, bin);
  }

  /** When what is new in the frame begins, in samples from its middle. */
  private start(frames: OverlapAdd): f32 {
    let re: f32 = 0;
    let im: f32 = 0;
    for (let channel = 0; channel < this.channels; channel++) {
      const rowRe = frames.re(channel);
      const rowIm = frames.im(channel);
      for (let bin = 1; bin + 1 < frames.bins; bin++) {
        if (!this.hasRisen(bin)) continue;
        const a = floatAt(rowRe, bin + 1);
        const b = floatAt(rowIm, bin + 1);
        const c = floatAt(rowRe, bin);
        const d = floatAt(rowIm, bin);
        re += a * c + b * d;
        im += b * c - a * d;
      }
    }
    const turn = NativeMathf.atan2(-im, re) / <f32>(2 * Math.PI);
    return (turn < 0 ? turn + 1 : turn) * <f32>frames.size - <f32>frames.middle;
  }

  /** Moves the bins from `first` up to `end` with the partial at `peak`. */
  private moveAround(frames: OverlapAdd, peak: i32, first: i32, end: i32, ratio: f32, start: f32): void {
    const perBin = <f32>(2 * Math.PI) / <f32>frames.size;
    const hop = <f32>frames.hop;
    let steps = 0;
    let turn: f32 = 0;
    let gain: f32 = 1;
    const heard = <f32>frames.span / <f32>frames.size;
    if (peak > 0) {
      const expected = perBin * <f32>peak * hop;
      const advance = expected + wrap(floatAt(this.advances, peak) - expected);
      const change = (ratio - 1) * advance;
      const exact = change / (perBin * hop);
      steps = <i32>nearest(exact);
      gain += offBin * heard * heard * (exact - <f32>steps) * (exact - <f32>steps);
      const begins = this.hasRisen(peak);
      turn = wrap(begins ? (-change * start) / hop : floatAt(this.turns, peak) + change);
    }
    for (let bin = first; bin < end; bin++) setFloat(this.turns, bin, turn);
    // The frame's middle is what is turned by that much.
    const angle = wrap(turn - perBin * <f32>steps * <f32>frames.middle);
    const cos = gain * NativeMathf.cos(angle);
    const sin = gain * NativeMathf.sin(angle);
    const from = max(first, 1 - steps);
    const to = min(end, frames.bins - 1 - steps);
    for (let channel = 0; channel < this.channels; channel++) {
      const sourceRe = frames.re(channel);
      const sourceIm = frames.im(channel);
      const targetRe = pointerTo(this.shiftedRe, channel * this.row + steps);
      const targetIm = pointerTo(this.shiftedIm, channel * this.row + steps);
      for (let bin = steps == 0 ? first : from; bin < (steps == 0 ? end : to); bin++) {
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
