import { DelayLine } from '../kit/delay-line';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { FractionalTap } from '../kit/fractional-tap';
import { allocateFloats } from '../kit/memory';
import { smoothstep } from '../kit/smoothstep';
import { addScaled, dotProduct, polarityBetween } from './correlation';

/** The share of the delay range that is searched for the best start of the next segment. */
const searchShare: f32 = 0.5;

/** The length of the correlated signals, and the step of the coarse search, in samples. */
const templateLength = 96;
const coarseStep = 4;

/** The minimum delay of a segment, in samples. */
const minDelay: f32 = 2;

/**
 * The mean delay of segments with this delay range, in frames. Halves are rounded up, as in the definitions of effects.
 */
export function spliceLatency(delayRange: f32): i32 {
  return <i32>Math.round(minDelay + delayRange / 2);
}

/**
 * A pitch shifter in the time domain: reads a delay line faster or slower than it is written. Before the delay leaves
 * its range, it crossfades to the segment with the best correlation.
 */
export class SplicingPitchShifter {
  private lines: StaticArray<DelayLine>;
  private tap: FractionalTap = new FractionalTap();
  private template: usize = allocateFloats(templateLength);
  private region: usize;
  private otherChannel: usize;
  /** The range in which the delay of a segment changes, in samples. */
  delayRange: f32 = 0;
  /** The delays of the current segment and of the one that fades in. */
  private delay: f32 = 0;
  private nextDelay: f32 = 0;
  /** The progress of the crossfade, from 0 to 1. -1: there is none. */
  private fadePosition: f32 = -1;
  private fadeStep: f32 = 0;
  private correlation: f32 = 0;
  /** The polarity of each channel relative to those before it. */
  private polarities: StaticArray<f32>;

  constructor(
    private channels: i32,
    maxDelay: i32,
  ) {
    this.lines = new StaticArray<DelayLine>(channels);
    this.polarities = new StaticArray<f32>(channels);
    for (let i = 0; i < channels; i++) this.lines[i] = new DelayLine(maxDelay + templateLength + 32);
    this.region = allocateFloats(maxDelay + templateLength);
    this.otherChannel = allocateFloats(maxDelay + templateLength);
  }

  /** Restarts from silence. */
  restart(delayRange: f32): void {
    this.delayRange = delayRange;
    this.delay = this.centerDelay;
    this.fadePosition = -1;
    for (let i = 0; i < this.channels; i++) this.lines[i].clear();
  }

  /** Processes samples in place. `overlap` is the share of a segment that is crossfaded with the next one. */
  process(samples: usize, rowBytes: usize, count: i32, ratio: f32, overlap: f32): void {
    const drift: f32 = 1 - ratio;
    const fade = (overlap * this.delayRange) / max<f32>(1, 2 * abs(drift));
    for (let i = 0; i < count; i++) {
      for (let c = 0; c < this.channels; c++) {
        this.lines[c].push(floatAt(samples + <usize>c * rowBytes, i));
      }
      if (this.fadePosition < 0) this.planSplice(drift, max<f32>(8, fade));
      this.read(samples, rowBytes, i);
      this.delay += drift;
      if (this.fadePosition < 0) continue;
      this.nextDelay += drift;
      this.fadePosition += this.fadeStep;
      if (this.fadePosition < 1) continue;
      this.delay = this.nextDelay;
      this.fadePosition = -1;
    }
  }

  private get centerDelay(): f32 {
    return <f32>spliceLatency(this.delayRange);
  }

  /** Begins a crossfade when the delay is about to leave its range. */
  private planSplice(drift: f32, fade: f32): void {
    if (drift == 0) {
      if (this.delay == this.centerDelay) return;
      this.nextDelay = this.findBestDelay(<i32>this.centerDelay, 0);
    } else {
      const remaining = drift < 0 ? this.delay - minDelay : minDelay + this.delayRange - this.delay;
      if (remaining > abs(drift) * fade) return;
      const range = <i32>(searchShare * this.delayRange);
      const first = <i32>minDelay + (drift < 0 ? <i32>this.delayRange - range : 0);
      // Both segments have the same fractional delay.
      this.nextDelay = this.findBestDelay(first, range) + this.delay - floor(this.delay);
    }
    this.fadePosition = 0;
    this.fadeStep = 1 / fade;
  }

  private read(samples: usize, rowBytes: usize, frame: i32): void {
    this.tap.setDelay(1 + max(minDelay, this.delay));
    for (let c = 0; c < this.channels; c++) {
      setFloat(samples + <usize>c * rowBytes, frame, this.tap.read(this.lines[c]));
    }
    if (this.fadePosition < 0) return;
    const newGain = smoothstep(this.fadePosition);
    const oldGain: f32 = 1 - newGain;
    // Uncorrelated segments would be too quiet in the middle of the crossfade.
    const makeup: f32 =
      1 / sqrt(newGain * newGain + oldGain * oldGain + 2 * this.correlation * newGain * oldGain);
    this.tap.setDelay(1 + max(minDelay, this.nextDelay));
    for (let c = 0; c < this.channels; c++) {
      const old = floatAt(samples + <usize>c * rowBytes, frame);
      const sample = old * oldGain + this.tap.read(this.lines[c]) * newGain;
      setFloat(samples + <usize>c * rowBytes, frame, sample * makeup);
    }
  }

  /** Returns the delay from `firstDelay` to `range` more that correlates best with the current segment. */
  private findBestDelay(firstDelay: i32, range: i32): f32 {
    this.downmix(this.template, <i32>this.delay + templateLength, templateLength, true);
    this.downmix(this.region, firstDelay + range + templateLength, range + templateLength, false);
    const templateEnergy = dotProduct(this.template, this.template, templateLength);
    let best = 0;
    let bestCorrelation: f32 = -2;
    let first = 0;
    let last = range;
    for (let step = coarseStep; step > 0; step -= coarseStep - 1) {
      for (let offset = first; offset <= last; offset += step) {
        const correlation = this.correlationAt(offset, templateEnergy);
        if (correlation <= bestCorrelation) continue;
        bestCorrelation = correlation;
        best = offset;
      }
      first = max(0, best - coarseStep + 1);
      last = min(range, best + coarseStep - 1);
    }
    this.correlation = max<f32>(0, bestCorrelation);
    const delay = <f32>(firstDelay + range - best);
    if (best == 0 || best == range) return delay;
    // Parabolic interpolation finds the maximum between two samples.
    const before = this.correlationAt(best - 1, templateEnergy);
    const after = this.correlationAt(best + 1, templateEnergy);
    const curvature = before - 2 * bestCorrelation + after;
    return curvature < 0 ? delay - (0.5 * (before - after)) / curvature : delay;
  }

  /** The normalized cross-correlation with the current segment at an offset. */
  private correlationAt(offset: i32, templateEnergy: f32): f32 {
    const candidate = pointerTo(this.region, offset);
    const energy = sqrt(templateEnergy * dotProduct(candidate, candidate, templateLength)) + 1e-12;
    return dotProduct(candidate, this.template, templateLength) / energy;
  }

  /**
   * Writes the downmix of the channels from `delay` on. Inverted channels are subtracted, so that they don't cancel.
   */
  private downmix(target: usize, delay: i32, count: i32, updatesPolarities: bool): void {
    this.lines[0].read(target, delay, count);
    for (let c = 1; c < this.channels; c++) {
      this.lines[c].read(this.otherChannel, delay, count);
      if (updatesPolarities) this.polarities[c] = polarityBetween(target, this.otherChannel, count);
      addScaled(target, this.otherChannel, this.polarities[c], count);
    }
  }
}
