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
import { StereoEffect, stereoPiece } from './stereo-effect';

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
const widening: f64 = 0.6436;

/**
 * Kind 35: attenuates sibilance by as much as it exceeds the threshold: only its band, like a bell whose edges get
 * half the dB of its centre, or the whole sound. The removed sound and the output add up to the input.
 */
export class DeEsser extends StereoEffect {
  private design: FilterDesign = new FilterDesign(this.rate);
  private ear: Sections = new Sections(2);
  private band: Sections = new Sections(1);
  private detector: StereoDetector = new StereoDetector(this.rate);
  private curve: CompressionCurve = new CompressionCurve();
  private follower: GainSmoother = new GainSmoother(this.rate);
  /** Crossfades to the attenuation of the band alone, and to the removed sibilance as the output. */
  private bandOnly: Ramp = new Ramp(1);
  private takenOnly: Ramp = new Ramp(0);
  private turnedDown: PeakHold = new PeakHold(0);
  /** Copies of both channels to filter. */
  private left: usize = allocateFloats(stereoPiece);
  private right: usize = allocateFloats(stereoPiece);

  clear(): void {
    this.ear.clear();
    this.band.clear();
    this.detector.restart();
    this.follower.restart(0);
    this.turnedDown.restart();
  }

  tune(frames: i32): void {
    this.bandOnly.rampTo(this.onShare(mode), frames);
    this.takenOnly.rampTo(this.onShare(sibilanceOnly), frames);
    const rest = this.slideFrames;
    const middle = clamp(this.setting(frequency), 1000, 16000);
    const reach = clamp(this.setting(bandwidth), 100, 10000) / 2;
    const low: f64 = max<f32>(20, middle - reach);
    const high: f64 = max(1.05 * low, min(min<f64>(20000, 0.48 * this.rate), middle + reach));
    const centre = Math.sqrt(low * high);
    const q = centre / (high - low);
    this.design.bandpass(this.ear.at(0), centre, q * widening, rest);
    this.design.bandpass(this.ear.at(1), centre, q * widening, rest);
    const most = clamp(this.setting(reduction), 0, 40);
    this.design.bandpass(this.band.at(0), centre, q * Math.pow(10, -most / 40), rest);
    this.curve.set(clamp(this.value(threshold), -80, 0), Infinity, knee, clamp(this.value(reduction), 0, 40));
    this.follower.set(attack, release);
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.takeCopy(left, right, frames);
    this.ear.process(this.left, this.right, frames);
    this.detector.measure(this.left, this.right, frames);
    this.follower.process(this.detector.left, this.curve, frames);
    this.turnedDown.add(-floatAt(this.follower.gains, frames - 1));
    toFactors(this.follower.gains, frames);
    this.takeCopy(left, right, frames);
    this.band.process(this.left, this.right, frames);
    this.takeOut(left, this.left, frames);
    this.takeOut(right, this.right, frames);
    this.bandOnly.advance(frames);
    this.takenOnly.advance(frames);
  }

  /** The gain reduction, in negative dB. */
  readout(out: usize): i32 {
    setFloat(out, 0, -this.turnedDown.read());
    return 1;
  }

  private takeCopy(left: usize, right: usize, frames: i32): void {
    copyFloats(this.left, left, frames);
    copyFloats(this.right, right, frames);
  }

  /** Replaces the sibilance of a channel, `band`, by the output of the channel. */
  private takeOut(samples: usize, band: usize, frames: i32): void {
    for (let i = 0; i < frames; i += 4) {
      const place = pointerTo(0, i);
      const whole = v128.load(samples + place);
      const others = f32x4.sub(whole, v128.load(band + place));
      const sibilance = f32x4.sub(whole, f32x4.mul(this.bandOnly.at(i), others));
      const stays = v128.load(this.follower.gains + place);
      const taken = f32x4.sub(sibilance, f32x4.mul(stays, sibilance));
      const rest = f32x4.sub(whole, taken);
      const change = f32x4.mul(this.takenOnly.at(i), f32x4.sub(taken, rest));
      v128.store(band + place, f32x4.add(rest, change));
    }
    copyFloats(samples, band, frames);
  }
}
