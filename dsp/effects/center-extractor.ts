import { decibelsToGain } from '../kit/decibels';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { frameSizeFrom } from './sized-effect';
import { SpectralEffect } from './spectral-effect';

const target = 0;
const range = 1;
const lowFreq = 2;
const highFreq = 3;
const centerLevel = 4;
const sideLevel = 5;
const bleed = 6;
const phaseDisc = 7;
const ampDisc = 8;
const decay = 9;
const fftSize = 10;
const phaseAngle = 11;
const pan = 12;
const delay = 13;

const smallest = 512;
const largest = 16384;

const zero = f32x4.splat(0);
const one = f32x4.splat(1);
const two = f32x4.splat(2);
const three = f32x4.splat(3);
const leastPower = f32x4.splat(1e-20);

/** How far beyond the discriminations a bin can still belong to the centre in part, as a multiple of them. */
const narrowestBorder: f32 = 0.3;
const widestBorder: f32 = 4;

/** In how many seconds the share given by Spectral Decay Rate is left of a bin's membership. */
const decaySeconds: f32 = 0.01;

/**
 * Kind 111: tells the sound placed at one position from everything beside it, bin by bin, and sets the levels of both.
 *
 * A source at a position reaches both channels with a known difference in level, phase and time. Once these are undone,
 * a bin belongs to it as far as the channels still agree within the two discriminations; Crossover Bleed widens the
 * border. Of such a bin only the part that lies at the position itself counts as the centre.
 */
export class CenterExtractor extends SpectralEffect {
  /** How much of each bin belonged to the centre in the last frame, for both sets of frames. */
  private members: usize;
  private memberStride: usize;
  /** What undoes the differences of the right channel. */
  private turnRe: usize;
  private turnIm: usize;
  private band: usize;

  constructor(rate: f32, channels: i32) {
    super(rate, channels, smallest, largest);
    const row = largest / 2 + 4;
    this.memberStride = pointerTo(0, row);
    this.members = allocateFloats(2 * row);
    this.turnRe = allocateFloats(row);
    this.turnIm = allocateFloats(row);
    this.band = allocateFloats(row);
  }

  protected frameSize(): i32 {
    return frameSizeFrom(this.setting(fftSize), smallest, largest);
  }

  protected restartFrames(frames: OverlapAdd): void {
    memory.fill(this.membersOf(frames), 0, this.memberStride);
  }

  changeSpectra(frames: OverlapAdd, _part: i32): void {
    if (this.channels < 2) return;
    const position = this.position();
    const leftShare = <f32>Math.cos(position);
    const rightShare = <f32>Math.sin(position);
    this.writeTurns(frames);
    this.writeBand(frames);

    const levelReach = <f32>Math.sin(Math.atan(decibelsToGain(this.value(ampDisc))) - Math.PI / 4);
    const phaseReach = <f32>(2 * Math.sin((this.value(phaseDisc) * Math.PI) / 360));
    // Where a source is in one channel alone, phases say nothing.
    const phaseWeight: f32 = 2.0 * leftShare * rightShare;
    const perLevel = f32x4.splat(1 / max<f32>(levelReach, 0.005));
    const perPhase = f32x4.splat(phaseWeight / max<f32>(phaseReach, 0.01));
    const border = f32x4.splat(1 / (narrowestBorder + widestBorder * (this.value(bleed) / 100)));
    const kept = f32x4.splat(
      <f32>Math.pow(this.value(decay) / 100, <f32>frames.hop / (this.rate * decaySeconds)),
    );
    const sides = decibelsToGain(this.value(sideLevel));
    const sideGain = f32x4.splat(sides);
    const centerGain = f32x4.splat(decibelsToGain(this.value(centerLevel)) - sides);
    const l = f32x4.splat(leftShare);
    const r = f32x4.splat(rightShare);

    const leftRe = frames.re(0);
    const leftIm = frames.im(0);
    const rightRe = frames.re(1);
    const rightIm = frames.im(1);
    const members = this.membersOf(frames);
    for (let at: usize = 0, end = pointerTo(0, frames.bins); at < end; at += 16) {
      const lRe = v128.load(leftRe + at);
      const lIm = v128.load(leftIm + at);
      const rRe = v128.load(rightRe + at);
      const rIm = v128.load(rightIm + at);
      const tRe = v128.load(this.turnRe + at);
      const tIm = v128.load(this.turnIm + at);
      const aRe = f32x4.sub(f32x4.mul(rRe, tRe), f32x4.mul(rIm, tIm));
      const aIm = f32x4.add(f32x4.mul(rRe, tIm), f32x4.mul(rIm, tRe));

      const leftPower = f32x4.add(f32x4.mul(lRe, lRe), f32x4.mul(lIm, lIm));
      const rightPower = f32x4.add(f32x4.mul(aRe, aRe), f32x4.mul(aIm, aIm));
      const size = f32x4.sqrt(f32x4.add(f32x4.add(leftPower, rightPower), leastPower));
      const leftSize = f32x4.sqrt(leftPower);
      const rightSize = f32x4.sqrt(rightPower);
      const level = f32x4.div(f32x4.sub(f32x4.mul(rightSize, l), f32x4.mul(leftSize, r)), size);
      const common = f32x4.add(f32x4.mul(lRe, aRe), f32x4.mul(lIm, aIm));
      const cosine = f32x4.div(common, f32x4.add(f32x4.mul(leftSize, rightSize), leastPower));
      const chord = f32x4.sqrt(f32x4.max(zero, f32x4.mul(two, f32x4.sub(one, cosine))));
      const levelError = f32x4.mul(level, perLevel);
      const phaseError = f32x4.mul(chord, perPhase);
      const distance = f32x4.sqrt(
        f32x4.add(f32x4.mul(levelError, levelError), f32x4.mul(phaseError, phaseError)),
      );
      const inside = f32x4.sub(one, f32x4.mul(f32x4.sub(distance, one), border));
      const bounded = f32x4.min(one, f32x4.max(zero, inside));
      const eased = f32x4.mul(f32x4.mul(bounded, bounded), f32x4.sub(three, f32x4.mul(two, bounded)));
      const before = v128.load(members + at);
      const member = f32x4.max(eased, f32x4.mul(before, kept));
      v128.store(members + at, member);

      const weight = f32x4.mul(f32x4.mul(member, v128.load(this.band + at)), centerGain);
      const centerRe = f32x4.mul(weight, f32x4.add(f32x4.mul(lRe, l), f32x4.mul(aRe, r)));
      const centerIm = f32x4.mul(weight, f32x4.add(f32x4.mul(lIm, l), f32x4.mul(aIm, r)));
      v128.store(leftRe + at, f32x4.add(f32x4.mul(lRe, sideGain), f32x4.mul(centerRe, l)));
      v128.store(leftIm + at, f32x4.add(f32x4.mul(lIm, sideGain), f32x4.mul(centerIm, l)));
      const backRe = f32x4.mul(r, f32x4.add(f32x4.mul(centerRe, tRe), f32x4.mul(centerIm, tIm)));
      const backIm = f32x4.mul(r, f32x4.sub(f32x4.mul(centerIm, tRe), f32x4.mul(centerRe, tIm)));
      v128.store(rightRe + at, f32x4.add(f32x4.mul(rRe, sideGain), backRe));
      v128.store(rightIm + at, f32x4.add(f32x4.mul(rIm, sideGain), backIm));
    }
  }

