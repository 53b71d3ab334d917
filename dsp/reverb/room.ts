import { FilterDesign } from '../kit/filter-design';
import { allocateFloats } from '../kit/memory';
import { within } from '../kit/range';
import { Sections } from '../kit/sections';
import { Diffuser } from './diffuser';
import { EarlyReflections, speedOfSound } from './early-reflections';
import { LateReverb, longestPath } from './late-reverb';
import { pieceBytes, roomPiece } from './line-bank';
import { Onset } from './onset';
import { Ramp } from './ramp';

const longestOnset: f32 = 0.5;
const longestRise: f32 = 1;

const shortestPath: f32 = 0.006;

/** With 0.72, an all-pass smears most without ringing itself. */
const strongestDiffusion: f32 = 0.72;

const butterworth: f64 = Math.SQRT1_2;

/**
 * A room to put sound into: what comes out are its reflections and its reverberation, without the sound
 * itself.
 */
export class Room {
  readonly onset: Onset;
  readonly early: EarlyReflections;
  readonly late: LateReverb;
  /** The levels of the two parts. */
  readonly earlyLevel: Ramp = new Ramp();
  readonly lateLevel: Ramp = new Ramp();
  private diffuser: Diffuser;
  private cuts: Sections = new Sections(2);
  readonly design: FilterDesign;
  /** Colours what the room answers: three sections that pass all until they are set. */
  readonly colours: Sections = new Sections(3);
  private echoes: usize = allocateFloats(2 * roomPiece);

  constructor(rate: f32) {
    this.onset = new Onset(rate, longestOnset, longestRise, roomPiece);
    this.early = new EarlyReflections(rate);
    this.late = new LateReverb(rate);
    this.diffuser = new Diffuser(rate);
    this.design = new FilterDesign(rate);
    this.lateLevel.target = 1;
  }

  clear(): void {
    this.cuts.clear();
    this.colours.clear();
    this.onset.clear();
    this.early.clear();
    this.diffuser.clear();
    this.late.clear();
    this.earlyLevel.clear();
    this.lateLevel.clear();
  }

  /**
   * The room's volume in m³ and its width as a multiple of its depth. `place` puts the sound between the left
   * wall at -1 and the right one at 1, and `hardness` tells its walls from soft at 0 to hard at 1. A room
   * that reverberates for `decay` seconds gets longer ways where it is too small to stay free of single tones
   * for so long.
   */
  setSize(volume: f32, ratio: f32, place: f32, hardness: f32, decay: f32): void {
    const height = within(Mathf.cbrt(volume) * 0.6, 2.4, 25);
    const depth = Mathf.sqrt(volume / height / ratio);
    const width = ratio * depth;
    this.early.setRoom(width, depth, height, place, hardness);
    const surface = (width * depth + (width + depth) * height) * 2;
    const path = (volume * 4) / surface / speedOfSound;
    this.late.setPath(within(max(path * 1.7, Mathf.pow(decay, 0.45) * 0.045), shortestPath, longestPath));
  }

  /** Keeps frequencies in Hz below `frequency` out of the room, from `frames` frames on. */
  cutBelow(frequency: f32, frames: i32): void {
    this.design.highpass(this.cuts.at(0), frequency, butterworth, frames);
  }

  cutAbove(frequency: f32, frames: i32): void {
    this.design.lowpass(this.cuts.at(1), frequency, butterworth, frames);
  }

  /** How far a click spreads before it reverberates, from 0 to 1. */
  set diffusion(share: f32) {
    this.diffuser.strength.target = strongestDiffusion * share;
  }

  /** Turns a piece of either channel into what the room makes of it, a piece later. */
  process(left: usize, right: usize): void {
    this.cuts.process(left, right, roomPiece);
    this.onset.process(left, right);
    const leftEchoes = this.echoes;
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
      early = f32x4.add(early, this.earlyLevel.growth);
      late = f32x4.add(late, this.lateLevel.growth);
    }
    this.colours.process(left, right, roomPiece);
  }
}
