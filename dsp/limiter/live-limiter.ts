import { copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Limiter, limiterPiece } from './limiter';

const fadeSeconds: f32 = 0.02;

/**
 * A limiter whose look-ahead can change while it plays: a second one fills up unheard, and then the sound fades over
 * to it.
 */
export class LiveLimiter {
  private heard: Limiter;
  private next: Limiter;
  /** Frames since the next limiter took over the input; -1 while the one that is heard is set right. */
  private elapsed: i32 = -1;
  private restarted: bool = true;
  private lookahead: i32 = 0;
  private linked: bool = true;
  private betweenSamples: bool = false;
  /** What the next limiter works on, a piece for each channel. */
  private copies: usize;
  private fadeFrames: f32;

  constructor(
    rate: f32,
    private channels: i32,
  ) {
    this.heard = new Limiter(rate, channels);
    this.next = new Limiter(rate, channels);
    this.copies = allocateFloats(channels * limiterPiece);
    this.fadeFrames = max<f32>(1, rate * fadeSeconds);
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
      this.elapsed = -1;
      this.heard.restart(this.lookahead, this.linked, this.betweenSamples);
    }
    while (frames > 0) {
      const count = min(frames, limiterPiece);
      if (this.elapsed < 0 && !this.heard.isSetTo(this.lookahead, this.linked, this.betweenSamples)) {
        this.elapsed = 0;
        this.next.restart(this.lookahead, this.linked, this.betweenSamples);
      }
      if (this.elapsed < 0) this.heard.process(samples, stride, count);
      else this.handOver(samples, stride, count);
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  private handOver(samples: usize, stride: usize, count: i32): void {
    const copyStride = pointerTo(0, limiterPiece);
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      copyFloats(this.copies + channel * copyStride, samples + channel * stride, count);
    }
    this.heard.process(samples, stride, count);
    this.next.process(this.copies, copyStride, count);
    const waited = this.elapsed - this.next.latency;
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      const copy = this.copies + channel * copyStride;
      const mixed = samples + channel * stride;
      for (let i = 0; i < count; i++) {
        const share = min<f32>(1, max<f32>(0, <f32>(waited + i) / this.fadeFrames));
        setFloat(mixed, i, floatAt(mixed, i) + share * (floatAt(copy, i) - floatAt(mixed, i)));
      }
    }
    this.elapsed += count;
    if (<f32>(waited + count) < this.fadeFrames) return;
    const heard = this.heard;
    this.heard = this.next;
    this.next = heard;
    this.elapsed = -1;
  }
}
