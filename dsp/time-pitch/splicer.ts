import { DelayLine } from '../kit/delay-line';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { MovingTap } from '../kit/moving-tap';
import { addSigned, productOf, signBetween } from './likeness';

/** The part of the distance within which the next piece may begin, to meet the sound where it is most alike. */
const choice: f32 = 0.5;

/** Samples that are compared for that, and how far apart the places are that are tried first. */
const compared = 96;
const stride = 4;

/** The shortest delay of a piece. */
const shortest: f32 = 2;

/** Frames by which pieces that move so far lie behind on average. Halves are rounded up, as effect definitions do. */
export function spliceLatency(distance: f32): i32 {
  return <i32>Math.round(shortest + distance / 2);
}

/**
 * Shifts the pitch by reading the latest sound faster or slower than it arrives. Before it runs out of sound, or falls
 * too far behind, the next piece fades in.
 */
export class Splicer {
  private lines: StaticArray<DelayLine>;
  private tap: MovingTap = new MovingTap();
  private pattern: usize = allocateFloats(compared);
  private sounds: usize;
  private side: usize;
  /** How far a piece may move before the next one takes over. */
  distance: f32 = 0;
  /** How far behind the piece that is heard lies, and the one that fades in. */
  private delay: f32 = 0;
  private nextDelay: f32 = 0;
  /** How far the next piece has faded in, from 0 to 1; -1 while there is none. */
  private share: f32 = -1;
  private pace: f32 = 0;
  private likeness: f32 = 0;
  /** With what sign each channel adds to those before it. */
  private signs: StaticArray<f32>;

  constructor(
    private channels: i32,
    longest: i32,
  ) {
    this.lines = new StaticArray<DelayLine>(channels);
    this.signs = new StaticArray<f32>(channels);
    for (let i = 0; i < channels; i++) this.lines[i] = new DelayLine(longest + compared + 32);
    this.sounds = allocateFloats(longest + compared);
    this.side = allocateFloats(longest + compared);
  }

  /** Starts over from silence. */
  restart(distance: f32): void {
    this.distance = distance;
    this.delay = this.middle;
    this.share = -1;
    for (let i = 0; i < this.channels; i++) this.lines[i].clear();
  }

  /** Processes sound in place. Each piece shares the part `overlap` with the next. */
  process(samples: usize, rowBytes: usize, count: i32, ratio: f32, overlap: f32): void {
    const drift: f32 = 1 - ratio;
    const fade = (overlap * this.distance) / max<f32>(1, 2 * abs(drift));
    for (let i = 0; i < count; i++) {
      for (let c = 0; c < this.channels; c++) {
        this.lines[c].push(floatAt(samples + <usize>c * rowBytes, i));
      }
      if (this.share < 0) this.plan(drift, max<f32>(8, fade));
      this.read(samples, rowBytes, i);
      this.delay += drift;
      if (this.share < 0) continue;
      this.nextDelay += drift;
      this.share += this.pace;
      if (this.share < 1) continue;
      this.delay = this.nextDelay;
      this.share = -1;
    }
  }

  private get middle(): f32 {
    return <f32>spliceLatency(this.distance);
  }

  /** Begins the next piece when it is time. */
  private plan(drift: f32, fade: f32): void {
    if (drift == 0) {
      if (this.delay == this.middle) return;
      this.nextDelay = this.findLike(<i32>this.middle, 0);
    } else {
      const room = drift < 0 ? this.delay - shortest : shortest + this.distance - this.delay;
      if (room > abs(drift) * fade) return;
      const range = <i32>(choice * this.distance);
      const first = <i32>shortest + (drift < 0 ? <i32>this.distance - range : 0);
      // Both pieces keep the same place between two samples.
      this.nextDelay = this.findLike(first, range) + this.delay - floor(this.delay);
    }
    this.share = 0;
    this.pace = 1 / fade;
  }

  private read(samples: usize, rowBytes: usize, frame: i32): void {
    this.tap.aim(1 + max(shortest, this.delay));
    for (let c = 0; c < this.channels; c++) {
      setFloat(samples + <usize>c * rowBytes, frame, this.tap.read(this.lines[c]));
    }
    if (this.share < 0) return;
    const share = this.share * this.share * (3 - 2 * this.share);
    const rest: f32 = 1 - share;
    // Pieces that are not alike would be too quiet half-way.
    const level: f32 = 1 / sqrt(share * share + rest * rest + 2 * this.likeness * share * rest);
    this.tap.aim(1 + max(shortest, this.nextDelay));
    for (let c = 0; c < this.channels; c++) {
      const old = floatAt(samples + <usize>c * rowBytes, frame);
      const sample = old * rest + this.tap.read(this.lines[c]) * share;
      setFloat(samples + <usize>c * rowBytes, frame, sample * level);
    }
  }

  /** The delay from `nearestDelay` on, `range` further at most, at which the sound is most like what is heard. */
  private findLike(nearestDelay: i32, range: i32): f32 {
    this.sum(this.pattern, <i32>this.delay + compared, compared, true);
    this.sum(this.sounds, nearestDelay + range + compared, range + compared, false);
    const own = productOf(this.pattern, this.pattern, compared);
    let best = 0;
    let most: f32 = -2;
    let first = 0;
    let last = range;
    for (let step = stride; step > 0; step -= stride - 1) {
      for (let offset = first; offset <= last; offset += step) {
        const likeness = this.likenessAt(offset, own);
        if (likeness <= most) continue;
        most = likeness;
        best = offset;
      }
      first = max(0, best - stride + 1);
      last = min(range, best + stride - 1);
    }
    this.likeness = max<f32>(0, most);
    const delay = <f32>(nearestDelay + range - best);
    if (best == 0 || best == range) return delay;
    // The true maximum lies between two samples, where a parabola through three likenesses has its top.
    const before = this.likenessAt(best - 1, own);
    const after = this.likenessAt(best + 1, own);
    const bend = before - 2 * most + after;
    return bend < 0 ? delay - (0.5 * (before - after)) / bend : delay;
  }

  /** How much the sound at an offset is like what is heard, whose power is `own`: 1 at most. */
  private likenessAt(offset: i32, own: f32): f32 {
    const sounds = pointerTo(this.sounds, offset);
    const size = sqrt(own * productOf(sounds, sounds, compared)) + 1e-12;
    return productOf(sounds, this.pattern, compared) / size;
  }

  /** Writes the sum of the channels from `delay` back on, with the signs between them that hold or are found anew. */
  private sum(target: usize, delay: i32, count: i32, findsSigns: bool): void {
    this.lines[0].read(target, delay, count);
    for (let c = 1; c < this.channels; c++) {
      this.lines[c].read(this.side, delay, count);
      if (findsSigns) this.signs[c] = signBetween(target, this.side, count);
      addSigned(target, this.side, this.signs[c], count);
    }
  }
}
