import { clearFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { ReverbEstimator } from './reverb-estimator';

/**
 * Earlier reflections stay, later ones are the tail. Lower: dry drums lose their decay. Higher: less tail is removed.
 */
const earlySeconds: f32 = 0.05;
const maxFrames = 32;

/**
 * The strongest tail, as a multiple of the model's for sound without a direct part. Heuristic. Lower: more of the tail
 * stays. Higher: dry music is damaged.
 */
const maxTailRatio: f32 = 1.7;

const zero = f32x4.splat(0);
/**
 * Only power above this multiple of the estimated tail feeds the model: the rest may be tail itself. So the tail of a
 * held note has at most a fifth of its power. Lower: more of dry music is lost.
 */
const tailMargin = f32x4.splat(4.5);
/** Below this share of the earlier sound, all power feeds the model. Higher: more of dry music is lost. */
const decayedRatio = f32x4.splat(0.8);

/**
 * Estimates the power of the late reverberation in each bin: a running average of the earlier sound that decays by 60
 * dB in the decay time (Habets' statistical model), times a share that `ReverbEstimator` finds.
 */
export class ReverbTail {
  /** The running average at each of the last frames, a ring buffer with the newest at `latest`. */
  private frames: usize;
  private rowLength: i32;
  private latest: i32 = 0;
  /** The power of the last frame that feeds the average. */
  private input: usize;
  private estimator: ReverbEstimator = new ReverbEstimator();

  constructor(maxBins: i32) {
    const rowLength = (maxBins + 3) & ~3;
    this.rowLength = rowLength;
    this.frames = allocateFloats(maxFrames * rowLength);
    this.input = allocateFloats(rowLength);
  }

  restart(): void {
    clearFloats(this.frames, maxFrames * this.rowLength);
    clearFloats(this.input, this.rowLength);
    this.estimator.restart();
  }

  /** Writes the power of the tail in a frame. `seconds` is the hop. */
  update(powers: usize, bins: i32, seconds: f32, decaySeconds: f32, out: usize): void {
    const late = min(maxFrames, max(1, <i32>nearest(earlySeconds / seconds)));
    const decay = max<f32>(decaySeconds, 0.01);
    const smoothing = f32x4.splat(1 - <f32>Math.pow(10, (-6 * seconds) / decay));
    const maxShare = maxTailRatio * <f32>Math.pow(10, (-6 * earlySeconds) / decay);
    const before = this.frame(0);
    this.latest = (this.latest + 1) % maxFrames;
    const now = this.frame(0);
    const average = this.frame(late - 1);
    const share = f32x4.splat(this.estimator.update(powers, average, seconds, maxShare));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const past = v128.load(before + at);
      const change = f32x4.sub(v128.load(this.input + at), past);
      v128.store(now + at, f32x4.add(past, f32x4.mul(smoothing, change)));
      const earlier = v128.load(average + at);
      const tail = f32x4.mul(share, earlier);
      v128.store(out + at, tail);
      // Sound that has decayed feeds the average completely: the room may ring for longer than its decay time.
      const power = v128.load(powers + at);
      const surplus = f32x4.max(zero, f32x4.sub(power, f32x4.mul(tailMargin, tail)));
      v128.store(
        this.input + at,
        v128.bitselect(power, surplus, f32x4.lt(power, f32x4.mul(decayedRatio, earlier))),
      );
    }
  }

  private frame(framesBack: i32): usize {
    return pointerTo(this.frames, ((this.latest + maxFrames - framesBack) % maxFrames) * this.rowLength);
  }
}
