import { decibelsToGain } from '../kit/decibels';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { smoothstepLanes } from '../kit/smoothstep';
import { frameSizeFrom } from './crossfaded-effect';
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

/** The sounds that can be extracted, besides the centre. */
const leftOnly = 1;
const rightOnly = 2;
const surround = 3;
const custom = 4;

const minSize = 512;
const maxSize = 16384;

const zero = f32x4.splat(0);
const one = f32x4.splat(1);
const two = f32x4.splat(2);
const minPower = f32x4.splat(1e-20);

/**
 * The width of the transition beyond each discrimination, as a multiple of it: without Crossover Bleed, and what full
 * bleed adds.
 */
const minTransition: f32 = 0.3;
const bleedTransition: f32 = 4;

/** The time, in seconds, after which the share given by Spectral Decay Rate is left of a bin's membership. */
const decaySeconds: f32 = 0.01;

/**
 * Kind 111: separates the sound at one position in the stereo panorama from all other sound, bin by bin, and sets the
 * levels of both.
 *
 * A source at that position has a known difference in level, phase and time between the channels. Once this is
 * compensated, a bin belongs to the source if the channels agree within the two discriminations. Crossover Bleed
 * widens the border. Only the part of a bin that is panned to the position itself counts as the centre.
 */
export class CenterExtractor extends SpectralEffect {
  /** The membership of each bin in the centre, from 0 to 1, in the last frame of both sets. */
  private memberships: usize;
  private membershipStride: usize;
  /** A complex factor for each bin that compensates the phase and time of the right channel. */
  private rotationRe: usize;
  private rotationIm: usize;
  private band: usize;

  constructor(rate: f32, channels: i32) {
    super(rate, channels, minSize, maxSize);
    const row = maxSize / 2 + 4;
    this.membershipStride = pointerTo(0, row);
    this.memberships = allocateFloats(2 * row);
    this.rotationRe = allocateFloats(row);
    this.rotationIm = allocateFloats(row);
    this.band = allocateFloats(row);
  }

  protected frameSize(): i32 {
    return frameSizeFrom(this.setting(fftSize), minSize, maxSize);
  }

  protected restartFrames(frames: OverlapAdd): void {
    memory.fill(this.membershipsOf(frames), 0, this.membershipStride);
  }

  processSpectra(frames: OverlapAdd, _part: i32): void {
    if (this.channels < 2) return;
    this.writeRotations(frames);
    this.rotateRight(frames, 1);
    const position = this.position();
    const left = <f32>Math.cos(position);
    const right = <f32>Math.sin(position);
    this.classifyBins(frames, left, right);
    this.mix(frames, left, right);
    this.rotateRight(frames, -1);
  }

  /** Compensates the phase and time of the right channel, or restores them with a `direction` of -1. */
  private rotateRight(frames: OverlapAdd, direction: f32): void {
    const choice = <i32>this.setting(target);
    if (choice != surround && choice != custom) return;
    const sign = f32x4.splat(direction);
    for (let at: usize = 0, end = pointerTo(0, frames.bins); at < end; at += 16) {
      const re = v128.load(frames.re(1) + at);
      const im = v128.load(frames.im(1) + at);
      const rotationRe = v128.load(this.rotationRe + at);
      const rotationIm = f32x4.mul(sign, v128.load(this.rotationIm + at));
      v128.store(frames.re(1) + at, f32x4.sub(f32x4.mul(re, rotationRe), f32x4.mul(im, rotationIm)));
      v128.store(frames.im(1) + at, f32x4.add(f32x4.mul(re, rotationIm), f32x4.mul(im, rotationRe)));
    }
  }

