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
  private lift: UpwardCompressor = new UpwardCompressor(this.rate);
  private limiter: LiveLimiter = new LiveLimiter(this.rate, 2);

  latency(): i32 {
    return lookaheadFrames(this.setting(lookahead), this.rate);
  }

  clear(): void {
    this.lift.restart();
    this.limiter.clear();
  }

  tune(frames: i32): void {
    if (this.lift.amount.isConstantAt(0)) this.lift.restart();
    this.lift.amount.rampTo(clamp(this.value(lowBoost) / 100, 0, 1), frames);
    // The true-peak detector uses up part of the lookahead, which is too short for it at low rates.
    const rest = this.latency() - truePeakDelay;
    if (rest > 0) this.limiter.set(rest, true, true);
    else this.limiter.set(this.latency(), true, false);
    this.limiter.rampTo(
      decibelsToGain(clamp(this.value(inputBoost), 0, 24)),
      decibelsToGain(clamp(this.value(ceiling), -12, 0)),
      clamp(this.value(release), 10, 1000),
      frames,
    );
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    if (!this.lift.amount.isConstantAt(0)) this.lift.process(left, right, frames);
    this.limiter.process(left, right - left, frames);
  }
}
