import { pointerTo } from '../kit/floats';
import { Handover, handoverPiece } from '../kit/handover';
import { longestTime } from '../kit/lookahead';
import { Limiter } from './limiter';

/**
 * A limiter whose look-ahead can change while it plays: a second one fills up unheard, and then the sound fades over
 * to it.
 */
export class LiveLimiter {
  private heard: Limiter;
  private next: Limiter;
  private handover: Handover;
  private restarted: bool = true;
  private lookahead: i32 = 0;
  private linked: bool = true;
  private betweenSamples: bool = false;

  /** It can look ahead for `longestAhead` ms at most. */
  constructor(rate: f32, channels: i32, longestAhead: f32 = longestTime) {
    this.heard = new Limiter(rate, channels, longestAhead);
    this.next = new Limiter(rate, channels, longestAhead);
    this.handover = new Handover(channels, rate);
  }

  /** Starts over from silence, with what is set by the time that samples arrive. */
  restart(): void {
    this.restarted = true;
  }

  set(lookahead: i32, linked: bool, betweenSamples: bool): void {
    this.lookahead = lookahead;
    this.linked = linked;
    this.betweenSamples = betweenSamples;
  }

  /** Moves gain, ceiling and release to new values in `frames` frames, or at once when that is 0. */
  slide(gain: f32, ceiling: f32, release: f32, frames: i32): void {
    this.heard.slide(gain, ceiling, release, frames);
    this.next.slide(gain, ceiling, release, frames);
  }

  /** Processes `frames` frames in place. Channel c starts at `samples + c * stride`. */
  process(samples: usize, stride: usize, frames: i32): void {
    if (this.restarted) {
      this.restarted = false;
      this.handover.cancel();
      this.heard.restart(this.lookahead, this.linked, this.betweenSamples);
    }
    while (frames > 0) {
      const count = min(frames, handoverPiece);
      if (!this.handover.underway && !this.heard.isSetTo(this.lookahead, this.linked, this.betweenSamples)) {
        this.next.restart(this.lookahead, this.linked, this.betweenSamples);
        this.handover.begin(this.next.latency);
      }
      if (this.handover.underway) this.handOver(samples, stride, count);
      else this.heard.process(samples, stride, count);
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  private handOver(samples: usize, stride: usize, count: i32): void {
    const copy = this.handover.copy(samples, stride, count);
    this.heard.process(samples, stride, count);
    this.next.process(copy, this.handover.copyStride, count);
    if (!this.handover.mix(samples, stride, count)) return;
    const heard = this.heard;
    this.heard = this.next;
    this.next = heard;
  }
}
