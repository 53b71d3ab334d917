import { copyFloats, floatAt, pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';
import { smoothstep } from './smoothstep';

const fadeSeconds: f32 = 0.02;

/** The longest block that both sets process at a time. */
const maxFrames = 256;

/** Two sets of processors, 0 and 1, for settings that can't change while one runs, such as its latency. */
export interface CrossfadedSets {
  /** Whether a set runs with the current settings. */
  isSetUp(set: i32): bool;
  /** Restarts a set from silence with the current settings. */
  restart(set: i32): void;
  /** The settling time: the number of samples until the output of a restarted set is complete. */
  settlingFrames(): i32;
  /** Processes sound in place with one of the sets. Channel c starts at `samples + c * stride`. */
  run(set: i32, samples: usize, stride: usize, frames: i32): void;
}

/** Crossfades between two sets of processors when settings change, once the restarted one has filled up. */
export class Crossfader {
  private active: i32 = 0;
  private restarted: bool = true;
  /** Samples since the other set was restarted. -1: it is idle. */
  private elapsed: i32 = -1;
  private settling: i32 = 0;
  private copies: usize;
  private copyStride: usize = pointerTo(0, maxFrames);
  private fadeFrames: f32;

  constructor(
    private channels: i32,
    rate: f32,
  ) {
    this.copies = allocateFloats(channels * maxFrames);
    this.fadeFrames = max<f32>(1, rate * fadeSeconds);
  }

  /** Restarts from silence with the next samples, and the settings of that moment. */
  restart(): void {
    this.restarted = true;
  }

  /** Processes any number of frames in place. */
  process(sets: CrossfadedSets, samples: usize, stride: usize, frames: i32): void {
    if (this.restarted) {
      this.restarted = false;
      this.elapsed = -1;
      sets.restart(this.active);
    }
    while (frames > 0) {
      if (this.elapsed < 0 && !sets.isSetUp(this.active)) {
        sets.restart(1 - this.active);
        this.elapsed = 0;
        this.settling = sets.settlingFrames();
      }
      const count = this.elapsed < 0 ? frames : min(frames, maxFrames);
      if (this.elapsed < 0) sets.run(this.active, samples, stride, count);
      else this.runBoth(sets, samples, stride, count);
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  private runBoth(sets: CrossfadedSets, samples: usize, stride: usize, count: i32): void {
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      copyFloats(this.copies + channel * this.copyStride, samples + channel * stride, count);
    }
    sets.run(this.active, samples, stride, count);
    sets.run(1 - this.active, this.copies, this.copyStride, count);
    const waited = this.elapsed - this.settling;
    this.elapsed += count;
    if (waited + count > 0) this.mix(samples, stride, count, waited);
    if (<f32>(waited + count) < this.fadeFrames) return;
    this.active = 1 - this.active;
    this.elapsed = -1;
  }

  /** Crossfades to the other set, which has been complete for `waited` samples. */
  private mix(samples: usize, stride: usize, count: i32, waited: i32): void {
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      const copy = this.copies + channel * this.copyStride;
      const mixed = samples + channel * stride;
      for (let i = 0; i < count; i++) {
        const gain = smoothstep(min<f32>(1, max<f32>(0, <f32>(waited + i) / this.fadeFrames)));
        setFloat(mixed, i, floatAt(mixed, i) + gain * (floatAt(copy, i) - floatAt(mixed, i)));
      }
    }
  }
}
