import { ease } from './ease';
import { copyFloats, floatAt, pointerTo, setFloat } from './floats';
import { allocateFloats } from './memory';

const fadeSeconds: f32 = 0.02;

/** The longest piece that both sets process at a time. */
const piece = 256;

/** What there are two sets of, 0 and 1, to change what neither can change while it runs, such as how far it lags. */
export interface TwoSets {
  /** Whether a set runs as is asked for now. */
  isSetUp(set: i32): bool;
  /** Starts a set over from silence, as is asked for now. */
  restart(set: i32): void;
  /** After how many samples a set that starts from silence sounds as it should. */
  fillingTime(): i32;
  /** Processes sound in place with one of the sets. Channel c starts at `samples + c * stride`. */
  run(set: i32, samples: usize, stride: usize, frames: i32): void;
}

/** Lets one of two sets be heard. When something else is asked for, the other one fills up unheard and then fades in. */
export class Handover {
  private heard: i32 = 0;
  private restarted: bool = true;
  /** Samples since the other set began to hear the input as well; -1 while it rests. */
  private elapsed: i32 = -1;
  private lag: i32 = 0;
  private copies: usize;
  private copyStride: usize = pointerTo(0, piece);
  private fadeFrames: f32;

  constructor(
    private channels: i32,
    rate: f32,
  ) {
    this.copies = allocateFloats(channels * piece);
    this.fadeFrames = max<f32>(1, rate * fadeSeconds);
  }

  /** Starts over from silence, with what is asked for by the time that samples arrive. */
  restart(): void {
    this.restarted = true;
  }

  /** Processes any number of frames in place. */
  process(sets: TwoSets, samples: usize, stride: usize, frames: i32): void {
    if (this.restarted) {
      this.restarted = false;
      this.elapsed = -1;
      sets.restart(this.heard);
    }
    while (frames > 0) {
      if (this.elapsed < 0 && !sets.isSetUp(this.heard)) {
        sets.restart(1 - this.heard);
        this.elapsed = 0;
        this.lag = sets.fillingTime();
      }
      const count = this.elapsed < 0 ? frames : min(frames, piece);
      if (this.elapsed < 0) sets.run(this.heard, samples, stride, count);
      else this.runBoth(sets, samples, stride, count);
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  private runBoth(sets: TwoSets, samples: usize, stride: usize, count: i32): void {
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      copyFloats(this.copies + channel * this.copyStride, samples + channel * stride, count);
    }
    sets.run(this.heard, samples, stride, count);
    sets.run(1 - this.heard, this.copies, this.copyStride, count);
    const waited = this.elapsed - this.lag;
    this.elapsed += count;
    if (waited + count > 0) this.mix(samples, stride, count, waited);
    if (<f32>(waited + count) < this.fadeFrames) return;
    this.heard = 1 - this.heard;
    this.elapsed = -1;
  }

  /** Fades the other set in, which was complete `waited` samples ago. */
  private mix(samples: usize, stride: usize, count: i32, waited: i32): void {
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      const copy = this.copies + channel * this.copyStride;
      const mixed = samples + channel * stride;
      for (let i = 0; i < count; i++) {
        const share = ease(min<f32>(1, max<f32>(0, <f32>(waited + i) / this.fadeFrames)));
        setFloat(mixed, i, floatAt(mixed, i) + share * (floatAt(copy, i) - floatAt(mixed, i)));
      }
    }
  }
}
