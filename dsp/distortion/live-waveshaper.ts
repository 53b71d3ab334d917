import { pointerTo } from '../kit/floats';
import { Handover, handoverPiece } from '../kit/handover';
import { allocateFloats } from '../kit/memory';
import { allLevels } from './transfer-curve';
import { Waveshaper } from './waveshaper';

/** A waveshaper whose curves can change while it plays: the sound fades over to a second one. */
export class LiveWaveshaper {
  /** An output amplitude for each level of either half-wave: write them, and then call `redraw`. */
  readonly upper: usize = allocateFloats(allLevels);
  readonly lower: usize = allocateFloats(allLevels);
  private heard: Waveshaper;
  private next: Waveshaper;
  private handover: Handover;
  private redrawn: bool = true;
  private restarted: bool = true;

  /** Lags by `latency` frames, which must be odd. */
  constructor(
    rate: f32,
    channels: i32,
    private latency: i32,
  ) {
    this.heard = new Waveshaper(rate, channels, latency);
    this.next = new Waveshaper(rate, channels, latency);
    this.handover = new Handover(channels, rate);
  }

  /** Starts over from silence, with what is set by the time that samples arrive. */
  restart(): void {
    this.restarted = true;
  }

  redraw(): void {
    this.redrawn = true;
  }

  tune(drive: f32, smoothing: f32, frames: i32): void {
    this.heard.tune(drive, smoothing, frames);
    this.next.tune(drive, smoothing, frames);
  }

  /** Changes any number of frames in place. */
  process(samples: usize, stride: usize, frames: i32): void {
    if (this.restarted) {
      this.restarted = false;
      this.redrawn = false;
      this.handover.cancel();
      this.heard.restart(this.upper, this.lower);
    }
    while (frames > 0) {
      if (this.redrawn && !this.handover.underway) {
        this.redrawn = false;
        this.next.restart(this.upper, this.lower);
        this.handover.begin(this.latency);
      }
      const count = this.handover.underway ? min(frames, handoverPiece) : frames;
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
