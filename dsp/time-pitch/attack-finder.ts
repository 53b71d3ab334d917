import { RealFft } from '../kit/fft';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { hannWindow, writeWindow } from '../kit/window';
import { Tape } from './tape';

/** An attack is where so much of the sound is new. */
const attackShare: f32 = 0.35;

/** What is quieter than this, about -80 dB, attacks nobody. */
const quiet: f32 = 1e-4;

/** Spectra are compared with those of so many steps before, which share no sample with them. */
const stepsBack = 4;

/** No attack follows another within so many steps, about 43 ms. */
const stepsBetween = 16;

/** To place an attack, this many parts of a spectrum's time are looked at, and so many on either side compared. */
const grains = 16;
const compared = 4;

/** What is so much quieter than the loudest grain, -15 dB, hardly counts as one. */
const faint: f32 = 0.03;

export const noAttack: f64 = Infinity;

/** Finds where notes, drums and consonants begin. */
export class AttackFinder {
  private fft: RealFft;
  private hop: i32;
  private window: usize;
  private signal: usize;
  private re: usize;
  private im: usize;
  /** The square roots of the latest magnitudes, a row for each of the last steps. */
  private levels: usize;
  private step: i64 = 0;
  /** How new the sound was at its newest since the last attack, and in which step. */
  private newest: f32 = 0;
  private newestStep: i64 = 0;
  private lastStep: i64 = 0;
  /** Attacks found and not asked for yet, the earliest first. */
  private attacks: StaticArray<f64> = new StaticArray<f64>(64);
  private count: i32 = 0;

  constructor(
    private input: Tape,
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

  /** The first attack after `time` and before `end`, or `noAttack`. Times asked for never go back. */
  next(time: f64, end: f64): f64 {
    while (this.count > 0 && this.attacks[0] <= time) {
      this.count--;
      for (let i = 0; i < this.count; i++) this.attacks[i] = this.attacks[i + 1];
    }
    while (this.count == 0 && <f64>(this.step * this.hop) < end) this.listen();
    return this.count > 0 && this.attacks[0] < end ? this.attacks[0] : noAttack;
  }

  private listen(): void {
    const size = this.fft.size;
    const now = this.rowOf(this.step);
    const before = this.rowOf(this.step - stepsBack);
    this.measure(now);
    let sum: f32 = 0;
    let rise: f32 = 0;
    for (let bin = 1; bin < size / 2; bin++) {
      const level = floatAt(now, bin);
      // A tone that only moves to the next bin is no new one.
      const old = max(max(floatAt(before, bin - 1), floatAt(before, bin)), floatAt(before, bin + 1));
      sum += level;
      rise += max<f32>(0, level - old);
    }
    const isLoud = sum * sum > quiet * <f32>size * <f32>size;
    const share = isLoud ? rise / sum : 0;
    if (share >= attackShare && rise > this.newest && this.step >= this.lastStep + stepsBetween) {
      this.newest = rise;
      this.newestStep = this.step;
    }
    // Once nothing newer has come for a while, that was it.
    if (this.newest > 0 && this.step == this.newestStep + stepsBack) {
      if (this.count < this.attacks.length) {
        this.attacks[this.count] = <f64>this.locate(this.newestStep * this.hop);
        this.count++;
      }
      this.lastStep = this.newestStep;
      this.newest = 0;
    }
    this.step++;
  }

  /** The place near `middle` where most of the sound is new. */
  private locate(middle: i64): i64 {
    const size = this.fft.size;
    const grain = size / grains;
    const start = middle - size;
    for (let i = 0; i < 2 * grains; i++) setFloat(this.re, i, 0);
    for (let channel = 0; channel < this.channels; channel++) {
      for (let half = 0; half < 2; half++) {
        this.input.copy(this.signal, this.firstChannel + channel, start + half * size, size);
        for (let i = 0; i < size; i++) {
          const at = half * grains + i / grain;
          setFloat(this.re, at, floatAt(this.re, at) + floatAt(this.signal, i) * floatAt(this.signal, i));
        }
      }
    }
    let loudest: f32 = 1e-20;
    for (let i = 0; i < 2 * grains; i++) loudest = max(loudest, floatAt(this.re, i));
    let best = grains;
    let most: f32 = 0;
    for (let at = compared; at + compared <= 2 * grains; at++) {
      let before: f32 = 0;
      let after: f32 = 0;
      for (let i = 0; i < compared; i++) {
        before += floatAt(this.re, at - 1 - i);
        after += floatAt(this.re, at + i);
      }
      // A drum may be loudest long after the stroke: what counts is how much of the sound was not there before.
      const rise = (after - before) / (after + before + faint * loudest);
      if (rise <= most) continue;
      most = rise;
      best = at;
    }
    return start + best * grain;
  }

  /** Writes how loud each bin is around the step. */
  private measure(levels: usize): void {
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

  private rowOf(step: i64): usize {
    const rows = stepsBack + 1;
    return pointerTo(this.levels, <i32>((step + rows) % rows) * this.fft.size);
  }
}
