import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { peakOf, setFloat } from '../kit/floats';
import { Gain } from '../kit/gain';
import { Compressor } from '../levels/compressor';
import { StereoDetector } from '../levels/detector';
import { PeakHold } from '../levels/peak-hold';
import { Ramp } from '../levels/ramp';
import { Tube } from '../levels/tube';
import { StereoEffect } from './stereo-effect';

const threshold = 0;
const ratio = 1;
const attack = 2;
const release = 3;
const outputGain = 4;
const drive = 5;
const character = 6;

const knee: f32 = 10;

/** The peak of a tone whose level is unchanged at high drive: -18 dB. Softer ones gain, louder ones lose. */
const referencePeak: f32 = 0.125;

/** The lowest drive, which is inaudible. */
const minDrive: f32 = 0.001;

/** Kind 34: a compressor with a wide knee, followed by a tube stage. */
export class TubeCompressor extends StereoEffect {
  private detector: StereoDetector = new StereoDetector(this.rate);
  private compressor: Compressor = new Compressor(this.rate);
  private drive: Ramp = new Ramp(1);
  private makeup: Ramp = new Ramp(1);
  /** The asymmetry of the tube's curve, from 0 to 1. It shrinks with the drive. */
  private asymmetry: f32 = 0;
  private left: Tube = new Tube(this.rate);
  private right: Tube = new Tube(this.rate);
  private level: Gain = new Gain();
  private output: PeakHold = new PeakHold(0);

  clear(): void {
    this.detector.restart();
    this.compressor.restart();
    this.left.restart();
    this.right.restart();
    this.output.restart();
  }

  tune(frames: i32): void {
    this.compressor.curve.set(clamp(this.value(threshold), -60, 0), clamp(this.value(ratio), 1, 30), knee);
    this.compressor.setTimes(clamp(this.value(attack), 0, 500), clamp(this.value(release), 0, 5000));
    const factor = max(minDrive, decibelsToGain(clamp(this.value(drive), 0, 24)) - 1);
    this.drive.rampTo(factor, frames);
    this.asymmetry = clamp(this.value(character) / 100, 0, 1) * min<f32>(1, factor);
    this.makeup.rampTo(Mathf.sqrt(1 + factor * factor * referencePeak * referencePeak), frames);
    this.level.rampToDecibels(clamp(this.value(outputGain), -30, 30), frames);
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.detector.measure(left, right, frames);
    this.compressor.process(left, right, this.detector, frames);
    this.left.process(left, this.drive, this.makeup, this.asymmetry, frames);
    this.right.process(right, this.drive, this.makeup, this.asymmetry, frames);
    this.drive.advance(frames);
    this.makeup.advance(frames);
    this.level.applyToChannels(left, right - left, 2, frames);
    this.output.add(max(peakOf(left, frames), peakOf(right, frames)));
  }

  /** The input level, the gain reduction in negative dB, and the output level. */
  readout(out: usize): i32 {
    setFloat(out, 0, this.detector.input.read());
    setFloat(out, 1, -this.compressor.reduction.read());
    setFloat(out, 2, 20 * Mathf.log10(max<f32>(1e-10, this.output.read())));
    return 3;
  }
}
