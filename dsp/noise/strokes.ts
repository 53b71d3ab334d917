import { clearFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** A band has an onset if its power grows by this factor within this time, in seconds. */
const leastGrowth: f32 = 4;
const growingSeconds: f32 = 0.02;
const mostFrames = 16;

/** The least power of a band, as a share of the loudest one's, whose peak decays by 20 dB/s. */
const quietest: f32 = 1e-4;
const quietPower: f32 = 1e-10;
const fading: f32 = 2;

/**
 * The share of bands with a common onset: voices stay below the first, also in a room, most strokes exceed the second.
 */
const breadthOfVoices: f32 = 0.5;
const breadthOfStrokes: f32 = 0.55;
const usualBreadth: f32 = 0.3;
/** How fast that is learned while all bands set in, a second. */
const pace: f32 = 10;

/**
 * Tells transients, such as drums and plucked notes, from voices: a stroke sets in in nearly all bands at once, a
 * syllable in one after another.
 */
export class Strokes {
  /** The power of each band in the last frames. */
  private frames: usize;
  private latest: i32 = 0;
  private loudest: f32 = 0;
  private breadth: f32 = usualBreadth;

  constructor(private bands: i32) {
    this.frames = allocateFloats(mostFrames * bands);
  }

  restart(): void {
    clearFloats(this.frames, mostFrames * this.bands);
    this.loudest = 0;
    this.breadth = usualBreadth;
  }

  /** Takes in the power of each band at a frame, and returns how surely the sound consists of strokes, from 0 to 1. */
  follow(powers: usize, seconds: f32): f32 {
    const ago = min(mostFrames - 1, max(1, <i32>nearest(growingSeconds / seconds)));
    this.latest = (this.latest + 1) % mostFrames;
    const now = this.frame(0);
    const before = this.frame(ago);
    const least = this.loudest * quietest;
    this.loudest *= <f32>Math.pow(10, -fading * seconds);
    let growing = 0;
    for (let band = 0; band < this.bands; band++) {
      const power = floatAt(powers, band) + quietPower;
      if (power > least && power > leastGrowth * floatAt(before, band)) growing++;
      setFloat(now, band, power);
      this.loudest = max(this.loudest, power);
    }
    const share = <f32>growing / <f32>this.bands;
    this.breadth += min<f32>(1, pace * seconds) * share * (share - this.breadth);
    const sureness = (this.breadth - breadthOfVoices) / (breadthOfStrokes - breadthOfVoices);
    return min<f32>(1, max<f32>(0, sureness));
  }

  private frame(ago: i32): usize {
    return pointerTo(this.frames, ((this.latest + mostFrames - ago) % mostFrames) * this.bands);
  }
}
