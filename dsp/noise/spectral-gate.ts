import { decibelsToGains, powersToDecibels } from '../kit/decibels';
import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allFrequencies, writeFocus } from '../kit/focus';
import { allocateFloats } from '../kit/memory';
import { RunningSums } from '../kit/running-sums';

const zero = f32x4.splat(0);
const one = f32x4.splat(1);
const two = f32x4.splat(2);
const three = f32x4.splat(3);

/** How much the last of four overlapping frames counts, and by how much less where sound stands out around a bin. */
const inertia: f32 = 0.98;
const alertness: f32 = 0.5;
const alarm: f32 = 4;

/**
 * Turns each bin of a channel's spectra down while it holds nothing but noise.
 *
 * What stands above the noise is estimated from the last frame's result together with the present frame, the
 * decision-directed way of Ephraim and Malah: single peaks of the noise stay closed, so that no tones twitter in what
 * is left of it. Where a whole neighbourhood rises above the noise, the present frame counts at once, and attacks keep
 * their edge.
 */
export class SpectralGate {
  /** How far noise is turned down, in dB. */
  depth: f32 = 0;
  /** The level above that of the noise from which a bin opens, and the range over which it does, in dB. */
  threshold: f32 = 1.5;
  transition: f32 = 6;
  /** How many frames lie over each sample. */
  overlap: i32 = 4;
  /** By how many dB a bin can close from one frame to the next. */
  closing: f32 = 1000;
  /** Over how many bins to either side the reduction is evened out. */
  smoothing: i32 = 0;
  /** Over how many bins beside an open one the reduction grows to its full depth. */
  skirt: f32 = 0;

  /** The factor for each bin of the last frame. */
  readonly gains: usize;
  /** What the gains are in dB. */
  private reductions: usize;
  /** The powers of the last frame without its noise. */
  private signals: usize;
  /** By how many times the noise a bin's power stands above it. */
  private excesses: usize;
  private wanted: usize;
  /** How much of the depth each bin is given. */
  private weights: usize;
  private focus: i32 = allFrequencies;
  private sums: RunningSums;

  constructor(private largestBins: i32) {
    this.gains = allocateFloats(largestBins + 3);
    this.reductions = allocateFloats(largestBins + 3);
    this.signals = allocateFloats(largestBins + 3);
    this.wanted = allocateFloats(largestBins + 3);
    this.weights = allocateFloats(largestBins + 3);
    this.sums = new RunningSums(largestBins);
    this.excesses = allocateFloats(largestBins + 3);
    writeFocus(this.weights, largestBins, 0, allFrequencies);
  }

  restart(): void {
    clearFloats(this.signals, this.largestBins);
    for (let bin = 0; bin < this.largestBins; bin++) setFloat(this.reductions, bin, -1000);
  }

  /** Leaves alone what is outside a range of frequencies. */
  keepTo(focus: i32, hertzPerBin: f32): void {
    if (focus == this.focus) return;
    this.focus = focus;
    writeFocus(this.weights, this.largestBins, hertzPerBin, focus);
  }

  /** Finds the gains for a frame of the given powers over noise of the given powers. */
  follow(powers: usize, noise: usize, bins: i32): void {
    this.compare(powers, noise, bins);
    this.decide(powers, noise, bins);
    if (this.smoothing > 0) this.smooth(bins);
    if (this.skirt >= 1) this.widen(bins);
    this.close(bins);
  }

  /** Finds out how far bins stand above the noise, and writes how far those around each of them do. */
  private compare(powers: usize, noise: usize, bins: i32): void {
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const ratio = f32x4.div(v128.load(powers + at), v128.load(noise + at));
      v128.store(this.excesses + at, f32x4.max(zero, f32x4.sub(ratio, one)));
    }
    // The finer the bins, the more of them tell whether there is sound.
    const reach = max(4, bins / 256);
    this.sums.take(this.excesses, bins);
    this.sums.writeMeans(this.wanted, reach);
  }

  /** Writes the reduction that each bin asks for. */
  private decide(powers: usize, noise: usize, bins: i32): void {
    const depth = f32x4.splat(-this.depth);
    const slope = f32x4.splat(1 / max<f32>(0.01, this.transition));
    const lowest = f32x4.splat(this.threshold);
    const present = f32x4.splat(1 - <f32>Math.pow(inertia, 4 / <f64>this.overlap));
    const mostAlert = f32x4.splat(alertness);
    const calm = f32x4.splat(alarm);
    const fifth = f32x4.splat(0.2);
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const excess = v128.load(this.excesses + at);
      const alert = f32x4.mul(f32x4.sub(v128.load(this.wanted + at), calm), fifth);
      const now = f32x4.add(present, f32x4.min(mostAlert, f32x4.max(zero, alert)));

      const last = f32x4.div(v128.load(this.signals + at), v128.load(noise + at));
      const ratio = f32x4.add(last, f32x4.mul(now, f32x4.sub(excess, last)));
      const total = f32x4.add(one, ratio);
      const cleaned = f32x4.div(ratio, total);
      v128.store(this.signals + at, f32x4.mul(f32x4.mul(cleaned, cleaned), v128.load(powers + at)));

      const height = f32x4.mul(f32x4.sub(powersToDecibels(total), lowest), slope);
      const open = f32x4.min(one, f32x4.max(zero, height));
      const eased = f32x4.mul(f32x4.mul(open, open), f32x4.sub(three, f32x4.mul(two, open)));
      const given = f32x4.mul(depth, v128.load(this.weights + at));
      v128.store(this.wanted + at, f32x4.mul(given, f32x4.sub(one, eased)));
    }
  }

  private smooth(bins: i32): void {
    this.sums.take(this.wanted, bins);
    // Partials stay as open as they are: only what is closed beside them opens with them.
    for (let bin = 0; bin < bins; bin++) {
      setFloat(this.wanted, bin, max(floatAt(this.wanted, bin), this.sums.mean(bin, this.smoothing)));
    }
  }

  private widen(bins: i32): void {
    const step = this.depth / this.skirt;
    let highest: f32 = -1000;
    for (let bin = 0; bin < bins; bin++) {
      highest = max(floatAt(this.wanted, bin), highest - step);
      setFloat(this.wanted, bin, highest);
    }
    for (let bin = bins - 1; bin >= 0; bin--) {
      highest = max(floatAt(this.wanted, bin), highest - step);
      setFloat(this.wanted, bin, highest);
    }
  }

  private close(bins: i32): void {
    const closing = f32x4.splat(this.closing);
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const before = v128.load(this.reductions + at);
      const reduction = f32x4.max(v128.load(this.wanted + at), f32x4.sub(before, closing));
      v128.store(this.reductions + at, reduction);
      v128.store(this.gains + at, decibelsToGains(reduction));
    }
  }
}
