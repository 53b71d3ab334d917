import { clamp } from '../kit/clamp';
import { Compressor } from '../levels/compressor';
import { StereoDetector } from '../levels/detector';
import { StereoEffect } from './stereo-effect';

const threshold = 0;
const ratio = 1;
const attack = 2;
const release = 3;
const outputGain = 4;
const knee = 5;
const detection = 6;
const link = 7;

/** Kind 31: a compressor with peak or RMS detection. */
export class SingleBandCompressor extends StereoEffect {
  private detector: StereoDetector = new StereoDetector(this.rate);
  private compressor: Compressor = new Compressor(this.rate);

  clear(): void {
    this.detector.restart();
    this.compressor.restart();
  }

  tune(frames: i32): void {
    const compressor = this.compressor;
    compressor.curve.set(
      clamp(this.value(threshold), -60, 0),
      clamp(this.value(ratio), 1, 30),
      clamp(this.value(knee), 0, 24),
    );
    compressor.setTimes(clamp(this.value(attack), 0, 500), clamp(this.value(release), 0, 5000));
    compressor.makeup.rampTo(clamp(this.value(outputGain), -30, 30), frames);
    this.detector.set(this.switchAmount(detection), this.switchAmount(link));
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.detector.measure(left, right, frames);
    this.compressor.process(left, right, this.detector, frames);
  }
}
