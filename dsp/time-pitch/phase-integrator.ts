import { angleOf, cosineOf, sineOf, wrapAngle } from '../kit/angles';
import { clearFloats, floatAt, maxLane, pointerTo, setFloat } from '../kit/floats';
import { allocate, allocateFloats } from '../kit/memory';
import { BucketQueue } from './bucket-queue';
import { paddingBins } from './stft';

/** Weaker bins, relative to the strongest one, only integrate their phase over time: -90 dB. */
const minRelativePower: f32 = 1e-9;

/**
 * Computes the synthesis phases of a phase vocoder by phase gradient heap integration. The phase of a bin is integrated
 * over time, from the previous frame, or over frequency, from a neighbouring bin, whichever is stronger. So tones
 * continue evenly, while the partials of a transient stay aligned. After Průša and Holighaus, "Phase vocoder done
 * right" (2017).
 *
 * All channels are rotated alike, which preserves the stereo image.
 */
export class PhaseIntegrator {
  /** The rotation of each bin from its analysis phase to its synthesis phase. */
  private rotations: usize;
  /** The rotations by integration over time, and the power of each bin in the frames that they follow from. */
  private timeRotations: usize;
  private pastPowers: usize;
  private powers: usize;
  /**
   * Products of successive frames and of neighbouring bins, summed over the channels. Their angles are phase
   * differences.
   */
  private timeRe: usize;
  private timeIm: usize;
  private frequencyRe: usize;
  private frequencyIm: usize;
  /** The difference in rotation between each bin and the next one. */
  private rotationSteps: usize;
  private assigned: usize;
  private queue: BucketQueue;

  constructor(readonly bins: i32) {
    const row = bins + paddingBins;
    this.rotations = allocateFloats(row);
    this.timeRotations = allocateFloats(row);
    this.pastPowers = allocateFloats(row);
    this.powers = allocateFloats(row);
    this.timeRe = allocateFloats(row);
    this.timeIm = allocateFloats(row);
    // Padded on both sides, since neighbouring bins are read, too.
    this.frequencyRe = allocateFloats(row + 4) + 16;
    this.frequencyIm = allocateFloats(row + 4) + 16;
    this.rotationSteps = allocateFloats(row);
    this.assigned = allocate(row);
    this.queue = new BucketQueue(2 * row);
  }

  /** Begins a frame, whose channels are added next. */
  beginFrame(): void {
    const row = this.bins + paddingBins;
    clearFloats(this.powers, row);
    clearFloats(this.timeRe, row);
    clearFloats(this.timeIm, row);
    clearFloats(this.frequencyRe, row);
    clearFloats(this.frequencyIm, row);
  }

  /**
   * Adds a channel: the spectra of this frame, of the previous frame, and of the input one synthesis hop before this
   * frame. The last one gives the phase advance.
   */
  addChannel(
    re: usize,
    im: usize,
    previousRe: usize,
    previousIm: usize,
    referenceRe: usize,
    referenceIm: usize,
  ): void {
    const end = pointerTo(0, this.bins);
    for (let i: usize = 0; i < end; i += 16) {
      const a = v128.load(re + i);
      const b = v128.load(im + i);
      const power = f32x4.add(f32x4.mul(a, a), f32x4.mul(b, b));
      v128.store(this.powers + i, f32x4.add(v128.load(this.powers + i), power));
      addProduct(
        this.frequencyRe + i,
        this.frequencyIm + i,
        v128.load(re + i, 4),
        v128.load(im + i, 4),
        a,
        b,
      );
      const c = v128.load(referenceRe + i);
      const d = v128.load(referenceIm + i);
      addProduct(
        this.timeRe + i,
        this.timeIm + i,
        v128.load(previousRe + i),
        v128.load(previousIm + i),
        c,
        d,
      );
    }
  }

  /**
   * Integrates the phases. `stretch` is the ratio of synthesis to analysis hop, and `phaseSlope` the phase difference
   * between bins that an asymmetric window causes. If `bass` has integrated the same sound with frames twice as long,
   * its rotations are used.
   */
  integrate(stretch: f32, phaseSlope: f32, bass: PhaseIntegrator | null): void {
    const slope = f32x4.splat(phaseSlope);
    const end = pointerTo(0, this.bins);
    const excess = f32x4.splat(stretch - 1);
    let loudest = f32x4.splat(0);
    for (let i: usize = 0; i < end; i += 16) {
      const re = v128.load(this.timeRe + i);
      const im = v128.load(this.timeIm + i);
      const rotation = f32x4.add(v128.load(this.rotations + i), angleOf(re, im));
      v128.store(this.timeRotations + i, wrapAngle(rotation));
      v128.store(this.pastPowers + i, f32x4.sqrt(f32x4.add(f32x4.mul(re, re), f32x4.mul(im, im))));
      const angle = angleOf(sumWithNeighbours(this.frequencyRe + i), sumWithNeighbours(this.frequencyIm + i));
      const step = wrapAngle(f32x4.add(angle, slope));
      v128.store(this.rotationSteps + i, f32x4.mul(f32x4.mul(step, excess), withinWindow(step)));
      loudest = f32x4.max(loudest, v128.load(this.powers + i));
    }
    const known = bass ? this.copyRotations(bass) : 0;
    this.propagate(minRelativePower * maxLane(loudest), known);
  }

  /** Copies the rotations of frames that are twice as long. Returns their number. */
  private copyRotations(bass: PhaseIntegrator): i32 {
    const count = min(this.bins, bass.bins / 2);
    for (let bin = 0; bin < count; bin++) setFloat(this.rotations, bin, floatAt(bass.rotations, 2 * bin));
    return count;
  }