  /** Decides how much of each bin belongs to a source that reaches the channels by the given shares. */
  private classifyBins(frames: OverlapAdd, left: f32, right: f32): void {
    const levelTolerance = <f32>Math.sin(Math.atan(decibelsToGain(this.value(ampDisc))) - Math.PI / 4);
    const phaseTolerance = <f32>(2 * Math.sin((this.value(phaseDisc) * Math.PI) / 360));
    // A source in a single channel has no phase difference.
    const phaseWeight: f32 = 2.0 * left * right;
    const perLevel = f32x4.splat(1 / max<f32>(levelTolerance, 0.005));
    const perPhase = f32x4.splat(phaseWeight / max<f32>(phaseTolerance, 0.01));
    const perBorder = f32x4.splat(1 / (minTransition + bleedTransition * (this.value(bleed) / 100)));
    const steps = <f32>frames.hop / (this.rate * decaySeconds);
    const memory = f32x4.splat(<f32>Math.pow(this.value(decay) / 100, steps));
    const leftShare = f32x4.splat(left);
    const rightShare = f32x4.splat(right);
    const memberships = this.membershipsOf(frames);
    for (let at: usize = 0, end = pointerTo(0, frames.bins); at < end; at += 16) {
      const leftRe = v128.load(frames.re(0) + at);
      const leftIm = v128.load(frames.im(0) + at);
      const rightRe = v128.load(frames.re(1) + at);
      const rightIm = v128.load(frames.im(1) + at);
      const leftPower = f32x4.add(f32x4.mul(leftRe, leftRe), f32x4.mul(leftIm, leftIm));
      const rightPower = f32x4.add(f32x4.mul(rightRe, rightRe), f32x4.mul(rightIm, rightIm));
      const leftSize = f32x4.sqrt(leftPower);
      const rightSize = f32x4.sqrt(rightPower);
      const size = f32x4.sqrt(f32x4.add(f32x4.add(leftPower, rightPower), minPower));

      const aside = f32x4.sub(f32x4.mul(rightSize, leftShare), f32x4.mul(leftSize, rightShare));
      const levelError = f32x4.mul(f32x4.div(aside, size), perLevel);
      const common = f32x4.add(f32x4.mul(leftRe, rightRe), f32x4.mul(leftIm, rightIm));
      const cosine = f32x4.div(common, f32x4.add(f32x4.mul(leftSize, rightSize), minPower));
      const chord = f32x4.sqrt(f32x4.max(zero, f32x4.mul(two, f32x4.sub(one, cosine))));
      const phaseError = f32x4.mul(chord, perPhase);

      const errors = f32x4.add(f32x4.mul(levelError, levelError), f32x4.mul(phaseError, phaseError));
      const beyond = f32x4.mul(f32x4.sub(f32x4.sqrt(errors), one), perBorder);
      const inside = f32x4.min(one, f32x4.max(zero, f32x4.sub(one, beyond)));
      const eased = smoothstepLanes(inside);
      v128.store(memberships + at, f32x4.max(eased, f32x4.mul(memory, v128.load(memberships + at))));
    }
  }

  /** Sets the levels of the source at the position and of everything else. */
  private mix(frames: OverlapAdd, left: f32, right: f32): void {
    this.writeBand(frames);
    const sides = decibelsToGain(this.value(sideLevel));
    const sideGain = f32x4.splat(sides);
    const change = f32x4.splat(decibelsToGain(this.value(centerLevel)) - sides);
    const leftShare = f32x4.splat(left);
    const rightShare = f32x4.splat(right);
    const memberships = this.membershipsOf(frames);
    for (let part = 0; part < 2; part++) {
      const lefts = part == 0 ? frames.re(0) : frames.im(0);
      const rights = part == 0 ? frames.re(1) : frames.im(1);
      for (let at: usize = 0, end = pointerTo(0, frames.bins); at < end; at += 16) {
        const l = v128.load(lefts + at);
        const r = v128.load(rights + at);
        const amount = f32x4.mul(f32x4.mul(change, v128.load(memberships + at)), v128.load(this.band + at));
        const center = f32x4.mul(amount, f32x4.add(f32x4.mul(l, leftShare), f32x4.mul(r, rightShare)));
        v128.store(lefts + at, f32x4.add(f32x4.mul(l, sideGain), f32x4.mul(center, leftShare)));
        v128.store(rights + at, f32x4.add(f32x4.mul(r, sideGain), f32x4.mul(center, rightShare)));
      }
    }
  }

  private membershipsOf(frames: OverlapAdd): usize {
    return frames.firstState ? this.memberships + this.membershipStride : this.memberships;
  }

  /** The panning angle of the source, from 0 on the left to π / 2 on the right. */
  private position(): f64 {
    switch (<i32>this.setting(target)) {
      case leftOnly:
        return 0;
      case rightOnly:
        return Math.PI / 2;
      case custom:
        return ((this.value(pan) / 100 + 1) * Math.PI) / 4;
      default:
        return Math.PI / 4;
    }
  }

  private writeRotations(frames: OverlapAdd): void {
    const isCustom = <i32>this.setting(target) == custom;
    const degrees = isCustom ? this.value(phaseAngle) : <f32>180;
    const seconds = isCustom ? this.value(delay) / 1000 : <f32>0;
    const first = (-degrees * Math.PI) / 180;
    const step = (2 * Math.PI * seconds * this.rate) / frames.size;
    const stepRe = Math.cos(step);
    const stepIm = Math.sin(step);
    let re = Math.cos(first);
    let im = Math.sin(first);
    for (let bin = 0; bin < frames.bins; bin++) {
      setFloat(this.rotationRe, bin, <f32>re);
      setFloat(this.rotationIm, bin, <f32>im);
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
      // Bins at the edges get a partial weight, so that the edges move smoothly.
      const aboveLow = <f32>bin - low * binsPerHertz + 0.5;
      const belowHigh = high * binsPerHertz - <f32>bin + 0.5;
      setFloat(this.band, bin, min<f32>(1, max<f32>(0, min(aboveLow, belowHigh))));
    }
  }
}