  private membersOf(frames: OverlapAdd): usize {
    return frames.firstLane ? this.members + this.memberStride : this.members;
  }

  /** Where the source is, from 0 on the left to a quarter turn on the right. */
  private position(): f64 {
    switch (<i32>this.setting(target)) {
      case 1:
        return 0;
      case 2:
        return Math.PI / 2;
      case 4:
        return ((this.value(pan) / 100 + 1) * Math.PI) / 4;
      default:
        return Math.PI / 4;
    }
  }

  private writeTurns(frames: OverlapAdd): void {
    const choice = <i32>this.setting(target);
    const degrees = choice == 4 ? this.value(phaseAngle) : choice == 3 ? <f32>180 : <f32>0;
    const seconds = choice == 4 ? this.value(delay) / 1000 : <f32>0;
    const first = (-degrees * Math.PI) / 180;
    const step = (2 * Math.PI * seconds * this.rate) / frames.size;
    const stepRe = Math.cos(step);
    const stepIm = Math.sin(step);
    let re = Math.cos(first);
    let im = Math.sin(first);
    for (let bin = 0; bin < frames.bins; bin++) {
      setFloat(this.turnRe, bin, <f32>re);
      setFloat(this.turnIm, bin, <f32>im);
      const next = re * stepRe - im * stepIm;
      im = re * stepIm + im * stepRe;
      re = next;
    }
  }

  /** Writes 1 for the bins in the band and 0 for the others. */
  private writeBand(frames: OverlapAdd): void {
    let low: f32 = 0;
    let high = this.rate;
    switch (<i32>this.setting(range)) {
      case 1:
        low = 80;
        high = 8000;
        break;
      case 2:
        low = 150;
        high = 10000;
        break;
      case 3:
        low = 20;
        high = 250;
        break;
      case 4:
        low = min(this.value(lowFreq), this.value(highFreq));
        high = max(this.value(lowFreq), this.value(highFreq));
    }
    const binsPerHertz = <f32>frames.size / this.rate;
    for (let bin = 0; bin < frames.bins; bin++) {
      // The edges lie between bins, and move without steps.
      const aboveLow = <f32>bin - low * binsPerHertz + 0.5;
      const belowHigh = high * binsPerHertz - <f32>bin + 0.5;
      setFloat(this.band, bin, min<f32>(1, max<f32>(0, min(aboveLow, belowHigh))));
    }
  }
}
