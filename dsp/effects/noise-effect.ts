import { powersToDecibels } from '../kit/decibels';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { NoiseFloor } from '../noise/noise-floor';
import { SpectralGate } from '../noise/spectral-gate';
import { SpectralEffect } from './spectral-effect';

const minPower = f32x4.splat(1e-20);
const maxPower = f32x4.splat(1e12);

/** The base of noise reduction by spectral gating. Kernels provide the noise and the settings of the gate. */
export abstract class NoiseEffect extends SpectralEffect {
  /** The power of each bin in the current frame of one channel. 1: a sine at full scale. */
  protected powers: usize;
  /** The level of each bin in the current frame of one channel, in dB. */
  protected levels: usize;
  /** The power of the noise in each bin of that frame. */
  protected noise: usize;
  private gates: StaticArray<SpectralGate>;
  private floors: StaticArray<NoiseFloor>;

  constructor(rate: f32, channels: i32, minSize: i32, maxSize: i32) {
    super(rate, channels, minSize, maxSize, channels);
    const bins = maxSize / 2 + 1;
    this.powers = allocateFloats(bins + 3);
    this.levels = allocateFloats(bins + 3);
    this.noise = allocateFloats(bins + 3);
    this.gates = new StaticArray<SpectralGate>(2 * channels);
    this.floors = new StaticArray<NoiseFloor>(2 * channels);
    for (let state = 0; state < 2 * channels; state++) {
      this.gates[state] = new SpectralGate(bins);
      this.floors[state] = new NoiseFloor(bins);
    }
  }

  /** Writes the power of the noise in each bin of a channel. */
  protected abstract estimateNoise(frames: OverlapAdd, channel: i32): void;

  /** Sets how the bins of a channel open and close. */
  protected abstract setGate(gate: SpectralGate, frames: OverlapAdd): void;

  /** From 0, which outputs the cleaned sound, to 1, which outputs only the removed noise. */
  protected removedAmount(): f32 {
    return 0;
  }

  /** A make-up gain for the frame of one channel, called once its gains are known. */
  protected makeupGain(_gate: SpectralGate, _frames: OverlapAdd, _channel: i32): f32 {
    return 1;
  }

  protected restartFrames(frames: OverlapAdd): void {
    for (let channel = 0; channel < this.channels; channel++) {
      this.gates[frames.firstState + channel].restart();
      this.floors[frames.firstState + channel].restart();
    }
  }

  /** Estimates the noise during playback by a `NoiseFloor`, raised by `offset` dB. */
  protected trackNoise(frames: OverlapAdd, channel: i32, quantile: f32, offset: f32): void {
    const floor = this.floors[frames.firstState + channel];
    const seconds = <f32>frames.hop / this.rate;
    const overlap = <f32>frames.synthesisLength / <f32>frames.hop;
    if (!frames.isPartial(channel))
      floor.update(this.powers, this.levels, frames.bins, seconds, overlap, quantile);
    floor.write(this.noise, frames.bins, quantile, offset);
  }

  /**
   * Centres the gate's transition on `level` dB above the noise. It begins at the level of the noise at the earliest,
   * unless `level` is negative.
   */
  protected openAround(gate: SpectralGate, level: f32, transition: f32): void {
    gate.threshold = max(min<f32>(0, level), level - transition / 2);
    gate.transition = transition;
  }

  /** The change of a gain per frame, in dB, with which it falls by 60 dB in `seconds`. */
  protected closingStep(frames: OverlapAdd, seconds: f32): f32 {
    return (60 * <f32>frames.hop) / (this.rate * max<f32>(seconds, 0.0001));
  }

  previewSpectra(frames: OverlapAdd, channel: i32): void {
    this.computeGains(frames, channel);
  }

  processSpectra(frames: OverlapAdd, channel: i32): void {
    const gate = this.computeGains(frames, channel);
    const re = frames.re(channel);
    const im = frames.im(channel);
    const removed = this.removedAmount();
    const factor = this.makeupGain(gate, frames, channel);
    const offset = f32x4.splat(factor * removed);
    const slope = f32x4.splat(factor * (1 - 2 * removed));
    for (let at: usize = 0, end = pointerTo(0, frames.bins); at < end; at += 16) {
      const gain = f32x4.add(offset, f32x4.mul(slope, v128.load(gate.gains + at)));
      v128.store(re + at, f32x4.mul(v128.load(re + at), gain));
      v128.store(im + at, f32x4.mul(v128.load(im + at), gain));
    }
  }

  private computeGains(frames: OverlapAdd, channel: i32): SpectralGate {
    const re = frames.re(channel);
    const im = frames.im(channel);
    const size = pointerTo(0, frames.bins);
    const scale = f32x4.splat(frames.powerScale);
    for (let at: usize = 0; at < size; at += 16) {
      const x = v128.load(re + at);
      const y = v128.load(im + at);
      const power = f32x4.mul(f32x4.add(f32x4.mul(x, x), f32x4.mul(y, y)), scale);
      v128.store(this.powers + at, f32x4.pmin(maxPower, power));
      v128.store(this.levels + at, powersToDecibels(power));
    }
    this.estimateNoise(frames, channel);
    for (let at: usize = 0; at < size; at += 16) {
      v128.store(this.noise + at, f32x4.pmax(minPower, v128.load(this.noise + at)));
    }
    // The first bin is real, not complex, and has a higher variance than others. The window spreads it to the second.
    setFloat(this.noise, 0, floatAt(this.noise, 0) * 2.5);
    setFloat(this.noise, 1, floatAt(this.noise, 1) * 2.5);

    const gate = this.gates[frames.firstState + channel];
    gate.overlap = frames.synthesisLength / frames.hop;
    this.setGate(gate, frames);
    gate.update(this.powers, this.noise, frames.bins);
    return gate;
  }
}

/** The number of frames that overlap at each sample, for a Precision Factor from 1 to 20. */
export function overlapFor(precision: f32): i32 {
  if (precision < 4) return 3;
  if (precision < 8) return 4;
  if (precision < 11) return 5;
  return precision < 15 ? 6 : 8;
}

/** The time in which a gain falls by 60 dB, in seconds, for a Spectral Decay Rate in percent. */
export function decaySeconds(percent: f32): f32 {
  return (percent / 100) * (percent / 100);
}
