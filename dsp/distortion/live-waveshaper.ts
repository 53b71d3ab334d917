import { Handover, TwoSets } from '../kit/handover';
import { allocateFloats } from '../kit/memory';
import { allLevels } from './transfer-curve';
import { Waveshaper } from './waveshaper';

/** A waveshaper whose curves can change while it plays. */
export class LiveWaveshaper implements TwoSets {
  /** An output amplitude for each level of either half-wave: write them, and then call `redraw`. */
  readonly upper: usize = allocateFloats(allLevels);
  readonly lower: usize = allocateFloats(allLevels);
  private shapers: StaticArray<Waveshaper> = new StaticArray<Waveshaper>(2);
  private handover: Handover;
  private redrawn: bool = false;
  /** The set that has the curves drawn last. */
  private latest: i32 = 0;
  private drive: f32 = 1;
  private smoothing: f32 = 0;

  /** Lags by `latency` frames, which must be odd. */
  constructor(
    rate: f32,
    channels: i32,
    private latency: i32,
  ) {
    this.handover = new Handover(channels, rate);
    for (let set = 0; set < 2; set++) this.shapers[set] = new Waveshaper(rate, channels, latency);
  }

  /** Starts over from silence, with what is set by the time that samples arrive. */
  clear(): void {
    this.handover.restart();
  }

  redraw(): void {
    this.redrawn = true;
  }

  /** New curves are heard with their own drive from the start: with that of the old ones they could be far too loud. */
  tune(drive: f32, smoothing: f32, frames: i32): void {
    this.drive = drive;
    this.smoothing = smoothing;
    if (!this.redrawn) this.shapers[this.latest].aim(drive, smoothing);
    for (let set = 0; set < 2; set++) this.shapers[set].slide(frames);
  }

  /** Changes any number of frames in place. */
  process(samples: usize, stride: usize, frames: i32): void {
    this.handover.process(this, samples, stride, frames);
  }

  isSetUp(_set: i32): bool {
    return !this.redrawn;
  }

  restart(set: i32): void {
    this.redrawn = false;
    this.latest = set;
    this.shapers[set].restart(this.upper, this.lower);
    this.shapers[set].aim(this.drive, this.smoothing);
    this.shapers[set].slide(0);
  }

  fillingTime(): i32 {
    return this.latency;
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    this.shapers[set].process(samples, stride, frames);
  }
}
