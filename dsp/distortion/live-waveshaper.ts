import { CrossfadedSets, Crossfader } from '../kit/crossfader';
import { allocateFloats } from '../kit/memory';
import { levelCount } from './transfer-curve';
import { Waveshaper } from './waveshaper';

/** A waveshaper whose curves can change during playback. */
export class LiveWaveshaper implements CrossfadedSets {
  /** The output amplitude at each level of both half-waves. Call `updateCurves` after writing them. */
  readonly upper: usize = allocateFloats(levelCount);
  readonly lower: usize = allocateFloats(levelCount);
  private shapers: StaticArray<Waveshaper> = new StaticArray<Waveshaper>(2);
  private crossfader: Crossfader;
  private isOutdated: bool = false;
  /** The set with the latest curves. */
  private latest: i32 = 0;
  private drive: f32 = 1;
  private smoothing: f32 = 0;

  /** `latency` is in frames and must be odd. */
  constructor(
    rate: f32,
    channels: i32,
    private latency: i32,
  ) {
    this.crossfader = new Crossfader(channels, rate);
    for (let set = 0; set < 2; set++) this.shapers[set] = new Waveshaper(rate, channels, latency);
  }

  /** Restarts from silence, with the settings at the time of the next samples. */
  clear(): void {
    this.crossfader.restart();
  }

  updateCurves(): void {
    this.isOutdated = true;
  }

  /** Sets the drive. New curves start with their own drive, since they could be far too loud with the old one. */
  tune(drive: f32, smoothing: f32, frames: i32): void {
    this.drive = drive;
    this.smoothing = smoothing;
    if (!this.isOutdated) this.shapers[this.latest].setTarget(drive, smoothing);
    for (let set = 0; set < 2; set++) this.shapers[set].rampToTarget(frames);
  }

  /** Processes any number of frames in place. */
  process(samples: usize, stride: usize, frames: i32): void {
    this.crossfader.process(this, samples, stride, frames);
  }

  isSetUp(_set: i32): bool {
    return !this.isOutdated;
  }

  restart(set: i32): void {
    this.isOutdated = false;
    this.latest = set;
    this.shapers[set].restart(this.upper, this.lower);
    this.shapers[set].setTarget(this.drive, this.smoothing);
    this.shapers[set].rampToTarget(0);
  }

  settlingFrames(): i32 {
    return this.latency;
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    this.shapers[set].process(samples, stride, frames);
  }
}
