import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** A band has an onset if its power grows by this factor within this time, in seconds. */
const minGrowth: f32 = 4;
const growthSeconds: f32 = 0.02;
const maxFrames = 16;

/** The minimum power of a band, relative to the loudest one, whose peak decays by 20 dB/s. */
const minRelativePower: f32 = 1e-4;
const quietPower: f32 = 1e-10;
const peakDecay: f32 = 2;

/**
 * The share of bands with a common onset. Voices stay below `voiceBreadth`, also in a room, and most strokes exceed
 * `percussionBreadth`.
 */
const voiceBreadth: f32 = 0.5;
const percussionBreadth: f32 = 0.55;
const initialBreadth: f32 = 0.3;
/** The speed at which the breadth is learned while all bands have an onset, per second. */
const learningRate: f32 = 10;

/**
 * Distinguishes percussive sound, such as drums and plucked notes, from voices: a stroke has its onset in nearly all
 * bands at once, a syllable in one after another.
 */
export class PercussionDetector {
  /** The power of each band in the last frames. */
  private frames: usize;
  private latest: i32 = 0;
  private loudest: f32 = 0;
  private breadth: f32 = initialBreadth;

  constructor(private bands: i32) {
    this.frames = allocateFloats(maxFrames * bands);
  }

  restart(): void {
    clearFloats(this.frames, maxFrames * this.bands);
    this.loudest = 0;
    this.breadth = initialBreadth;
  }

  /** Adds the power of each band at a frame. Returns the certainty that the sound is percussive, from 0 to 1. */
  update(powers: usize, seconds: f32): f32 {
    const framesBack = min(maxFrames - 1, max(1, <i32>nearest(growthSeconds / seconds)));
    this.latest = (this.latest + 1) % maxFrames;
    const now = this.frame(0);
    const before = this.frame(framesBack);
    const minPower = this.loudest * minRelativePower;
    this.loudest *= <f32>Math.pow(10, -peakDecay * seconds);
    let growing = 0;
    for (let band = 0; band < this.bands; band++) {
      const power = floatAt(powers, band) + quietPower;
      if (power > minPower && power > minGrowth * floatAt(before, band)) growing++;
      setFloat(now, band, power);
      this.loudest = max(this.loudest, power);
    }
    const breadth = <f32>growing / <f32>this.bands;
    this.breadth += min<f32>(1, learningRate * seconds) * breadth * (breadth - this.breadth);
    const certainty = (this.breadth - voiceBreadth) / (percussionBreadth - voiceBreadth);
    return min<f32>(1, max<f32>(0, certainty));
  }

  private frame(framesBack: i32): usize {
    return pointerTo(this.frames, ((this.latest + maxFrames - framesBack) % maxFrames) * this.bands);
  }
}
