import { LagFinder } from '../alignment/lag-finder';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { FractionalDelay, FractionalDelayWeights, fractionalDelayHalfWidth } from '../kit/fractional-delay';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { frameSizeFrom } from './crossfaded-effect';
import { SpectralEffect } from './spectral-effect';

const globalShift = 0;
const alignBands = 1;
const adjust = 2;
const resolution = 3;
const analysisSize = 4;
const leftShift = 5;
const rightShift = 6;
const centerPan = 7;

const minSize = 512;
const maxSize = 8192;
const leftChannel = 0;
const rightChannel = 1;

/** Delays are updated every so many samples, whatever the length of blocks. */
const updateInterval = 64;

/** Auto Center Panning averages over these seconds, ignores quieter sound than this, and adds at most 12 dB. */
const levelSeconds: f32 = 3;
const quietPower: f64 = 1e-6;
const maxGain: f64 = 4;

/**
 * Kind 137: aligns two channels in time.
 *
 * Half of the latency is a frame, in which the channels are compared and their phases aligned. The other half is the
 * range in which channels can be shifted, so that even the first sound is aligned.
 */
export class PhaseCorrection extends SpectralEffect {
  private finders: StaticArray<LagFinder> = new StaticArray<LagFinder>(2);
  private delays: StaticArray<FractionalDelay>;
  /** The frame size of each set, and the number of samples since the last update of its delays. */
  private sizes: StaticArray<i32> = new StaticArray<i32>(2);
  private elapsed: StaticArray<i32> = new StaticArray<i32>(2);
  private levels: StaticArray<f64> = new StaticArray<f64>(2);
  /** The phase shift for each bin, as a complex factor. */
  private rotationRe: usize;
  private rotationIm: usize;

  constructor(rate: f32, channels: i32) {
    super(rate, channels, minSize / 2, maxSize / 2, 2);
    this.rotationRe = allocateFloats(maxSize / 4 + 4);
    this.rotationIm = allocateFloats(maxSize / 4 + 4);
    this.delays = new StaticArray<FractionalDelay>(2 * channels);
    const weights = new FractionalDelayWeights();
    for (let set = 0; set < 2; set++) this.finders[set] = new LagFinder(maxSize / 2);
    for (let state = 0; state < 2 * channels; state++) {
      this.delays[state] = new FractionalDelay(rate, weights, maxSize, updateInterval);
    }
  }

  latency(): i32 {
    return frameSizeFrom(this.setting(analysisSize), minSize, maxSize);
  }

  protected frameSize(): i32 {
    return this.latency() / 2;
  }

  settlingFrames(): i32 {
    // A channel can be shifted later by up to half of the latency.
    return this.latency() + this.latency() / 2;
  }

