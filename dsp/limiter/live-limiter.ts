import { CrossfadedSets, Crossfader } from '../kit/crossfader';
import { maxLookahead } from '../kit/lookahead';
import { Limiter, truePeakDelay } from './limiter';

/** A limiter whose lookahead can change during playback. */
export class LiveLimiter implements CrossfadedSets {
  private limiters: StaticArray<Limiter> = new StaticArray<Limiter>(2);
  private handover: Crossfader;
  private lookahead: i32 = 0;
  private linked: bool = true;
  private betweenSamples: bool = false;

  /** `longestAhead` is the longest lookahead, in ms. */
  constructor(rate: f32, channels: i32, longestAhead: f32 = maxLookahead) {
    this.handover = new Crossfader(channels, rate);
    for (let set = 0; set < 2; set++) this.limiters[set] = new Limiter(rate, channels, longestAhead);
  }

  /** Restarts from silence with the next samples, and the settings of that moment. */
  clear(): void {
    this.handover.restart();
  }

  set(lookahead: i32, linked: bool, betweenSamples: bool): void {
    this.lookahead = lookahead;
    this.linked = linked;
    this.betweenSamples = betweenSamples;
  }

  /** Ramps gain, ceiling and release to new values in `frames` frames, or sets them at once if that is 0. */
  slide(gain: f32, ceiling: f32, release: f32, frames: i32): void {
    for (let set = 0; set < 2; set++) this.limiters[set].slide(gain, ceiling, release, frames);
  }

  /** Processes `frames` frames in place. Channel c starts at `samples + c * stride`. */
  process(samples: usize, stride: usize, frames: i32): void {
    this.handover.process(this, samples, stride, frames);
  }

  isSetUp(set: i32): bool {
    return this.limiters[set].isSetTo(this.lookahead, this.linked, this.betweenSamples);
  }

  restart(set: i32): void {
    this.limiters[set].restart(this.lookahead, this.linked, this.betweenSamples);
  }

  latencyFrames(): i32 {
    return this.lookahead + (this.betweenSamples ? truePeakDelay : 0);
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    this.limiters[set].process(samples, stride, frames);
  }
}
