import { copyFloats, floatAt, setFloat } from '../kit/floats';
import { closeInstance, freeInstance, openInstance } from '../kit/memory';
import { Interpolator } from './interpolator';
import { DopplerPath, speedOfSound } from './path';

const distanceVolume = 10;
const directionVolume = 11;
const quality = 12;
const parameterCount = 13;

/** Frames between two positions of the path. Values in between are interpolated. */
const stepFrames: i32 = 32;

/** The distance of each ear from the middle of the head, in metres. */
const earOffset: f64 = 0.0875;

/** The distance below which a source gets no louder, in metres. */
const minDistance: f64 = 1;

/** The attenuation by the head for the averted ear, and for sources behind the listener. */
const headShadow: f64 = 0.9;
const rearShadow: f64 = 0.25;

/** The length of the fade-out of a sound that ends before the range, in seconds. */
const endFade: f64 = 0.005;

/** Renders one channel of a moving source for one ear: -1 is the left one, 1 the right one, 0 both. */
class Doppler {
  private path: DopplerPath;
  private interpolator: Interpolator;
  private referenceDistance: f64;

  constructor(
    samples: usize,
    private length: i32,
    private rate: f64,
    private side: f64,
    private parameters: usize,
  ) {
    this.path = new DopplerPath(parameters);
    const level = min(3, max(0, <i32>floatAt(parameters, quality)));
    // Each quality level doubles the length of the interpolation filter.
    this.interpolator = new Interpolator(samples, length, 4 << level, 50 + 15 * <f64>level);
    this.referenceDistance = Math.max(minDistance, this.path.minListenerDistance);
  }

  render(out: usize): void {
    const end = this.followPath(out, 0, false);
    this.followPath(out, end, true);
  }

  /**
   * Follows the path, and writes the output if `audible`. Returns the source position at the end. Beyond the last
   * sample: the sound ends before the range.
   */
  private followPath(out: usize, end: f64, audible: bool): f64 {
    let position: f64 = 0;
    let pitch = this.path.pitchAt(0);
    let level = this.level();
    let delay = this.earDelay();
    for (let done = 0; done < this.length; done += stepFrames) {
      const nextPitch = this.path.pitchAt((done + stepFrames) / this.rate);
      const nextLevel = this.level();
      const nextDelay = this.earDelay();
      const count = min(stepFrames, this.length - done);
      for (let i = 0; i < count; i++) {
        const part = <f64>i / stepFrames;
        const speed = pitch + part * (nextPitch - pitch);
        if (audible) {
          const earPosition = position - delay - part * (nextDelay - delay);
          const gain = (level + part * (nextLevel - level)) * this.fade(earPosition, end);
          setFloat(out, done + i, <f32>gain * this.interpolator.at(earPosition, speed));
        }
        position += speed;
      }
      pitch = nextPitch;
      level = nextLevel;
      delay = nextDelay;
    }
    return position;
  }

  /** The delay of this ear relative to the middle of the head, in frames. */
  private earDelay(): f64 {
    const distance = Math.hypot(this.path.right - this.side * earOffset, this.path.front);
    return ((distance - this.path.listenerDistance) / speedOfSound) * this.rate;
  }

  private level(): f64 {
    const distance = Math.max(minDistance, this.path.listenerDistance);
    let level: f64 = floatAt(this.parameters, distanceVolume) >= 0.5 ? this.referenceDistance / distance : 1;
    if (floatAt(this.parameters, directionVolume) < 0.5) return level;
    // A source inside the head has no direction.
    const smoothDistance = Math.hypot(this.path.listenerDistance, 4 * earOffset);
    const lateralShare = (this.side * this.path.right) / smoothDistance;
    if (this.side != 0) level *= Math.sqrt((1 + headShadow * lateralShare) / (1 + headShadow));
    return level * (1 - rearShadow * Math.max(0, -this.path.front / smoothDistance));
  }

  private fade(position: f64, end: f64): f64 {
    if (end <= this.length) return 1;
    return Math.min(1, Math.max(0, (this.length - position) / (endFade * this.rate)));
  }
}

/** Applies the Doppler Shifter to one channel and keeps its length. `DopplerPath` reads the parameters. */
export function special_doppler(
  samples: usize,
  length: i32,
  rate: f64,
  side: i32,
  parameters: usize,
  count: i32,
  out: usize,
): void {
  if (count < parameterCount || !openInstance()) return copyFloats(out, samples, length);
  const doppler = new Doppler(samples, length, rate, side, parameters);
  doppler.render(out);
  freeInstance(closeInstance(doppler));
}
