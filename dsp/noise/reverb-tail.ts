import { clearFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Wetness } from './wetness';

/** Reflections within this time belong to the sound; what comes later is its tail. */
const earlySeconds: f32 = 0.05;
const mostFrames = 32;

/** A recording can be so many times as wet as one in which all sound goes through the room. */
const overrating: f32 = 1.7;

const zero = f32x4.splat(0);
/**
 * Of what sounds on, only the part above so many times its tail is remembered: it may be one. With this, a held note is
 * never taken for its own tail, of which it then has a fifth at most.
 */
const doubt = f32x4.splat(4.5);
/** What has fallen to this share of the sound before is remembered whole. */
const fallen = f32x4.splat(0.8);

/**
 * The power that the late reverberation of earlier sound has in each bin: the average of that sound, which the room
 * forgets by 60 dB in its decay time (Habets' statistical model). How much of it comes back, the recording tells itself.
 */
export class ReverbTail {
  /** What the room remembers at each of the last frames, the latest at `latest`. */
  private frames: usize;
  private rowLength: i32;
  private latest: i32 = 0;
  /** What is to be remembered of the last frame. */
  private lasting: usize;
  private wetness: Wetness = new Wetness();

  constructor(largestBins: i32) {
    const rowLength = (largestBins + 3) & ~3;
    this.rowLength = rowLength;
    this.frames = allocateFloats(mostFrames * rowLength);
    this.lasting = allocateFloats(rowLength);
  }

  restart(): void {
    clearFloats(this.frames, mostFrames * this.rowLength);
    clearFloats(this.lasting, this.rowLength);
    this.wetness.restart();
  }

  /** Takes in a frame that begins `seconds` after the last one, and writes the power of the tail that is in it. */
  follow(powers: usize, bins: i32, seconds: f32, decaySeconds: f32, out: usize): void {
    const late = min(mostFrames, max(1, <i32>nearest(earlySeconds / seconds)));
    const decay = max<f32>(decaySeconds, 0.01);
    const forgotten = f32x4.splat(1 - <f32>Math.pow(10, (-6 * seconds) / decay));
    const mostShare = overrating * <f32>Math.pow(10, (-6 * earlySeconds) / decay);
    const before = this.frame(0);
    this.latest = (this.latest + 1) % mostFrames;
    const now = this.frame(0);
    const remembered = this.frame(late - 1);
    const share = f32x4.splat(this.wetness.follow(powers, remembered, seconds, mostShare));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const past = v128.load(before + at);
      const change = f32x4.sub(v128.load(this.lasting + at), past);
      v128.store(now + at, f32x4.add(past, f32x4.mul(forgotten, change)));
      const heard = v128.load(remembered + at);
      const tail = f32x4.mul(share, heard);
      v128.store(out + at, tail);
      // The room may ring for longer than its decay time says: what it still holds then is not forgotten.
      const power = v128.load(powers + at);
      const surplus = f32x4.max(zero, f32x4.sub(power, f32x4.mul(doubt, tail)));
      v128.store(
        this.lasting + at,
        v128.bitselect(power, surplus, f32x4.lt(power, f32x4.mul(fallen, heard))),
      );
    }
  }

  private frame(ago: i32): usize {
    return pointerTo(this.frames, ((this.latest + mostFrames - ago) % mostFrames) * this.rowLength);
  }
}
