import { CrossfadedSets, Crossfader } from '../kit/crossfader';
import { maxLookahead } from '../kit/lookahead';
import { Limiter, truePeakDelay } from './limiter';

/** A limiter whose lookahead can change during playback. */
export class LiveLimiter implements CrossfadedSets {
  private limiters: StaticArray<Limiter> = new StaticArray<Limiter>(2);
  private crossfader: Crossfader;
  private lookahead: i32 = 0;
  private linked: bool = true;
  private limitsTruePeaks: bool = false;

  /** `maxTime` is the longest lookahead, in ms. */
  constructor(rate: f32, channels: i32, maxTime: f32 = maxLookahead) {
    this.crossfader = new Crossfader(channels, rate);
    for (let set = 0; set < 2; set++) this.limiters[set] = new Limiter(rate, channels, maxTime);
  }

  /** Restarts from silence with the next samples, and the settings of that moment. */
  clear(): void {
    this.crossfader.restart();
  }

  set(lookahead: i32, linked: bool, limitsTruePeaks: bool): void {
    this.lookahead = lookahead;
    this.linked = linked;
    this.limitsTruePeaks = limitsTruePeaks;
  }

  /** Ramps gain, ceiling and release to new values in `frames` frames, or sets them at once if that is 0. */
  rampTo(gain: f32, ceiling: f32, release: f32, frames: i32): void {
    for (let set = 0; set < 2; set++) this.limiters[set].rampTo(gain, ceiling, release, frames);
  }

  /** Processes `frames` frames in place. Channel c starts at `samples + c * stride`. */
  process(samples: usize, stride: usize, frames: i32): void {
    this.crossfader.process(this, samples, stride, frames);
  }

  isSetUp(set: i32): bool {
    return this.limiters[set].isSetTo(this.lookahead, this.linked, this.limitsTruePeaks);
  }

  restart(set: i32): void {
    this.limiters[set].restart(this.lookahead, this.linked, this.limitsTruePeaks);
  }

  settlingFrames(): i32 {
    return this.lookahead + (this.limitsTruePeaks ? truePeakDelay : 0);
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    this.limiters[set].process(samples, stride, frames);
  }
}
