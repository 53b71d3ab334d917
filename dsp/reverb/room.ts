import { clamp } from '../kit/clamp';
import { FilterDesign } from '../kit/filter-design';
import { allocateFloats } from '../kit/memory';
import { Sections } from '../kit/sections';
import { pieceBytes, pieceFrames } from './delay-lines';
import { Diffuser } from './diffuser';
import { EarlyReflections, speedOfSound } from './early-reflections';
import { LateReverb, maxFreePath } from './late-reverb';
import { PieceGain } from './piece-gain';
import { PreDelay } from './pre-delay';

const maxPreDelay: f32 = 0.5;
const maxAttack: f32 = 1;

const minFreePath: f32 = 0.006;

/** The all-pass feedback at full diffusion. Higher: the all-passes ring. */
const maxDiffusion: f32 = 0.72;

const butterworth: f64 = Math.SQRT1_2;

/**
 * An algorithmic reverb: early reflections, and late reverberation by a feedback delay network. Its output has no dry
 * signal.
 */
export class Room {
  readonly preDelay: PreDelay;
  readonly early: EarlyReflections;
  readonly late: LateReverb;
  /** The gains of the two parts. */
  readonly earlyLevel: PieceGain = new PieceGain();
  readonly lateLevel: PieceGain = new PieceGain();
  private diffuser: Diffuser;
  private inputFilters: Sections = new Sections(2);
  readonly design: FilterDesign;
  /** Three sections that filter the output. They pass everything until they are set. */
  readonly equalizer: Sections = new Sections(3);
  private reflections: usize = allocateFloats(2 * pieceFrames);

  constructor(rate: f32) {
    this.preDelay = new PreDelay(rate, maxPreDelay, maxAttack, pieceFrames);
    this.early = new EarlyReflections(rate);
    this.late = new LateReverb(rate);
    this.diffuser = new Diffuser(rate);
    this.design = new FilterDesign(rate);
    this.lateLevel.target = 1;
  }

  clear(): void {
    this.inputFilters.clear();
    this.equalizer.clear();
    this.preDelay.clear();
    this.early.clear();
    this.diffuser.clear();
    this.late.clear();
    this.earlyLevel.clear();
    this.lateLevel.clear();
  }

  /**
   * Sets the volume in m³, the width relative to the depth, the `position` of the source between the left wall at -1
   * and the right one at 1, and the `hardness` of the walls from 0 to 1. With a long `decay`, small rooms get a longer
   * mean free path, since they would ring otherwise.
   */
  setSize(volume: f32, ratio: f32, position: f32, hardness: f32, decay: f32): void {
    const height = clamp(Mathf.cbrt(volume) * 0.6, 2.4, 25);
    const depth = Mathf.sqrt(volume / height / ratio);
    const width = ratio * depth;
    this.early.setRoom(width, depth, height, position, hardness);
    const surface = (width * depth + (width + depth) * height) * 2;
    const path = (volume * 4) / surface / speedOfSound;
    this.late.setFreePath(clamp(max(path * 1.7, Mathf.pow(decay, 0.45) * 0.045), minFreePath, maxFreePath));
  }

  /** Removes the input below a frequency in Hz, after a ramp of `frames` frames. */
  setLowCut(frequency: f32, frames: i32): void {
    this.design.highpass(this.inputFilters.at(0), frequency, butterworth, frames);
  }

  setHighCut(frequency: f32, frames: i32): void {
    this.design.lowpass(this.inputFilters.at(1), frequency, butterworth, frames);
  }

  /** Sets the diffusion of transients before the late reverberation, from 0 to 1. */
  set diffusion(share: f32) {
    this.diffuser.feedback.target = maxDiffusion * share;
  }

  /** Replaces a piece of both channels by the reverb's output. The latency is a piece. */
  process(left: usize, right: usize): void {
    this.inputFilters.process(left, right, pieceFrames);
    this.preDelay.process(left, right);
    const leftEchoes = this.reflections;
    const rightEchoes = leftEchoes + pieceBytes;
    this.early.process(left, right, leftEchoes, rightEchoes);
    this.diffuser.process(left, right);
    this.late.process(left, right);
    this.earlyLevel.begin();
    this.lateLevel.begin();
    let early = this.earlyLevel.factors;
    let late = this.lateLevel.factors;
    for (let i: usize = 0; i < pieceBytes; i += 16) {
      const l = f32x4.mul(early, v128.load(leftEchoes + i));
      const r = f32x4.mul(early, v128.load(rightEchoes + i));
      v128.store(left + i, f32x4.add(l, f32x4.mul(late, v128.load(left + i))));
      v128.store(right + i, f32x4.add(r, f32x4.mul(late, v128.load(right + i))));
      early = f32x4.add(early, this.earlyLevel.increment);
      late = f32x4.add(late, this.lateLevel.increment);
    }
    this.equalizer.process(left, right, pieceFrames);
  }
}
