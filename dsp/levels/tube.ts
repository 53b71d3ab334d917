import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { onePoleShare } from '../kit/one-pole';
import { Saturation } from '../kit/saturation';
import { levelPiece } from './detector';
import { Ramp } from './ramp';

/** Uneven saturation moves the middle of the wave; what is slower than this comes back to 0. */
const lowestTone: f32 = 10;

/** How uneven it gets at most: there, even overtones are strongest. */
const mostBias: f32 = 0.5;

/**
 * The saturation of one channel's tube. Soft samples pass unchanged and without delay: only what the tube adds to them
 * is worked out, with the care that keeps overtones beyond the sample rate from coming back as wrong tones.
 */
export class Tube {
  private saturation: Saturation = new Saturation();
  private driven: usize = allocateFloats(levelPiece);
  private last: f32 = 0;
  private offset: f32 = 0;
  private offsetShare: f32;

  constructor(rate: f32) {
    this.offsetShare = onePoleShare(lowestTone, rate);
  }

  restart(): void {
    this.saturation.clear();
    this.last = 0;
    this.offset = 0;
  }

  /** Works in place on up to 256 samples, driven into the tube by a factor. `character` goes from 0, even, to 1. */
  process(samples: usize, drive: Ramp, character: f32, count: i32): void {
    const driven = this.driven;
    for (let i = 0; i < count; i += 4) {
      const place = pointerTo(0, i);
      v128.store(driven + place, f32x4.mul(v128.load(samples + place), drive.at(i)));
    }
    this.saturation.apply(driven, count, 1, mostBias * character);
    for (let i = 0; i < count; i += 4) {
      const place = pointerTo(0, i);
      v128.store(driven + place, f32x4.div(v128.load(driven + place), drive.at(i)));
    }
    for (let i = 0; i < count; i++) {
      const sample = floatAt(samples, i);
      // The saturated sample stands for the middle between this one and the last.
      const added = floatAt(driven, i) - (sample + this.last) / 2;
      this.offset += this.offsetShare * (added - this.offset);
      this.last = sample;
      setFloat(samples, i, sample + added - this.offset);
    }
    if (abs(this.offset) < 1e-20) this.offset = 0;
  }
}