  protected restartFrames(frames: OverlapAdd): void {
    const set = this.setOf(frames);
    this.finders[set].restart();
    this.sizes[set] = frames.size;
    this.elapsed[set] = 0;
    this.levels.fill(quietPower);
    for (let channel = 0; channel < this.channels; channel++) {
      this.delays[frames.firstState + channel].restart(this.delayOf(set, channel));
    }
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    while (frames > 0) {
      const since = this.elapsed[set];
      const count = min(frames, updateInterval - since);
      for (let channel = 0; channel < this.channels && since == 0; channel++) {
        this.delays[set * this.channels + channel].setDelay(this.delayOf(set, channel));
      }
      super.run(set, samples, stride, count);
      for (let channel = 0; channel < this.channels; channel++) {
        this.delays[set * this.channels + channel].process(samples + <usize>channel * stride, count);
      }
      this.elapsed[set] = (since + count) % updateInterval;
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  previewSpectra(frames: OverlapAdd, part: i32): void {
    if (part == 0) this.processSpectra(frames, part);
  }

  processSpectra(frames: OverlapAdd, part: i32): void {
    if (this.channels < 2) return;
    const finder = this.finders[this.setOf(frames)];
    if (part == 0) {
      finder.addFrame(
        frames,
        <f32>Math.exp((-1000 * <f64>frames.hop) / (this.rate * this.value(resolution))),
      );
      finder.search(frames, frames.size / 2 - 1);
      return;
    }
    if (this.value(alignBands) > 0) this.rotateBands(finder, frames);
    this.balanceLevels(frames);
  }

  private setOf(frames: OverlapAdd): i32 {
    return frames.firstState > 0 ? 1 : 0;
  }

  /** The delay of a channel after the spectral processing of a set, in samples. */
  private delayOf(set: i32, channel: i32): f32 {
    const size = this.sizes[set];
    const delay = <f32>size + this.shiftOf(set, channel);
    return max<f32>(<f32>fractionalDelayHalfWidth, min<f32>(<f32>size * 2, delay));
  }

  private shiftOf(set: i32, channel: i32): f32 {
    const isLeft = channel == 0;
    if (!this.isOn(globalShift)) return (this.setting(isLeft ? leftShift : rightShift) * this.rate) / 1e6;
    // Finer steps are inaudible, and channels that are already aligned stay unchanged.
    const lag = nearest(this.finders[set].lag * 64) / 64;
    const choice = <i32>this.setting(adjust);
    if (choice == leftChannel) return isLeft ? lag : 0;
    if (choice == rightChannel) return isLeft ? 0 : -lag;
    return isLeft ? lag / 2 : -lag / 2;
  }

  /** Aligns the phases that still differ after the shift in time, by changing one channel or both. */
  private rotateBands(finder: LagFinder, frames: OverlapAdd): void {
    const set = this.setOf(frames);
    finder.writePhaseDifferences(
      frames,
      this.shiftOf(set, 0) - this.shiftOf(set, 1),
      this.rotationRe,
      this.rotationIm,
    );
    const amount = this.value(alignBands);
    const choice = <i32>this.setting(adjust);
    // DC reaches the first two bins, and has no phase.
    for (let bin = 2; bin < frames.bins; bin++) {
      let re = floatAt(this.rotationRe, bin) * amount;
      const im = floatAt(this.rotationIm, bin) * amount;
      // The less the channels agree on a difference, the less of it is undone.
      re += 1 - <f32>Math.sqrt(re * re + im * im);
      const angle = Math.atan2(im, re);
      if (choice != rightChannel) rotateBin(frames, 0, bin, choice == leftChannel ? -angle : -angle / 2);
      if (choice != leftChannel) rotateBin(frames, 1, bin, choice == rightChannel ? angle : angle / 2);
    }
  }

  /** Brings both channels to the same level. */
  private balanceLevels(frames: OverlapAdd): void {
    const kept = Math.exp(-(<f64>frames.hop) / (levelSeconds * this.rate));
    const scale = <f64>frames.powerScale;
    for (let channel = 0; channel < 2; channel++) {
      let power: f64 = 0;
      for (let bin = 0; bin < frames.bins; bin++) {
        const re = <f64>floatAt(frames.re(channel), bin);
        const im = <f64>floatAt(frames.im(channel), bin);
        power += re * re + im * im;
      }
      this.levels[channel] = kept * this.levels[channel] + (1 - kept) * quietPower + power * scale;
    }
    const amount = this.value(centerPan);
    if (amount == 0) return;
    const both = (this.levels[0] + this.levels[1]) / 2;
    for (let channel = 0; channel < 2; channel++) {
      const gain = Math.min(maxGain, Math.sqrt(both / this.levels[channel]));
      const factor = f32x4.splat(<f32>(1 + amount * (gain - 1)));
      for (let at: usize = 0, end = pointerTo(0, frames.bins); at < end; at += 16) {
        const re = frames.re(channel) + at;
        const im = frames.im(channel) + at;
        v128.store(re, f32x4.mul(factor, v128.load(re)));
        v128.store(im, f32x4.mul(factor, v128.load(im)));
      }
    }
  }
}

function rotateBin(frames: OverlapAdd, channel: i32, bin: i32, angle: f64): void {
  const cos = <f32>Math.cos(angle);
  const sin = <f32>Math.sin(angle);
  const re = floatAt(frames.re(channel), bin);
  const im = floatAt(frames.im(channel), bin);
  setFloat(frames.re(channel), bin, re * cos - im * sin);
  setFloat(frames.im(channel), bin, re * sin + im * cos);
}
