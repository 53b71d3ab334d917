import { clamp } from '../kit/clamp';
import { FilterDesign } from '../kit/filter-design';
import { copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Sections } from '../kit/sections';
import { StereoDetector } from '../levels/detector';
import { toFactors } from '../levels/gain-row';
import { GainSmoother } from '../levels/gain-smoother';
import { CompressionCurve } from '../levels/level-curve';
import { PeakHold } from '../levels/peak-hold';
import { Ramp } from '../levels/ramp';
import { maxStereoFrames, StereoEffect } from './stereo-effect';

const mode = 0;
const frequency = 1;
const bandwidth = 2;
const threshold = 3;
const reduction = 4;
const sibilanceOnly = 5;

/** Sibilants are short. In ms. */
const attack: f32 = 1;
const release: f32 = 50;
const knee: f32 = 6;

/** The ratio of the bandwidth of two equal band-passes in series to that of one. */
const seriesBandwidth: f64 = 0.6436;

/**
 * Kind 35: attenuates sibilance by as much as it exceeds the threshold: only its band, like a bell whose edges get
 * half the dB of its centre, or the whole sound. The removed sound and the output add up to the input.
 */
export class DeEsser extends StereoEffect {
  private design: FilterDesign = new FilterDesign(this.rate);
  private sidechainFilter: Sections = new Sections(2);
  private bandFilter: Sections = new Sections(1);
  private detector: StereoDetector = new StereoDetector(this.rate);
  private curve: CompressionCurve = new CompressionCurve();
  private smoother: GainSmoother = new GainSmoother(this.rate);
  /** Crossfades to the attenuation of the band alone, and to the removed sibilance as the output. */
  private bandOnly: Ramp = new Ramp(1);
  private removedOnly: Ramp = new Ramp(0);
  private gainReduction: PeakHold = new PeakHold(0);
  /** Copies of both channels to filter. */
  private left: usize = allocateFloats(maxStereoFrames);
  private right: usize = allocateFloats(maxStereoFrames);

  clear(): void {
    this.sidechainFilter.clear();
    this.bandFilter.clear();
    this.detector.restart();
    this.smoother.restart(0);
    this.gainReduction.restart();
  }

  tune(frames: i32): void {
    this.bandOnly.rampTo(this.switchAmount(mode), frames);
    this.removedOnly.rampTo(this.switchAmount(sibilanceOnly), frames);
    const rampFrames = this.rampFrames;
    const centerFrequency = clamp(this.setting(frequency), 1000, 16000);
    const halfWidth = clamp(this.setting(bandwidth), 100, 10000) / 2;
    const low: f64 = max<f32>(20, centerFrequency - halfWidth);
    const high: f64 = max(1.05 * low, min(min<f64>(20000, 0.48 * this.rate), centerFrequency + halfWidth));
    const center = Math.sqrt(low * high);
    const q = center / (high - low);
    this.design.bandpass(this.sidechainFilter.at(0), center, q * seriesBandwidth, rampFrames);
    this.design.bandpass(this.sidechainFilter.at(1), center, q * seriesBandwidth, rampFrames);
    const maxReduction = clamp(this.setting(reduction), 0, 40);
    this.design.bandpass(this.bandFilter.at(0), center, q * Math.pow(10, -maxReduction / 40), rampFrames);
    this.curve.set(clamp(this.value(threshold), -80, 0), Infinity, knee, clamp(this.value(reduction), 0, 40));
    this.smoother.set(attack, release);
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.copyInput(left, right, frames);
    this.sidechainFilter.process(this.left, this.right, frames);
    this.detector.measure(this.left, this.right, frames);
    this.smoother.process(this.detector.left, this.curve, frames);
    this.gainReduction.add(-floatAt(this.smoother.gains, frames - 1));
    toFactors(this.smoother.gains, frames);
    this.copyInput(left, right, frames);
    this.bandFilter.process(this.left, this.right, frames);
    this.removeSibilance(left, this.left, frames);
    this.removeSibilance(right, this.right, frames);
    this.bandOnly.advance(frames);
    this.removedOnly.advance(frames);
  }

  /** The gain reduction, in negative dB. */
  readout(out: usize): i32 {
    setFloat(out, 0, -this.gainReduction.read());
    return 1;
  }

  private copyInput(left: usize, right: usize, frames: i32): void {
    copyFloats(this.left, left, frames);
    copyFloats(this.right, right, frames);
  }

  /** Replaces the sibilance of a channel, `band`, by the output of the channel. */
  private removeSibilance(samples: usize, band: usize, frames: i32): void {
    for (let i = 0; i < frames; i += 4) {
      const offset = pointerTo(0, i);
      const input = v128.load(samples + offset);
      const others = f32x4.sub(input, v128.load(band + offset));
      const sibilance = f32x4.sub(input, f32x4.mul(this.bandOnly.at(i), others));
      const gains = v128.load(this.smoother.gains + offset);
      const removed = f32x4.sub(sibilance, f32x4.mul(gains, sibilance));
      const output = f32x4.sub(input, removed);
      const change = f32x4.mul(this.removedOnly.at(i), f32x4.sub(removed, output));
      v128.store(band + offset, f32x4.add(output, change));
    }
    copyFloats(samples, band, frames);
  }
}
