import { clearFloats, copyFloats, fillFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { RunningSums } from '../kit/running-sums';

/** Levels are evened out over this time and so many frames. */
const evenSeconds: f32 = 0.05;
const evenFrames: f32 = 1.5;

/** The swings of noise around its evened level have a variance of some 30 dB², over this time. */
const swingSeconds: f32 = 0.3;
const usualSwing: f32 = 30;
const leastSwing = f32x4.splat(1);
const mostSwing = f32x4.splat(120);
/** How much wild and calm swings count: strokes and voices have the first, held tones the second. */
const wildness = f32x4.splat(1 / 60);
const calmness = f32x4.splat(5);

/** The evened level of noise differs from that around it by 2 dB², that of partials by far more. */
const unevenness: f32 = 1 / 8;
const mostUneven = f32x4.splat(4);

const neighbours = 16;
/** In the lowest bins noise may be steep, as rumble is: only those close by tell what is usual. */
const steepBins = 32;
/** There a bass sounds like noise between two notes: what was heard last still counts, longer for coarse bins. */
export const bassBins = 8;
const bassMemory: f32 = 0.032;

/**
 * Tells noise from other sound. Noise is even over frequency and swings from moment to moment; chords, notes and strokes
 * differ in one or the other.
 */
export class NoiseFinder {
  /** The present levels in dB, evened out over time. */
  readonly evened: usize;
  /** How little the sound around each bin is like noise, which stays below 1.15. */
  readonly oddness: usize;
  /** The same for the lowest bins, with what was heard there last. */
  readonly bassOddness: usize = allocateFloats(bassBins);
  private swings: usize;
  private around: usize;
  private sums: RunningSums;
  private frames: i32 = 0;

  constructor(private largestBins: i32) {
    this.evened = allocateFloats(largestBins + 3);
    this.oddness = allocateFloats(largestBins + 3);
    this.swings = allocateFloats(largestBins + 3);
    this.around = allocateFloats(largestBins + 3);
    this.sums = new RunningSums(largestBins);
  }

  restart(): void {
    this.frames = 0;
    clearFloats(this.bassOddness, bassBins);
    fillFloats(this.swings, this.largestBins, usualSwing);
  }

  /** Takes in the levels of a frame that begins `seconds` after the last one, of `overlap` that lie over each sample. */
  listen(levels: usize, bins: i32, seconds: f32, overlap: f32): void {
    const evenTime = evenSeconds + evenFrames * overlap * seconds;
    this.frames++;
    if (this.frames == 1) copyFloats(this.evened, levels, bins);
    this.even(levels, bins, seconds, evenTime);
    // The first frames are uneven by chance.
    this.compare(bins, min<f32>(1, (<f32>this.frames * seconds) / (3 * evenTime)) * unevenness);
    this.rememberBass(<f32>Math.exp((-seconds * seconds * overlap) / bassMemory));
  }

  private even(levels: usize, bins: i32, seconds: f32, evenTime: f32): void {
    const newness = f32x4.splat(max<f32>(1 / <f32>this.frames, 1 - <f32>Math.exp(-seconds / evenTime)));
    const swingNewness = f32x4.splat(1 - <f32>Math.exp(-seconds / swingSeconds));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const evened = v128.load(this.evened + at);
      const swing = v128.load(this.swings + at);
      const away = f32x4.sub(v128.load(levels + at), evened);
      v128.store(this.evened + at, f32x4.add(evened, f32x4.mul(newness, away)));
      const change = f32x4.sub(f32x4.min(mostSwing, f32x4.mul(away, away)), swing);
      v128.store(this.swings + at, f32x4.add(swing, f32x4.mul(swingNewness, change)));
    }
  }

  private compare(bins: i32, share: f32): void {
    const uneven = f32x4.splat(share);
    this.sums.take(this.evened, bins);
    this.sums.writeMeans(this.around, neighbours);
    for (let bin = 0; bin < steepBins; bin++) setFloat(this.around, bin, this.sums.mean(bin, bin / 2));
    for (let at: usize = 0, end = pointerTo(0, bins); at < end; at += 16) {
      const away = f32x4.sub(v128.load(this.evened + at), v128.load(this.around + at));
      const unlike = f32x4.min(mostUneven, f32x4.mul(uneven, f32x4.mul(away, away)));
      const swing = f32x4.max(leastSwing, v128.load(this.swings + at));
      const moving = f32x4.add(f32x4.mul(wildness, swing), f32x4.div(calmness, swing));
      v128.store(this.around + at, f32x4.add(unlike, moving));
    }
    // The first bin is one number and not two, and swings more than others.
    setFloat(this.around, 0, floatAt(this.around, 1));
    this.sums.take(this.around, bins);
    this.sums.writeMeans(this.oddness, neighbours);
    for (let bin = 0; bin < steepBins; bin++) setFloat(this.oddness, bin, this.sums.mean(bin, 1 + bin / 2));
  }

  private rememberBass(kept: f32): void {
    for (let bin = 0; bin < bassBins; bin++) {
      const now = floatAt(this.oddness, bin);
      setFloat(this.bassOddness, bin, max(now, now + (floatAt(this.bassOddness, bin) - now) * kept));
    }
  }
}
