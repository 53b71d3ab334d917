import { copyFloats, floatAt, setFloat } from '../kit/floats';
import { closeInstance, freeInstance, openInstance } from '../kit/memory';
import { DopplerPath, speedOfSound } from './path';
import { Reader } from './reader';

const distanceVolume = 10;
const directionVolume = 11;
const quality = 12;
const parameterCount = 13;

/** Frames from one look at the path to the next. */
const stepFrames: i32 = 32;

/** How far each ear is from the middle of the head, in metres. */
const earSide: f64 = 0.0875;

/** Closer than this in metres, a source gets no louder. */
const closest: f64 = 1;

/** How much less the ear that is turned away hears, and how much less both hear from behind. */
const headShadow: f64 = 0.9;
const rearShadow: f64 = 0.25;

/** Sound that ends before the range does fades out over so many seconds. */
const endFade: f64 = 0.005;

/**
 * Renders one channel of a source that moves along its path, as one ear hears it: -1 left, 1 right, 0 both.
 */
class Doppler {
  private path: DopplerPath;
  private reader: Reader;
  private loudest: f64;

  constructor(
    samples: usize,
    private length: i32,
    private rate: f64,
    private side: f64,
    private parameters: usize,
  ) {
    this.path = new DopplerPath(parameters);
    const level = min(3, max(0, <i32>floatAt(parameters, quality)));
    // Each better quality looks twice as far.
    this.reader = new Reader(samples, length, 4 << level, 50 + 15 * <f64>level);
    this.loudest = Math.max(closest, this.path.closest);
  }

  render(out: usize): void {
    const end = this.travel(out, 0, false);
    this.travel(out, end, true);
  }

  /**
   * Goes along the path, and writes what is heard when asked to. Answers which sample is heard at the end; a
   * place beyond the last sample means that the sound ends before the range does.
   */
  private travel(out: usize, end: f64, audible: bool): f64 {
    let place: f64 = 0;
    let pitch = this.path.pitchAt(0);
    let level = this.level();
    let lateness = this.lateness();
    for (let done = 0; done < this.length; done += stepFrames) {
      const nextPitch = this.path.pitchAt((done + stepFrames) / this.rate);
      const nextLevel = this.level();
      const nextLateness = this.lateness();
      const count = min(stepFrames, this.length - done);
      for (let i = 0; i < count; i++) {
        const part = <f64>i / stepFrames;
        const speed = pitch + part * (nextPitch - pitch);
        if (audible) {
          const heard = place - lateness - part * (nextLateness - lateness);
          const gain = (level + part * (nextLevel - level)) * this.fade(heard, end);
          setFloat(out, done + i, <f32>gain * this.reader.at(heard, speed));
        }
        place += speed;
      }
      pitch = nextPitch;
      level = nextLevel;
      lateness = nextLateness;
    }
    return place;
  }

  /** By how many frames sound reaches this ear later than the middle of the head. */
  private lateness(): f64 {
    const way = Math.hypot(this.path.right - this.side * earSide, this.path.front);
    return ((way - this.path.far) / speedOfSound) * this.rate;
  }

  private level(): f64 {
    const far = Math.max(closest, this.path.far);
    let level: f64 = floatAt(this.parameters, distanceVolume) >= 0.5 ? this.loudest / far : 1;
    if (floatAt(this.parameters, directionVolume) < 0.5) return level;
    // A source in the head comes from no side.
    const around = Math.hypot(this.path.far, 4 * earSide);
    const aside = (this.side * this.path.right) / around;
    if (this.side != 0) level *= Math.sqrt((1 + headShadow * aside) / (1 + headShadow));
    return level * (1 - rearShadow * Math.max(0, -this.path.front / around));
  }

  private fade(heard: f64, end: f64): f64 {
    if (end <= this.length) return 1;
    return Math.min(1, Math.max(0, (this.length - heard) / (endFade * this.rate)));
  }
}

/** One channel of the Doppler Shifter, as long as it was: see `DopplerPath` for its parameters. */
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
