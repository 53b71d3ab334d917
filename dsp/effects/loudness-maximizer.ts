import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { lookaheadFrames } from '../kit/lookahead';
import { UpwardCompressor } from '../levels/upward-compressor';
import { truePeakDelay } from '../limiter/limiter';
import { LiveLimiter } from '../limiter/live-limiter';
import { StereoEffect } from './stereo-effect';

const inputBoost = 0;
const ceiling = 1;
const release = 2;
const lookahead = 3;
const lowBoost = 4;

/** Kind 38: upward compression, gain, and a limiter that keeps the true peak at or below a ceiling. */
export class LoudnessMaximizer extends StereoEffect {
  private upwardCompressor: UpwardCompressor = new UpwardCompressor(this.rate);
  private limiter: LiveLimiter = new LiveLimiter(this.rate, 2);

  latency(): i32 {
    return lookaheadFrames(this.setting(lookahead), this.rate);
  }

  clear(): void {
    this.upwardCompressor.restart();
    this.limiter.clear();
  }

  tune(frames: i32): void {
    if (this.upwardCompressor.amount.isConstantAt(0)) this.upwardCompressor.restart();
    this.upwardCompressor.amount.rampTo(clamp(this.value(lowBoost) / 100, 0, 1), frames);
    // The true-peak detector uses up part of the lookahead, which is too short for it at low rates.
    const attackFrames = this.latency() - truePeakDelay;
    if (attackFrames > 0) this.limiter.set(attackFrames, true, true);
    else this.limiter.set(this.latency(), true, false);
    this.limiter.rampTo(
      decibelsToGain(clamp(this.value(inputBoost), 0, 24)),
      decibelsToGain(clamp(this.value(ceiling), -12, 0)),
      clamp(this.value(release), 10, 1000),
      frames,
    );
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    if (!this.upwardCompressor.amount.isConstantAt(0)) this.upwardCompressor.process(left, right, frames);
    this.limiter.process(left, right - left, frames);
  }
}
