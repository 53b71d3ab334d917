import { clearFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';

/** Reflections within this time belong to the sound; what comes later is its tail. */
const earlySeconds: f32 = 0.05;
const mostFrames = 32;

/** How much of the sound's power a room gives back, and how far the tail is overrated to reach its peaks. */
const roomShare: f32 = 0.25;
const overrating: f32 = 1.2;

/** At most this much of the power of a held note counts as tail: with a little more, the note would be taken for one. */
const heldShare: f32 = 0.2;

/** The time over which powers are evened out before they ring on. */
const evenSeconds: f32 = 0.015;

/**
 * The power that the late reverberation of earlier sound has in each bin, told from the room's decay time alone: every
 * frame leaves a share of its power in the room, which falls by 60 dB in that time (Habets' statistical model).
 */
export class ReverbTail {
  /** What rings in the room at each of the last frames, the latest at `latest`. */
  private frames: usize;
  private rowLength: i32;
  private latest: i32 = 0;
  private powers: usize;

  constructor(largestBins: i32) {
    const rowLength = (largestBins + 3) & ~3;
    this.rowLength = rowLength;
    this.frames = allocateFloats(mostFrames * rowLength);
    this.powers = allocateFloats(rowLength);
  }

  restart(): void {
    clearFloats(this.frames, mostFrames * this.rowLength);
    clearFloats(this.powers, this.rowLength);
  }

  /** Takes in a frame that begins `seconds` after the last one, and writes the power of the tail that is in it. */
  follow(powers: usize, bins: i32, seconds: f32, decaySeconds: f32, out: usize): void {
    const late = min(mostFrames, max(1, <i32>nearest(earlySeconds / seconds)));
    const kept = <f32>Math.pow(10, (-6 * seconds) / max<f32>(decaySeconds, 0.01));
    const lateShare = overrating * <f32>Math.pow(kept, late - 1);
    // A held note would fill a room of a long decay time with ever more of its power.
    const excess = kept * (lateShare - heldShare);
    const share = excess > 0 ? min(roomShare, (heldShare * (1 - kept)) / excess) : roomShare;
    const ringing = f32x4.splat(kept * (1 - share));
    const joining = f32x4.splat(kept * share);
    const past = f32x4.splat(<f32>Math.pow(0.5, seconds / (evenSeconds * <f32>Math.LN2)));
    const fall = f32x4.splat(lateShare);
    const before = this.frame(0);
    this.latest = (this.latest + 1) % mostFrames;
    const now = this.frame(0);
    const heard = this.frame(late - 1);
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const even = v128.load(this.powers + at);
      const ring = f32x4.add(f32x4.mul(ringing, v128.load(before + at)), f32x4.mul(joining, even));
      v128.store(now + at, ring);
      const power = v128.load(powers + at);
      v128.store(this.powers + at, f32x4.add(power, f32x4.mul(past, f32x4.sub(even, power))));
      v128.store(out + at, f32x4.mul(fall, v128.load(heard + at)));
    }
  }

  private frame(ago: i32): usize {
    return pointerTo(this.frames, ((this.latest + mostFrames - ago) % mostFrames) * this.rowLength);
  }
}