  /**
   * Resets the phases of a transient, so that it keeps its waveform: those of bins whose power has grown by `minRise`.
   * Follows `beginTransient` and `addTransientChannel`.
   */
  resetPhases(minRise: f32): void {
    for (let bin = 0; bin < this.bins; bin++) {
      let past: f32 = 0;
      let now: f32 = 0;
      for (let near = max(0, bin - 2); near <= bin + 2; near++) {
        past += floatAt(this.pastPowers, near);
        now += floatAt(this.powers, near);
      }
      if (now > minRise * past) setFloat(this.rotations, bin, 0);
    }
  }

  /** Begins a transient, whose channels are added next. */
  beginTransient(): void {
    clearFloats(this.powers, this.bins + paddingBins);
    clearFloats(this.pastPowers, this.bins + paddingBins);
  }

  /** Adds the powers of a channel before and after the transient. */
  addTransientChannel(pastRe: usize, pastIm: usize, re: usize, im: usize): void {
    addPowers(this.pastPowers, pastRe, pastIm, this.bins);
    addPowers(this.powers, re, im, this.bins);
  }

  /** Propagates the phases from stronger to weaker bins. Those of the first `known` bins are given. */
  private propagate(minPower: f32, known: i32): void {
    const bins = this.bins;
    const queue = this.queue;
    const rotations = this.rotations;
    const powers = this.powers;
    const assigned = this.assigned;
    const rotationSteps = this.rotationSteps;
    for (let bin = 0; bin < known; bin++) store<u8>(assigned + bin, 1);
    if (known > 0) queue.push(known - 1, floatAt(powers, known - 1));
    for (let bin = known; bin < bins; bin++) {
      const isWeak = floatAt(powers, bin) <= minPower;
      store<u8>(assigned + bin, isWeak);
      if (isWeak) setFloat(rotations, bin, floatAt(this.timeRotations, bin));
      else queue.push(bin + bins, floatAt(this.pastPowers, bin));
    }
    for (let item = queue.pop(); item >= 0; item = queue.pop()) {
      if (item >= bins) {
        const bin = item - bins;
        if (load<u8>(assigned + bin)) continue;
        store<u8>(assigned + bin, 1);
        setFloat(rotations, bin, floatAt(this.timeRotations, bin));
        queue.push(bin, floatAt(powers, bin));
      } else {
        const rotation = floatAt(rotations, item);
        if (item + 1 < bins && !load<u8>(assigned + item + 1)) {
          store<u8>(assigned + item + 1, 1);
          setFloat(rotations, item + 1, rotation + floatAt(rotationSteps, item));
          queue.push(item + 1, floatAt(powers, item + 1));
        }
        if (item > 0 && !load<u8>(assigned + item - 1)) {
          store<u8>(assigned + item - 1, 1);
          setFloat(rotations, item - 1, rotation - floatAt(rotationSteps, item - 1));
          queue.push(item - 1, floatAt(powers, item - 1));
        }
      }
    }
    for (let i: usize = 0, end = pointerTo(0, bins); i < end; i += 16) {
      v128.store(rotations + i, wrapAngle(v128.load(rotations + i)));
    }
  }

  /** Writes the spectrum of a channel with its synthesis phases. */
  rotate(re: usize, im: usize, outRe: usize, outIm: usize): void {
    for (let i: usize = 0, end = pointerTo(0, this.bins); i < end; i += 16) {
      const angle = v128.load(this.rotations + i);
      const cos = cosineOf(angle);
      const sin = sineOf(angle);
      const a = v128.load(re + i);
      const b = v128.load(im + i);
      v128.store(outRe + i, f32x4.sub(f32x4.mul(a, cos), f32x4.mul(b, sin)));
      v128.store(outIm + i, f32x4.add(f32x4.mul(a, sin), f32x4.mul(b, cos)));
    }
  }
}

/** Sums each of four values with its two neighbours. */
function sumWithNeighbours(values: usize): v128 {
  return f32x4.add(v128.load(values), f32x4.add(v128.load(values - 4), v128.load(values, 4)));
}

/**
 * The phase difference between bins corresponds to the time of a sound in the frame. Returns 1 for times within the
 * window, and 0 near the ends of the frame: these are the side lobes of tones, whose phases are not stretched.
 */
function withinWindow(step: v128): v128 {
  const inside = f32x4.sub(f32x4.splat(4.5), f32x4.mul(f32x4.abs(step), f32x4.splat(<f32>(5 / Math.PI))));
  return f32x4.min(f32x4.splat(1), f32x4.max(f32x4.splat(0), inside));
}

/** Adds the power of each bin to a row. */
export function addPowers(powers: usize, re: usize, im: usize, bins: i32): void {
  for (let i: usize = 0, end = pointerTo(0, bins); i < end; i += 16) {
    const a = v128.load(re + i);
    const b = v128.load(im + i);
    const power = f32x4.add(f32x4.mul(a, a), f32x4.mul(b, b));
    v128.store(powers + i, f32x4.add(v128.load(powers + i), power));
  }
}

/** Adds the product of a + bi with the conjugate of c + di. */
function addProduct(re: usize, im: usize, a: v128, b: v128, c: v128, d: v128): void {
  v128.store(re, f32x4.add(v128.load(re), f32x4.add(f32x4.mul(a, c), f32x4.mul(b, d))));
  v128.store(im, f32x4.add(v128.load(im), f32x4.sub(f32x4.mul(b, c), f32x4.mul(a, d))));
}
