import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { lookaheadFrames } from '../kit/lookahead';
import { truePeakDelay } from '../limiter/limiter';
import { LiveLimiter } from '../limiter/live-limiter';
import { Effect } from './effect';

const ceiling = 0;
const inputBoost = 1;
const lookahead = 2;
const release = 3;
const link = 4;
const truePeak = 5;

/** Kind 30: a lookahead limiter that keeps peaks at or below a ceiling. */
export class HardLimiter extends Effect {
  private limiter: LiveLimiter = new LiveLimiter(this.rate, this.channels);

  latency(): i32 {
    return this.lookahead() + (this.isOn(truePeak) ? truePeakDelay : 0);
  }

  clear(): void {
    this.limiter.clear();
  }

  tune(frames: i32): void {
    this.limiter.set(this.lookahead(), this.isOn(link), this.isOn(truePeak));
    this.limiter.rampTo(
      decibelsToGain(clamp(this.value(inputBoost), -100, 48)),
      decibelsToGain(clamp(this.value(ceiling), -100, 0)),
      clamp(this.value(release), 10, 1000),
      frames,
    );
  }

  render(samples: usize, stride: usize, frames: i32): void {
    this.limiter.process(samples, stride, frames);
  }

  private lookahead(): i32 {
    return lookaheadFrames(this.setting(lookahead), this.rate);
  }
}
