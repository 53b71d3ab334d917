import { decibelsToGain } from '../kit/decibels';
import { floatAt, setFloat } from '../kit/floats';
import { Glide } from '../kit/glide';
import { allocateFloats } from '../kit/memory';
import { within } from '../kit/range';
import { Sweep, sweepFrames } from '../kit/sweep';
import { Comb } from '../modulation/comb';
import { LoopMix } from '../modulation/loop-mix';
import { SweptEffect } from './swept-effect';

const initialDelay = 0;
const finalDelay = 1;
const phasing = 2;
const feedback = 3;
const speed = 4;
const inverted = 5;
const special = 6;
const sinusoidal = 7;
const mix = 8;
const gain = 9;

const longestDelay: f32 = 20;

/**
 * Kind 71: mixes the sound with a copy whose short delay sweeps. Special Effects subtracts a second copy that sweeps
 * in the opposite direction, which makes two crossing comb filters.
 */
export class Flanger extends SweptEffect {
  private left: Comb = new Comb(<i32>((longestDelay / 1000) * this.rate) + 2);
  private right: Comb = new Comb(<i32>((longestDelay / 1000) * this.rate) + 2);
  private sweep: Sweep = new Sweep(this.rate);
  /** The position of both channels between the initial delay, 0, and the final one, 1. */
  private leftPlaces: usize = allocateFloats(sweepFrames);
  private rightPlaces: usize = allocateFloats(sweepFrames);
  private leftLines: usize = allocateFloats(sweepFrames);
  private rightLines: usize = allocateFloats(sweepFrames);
  /** The shape of the sweep: 1 for a sine, 0 for a triangle. */
  private curve: Glide = new Glide();
  /** The phase offset of the right channel, in cycles. */
  private ahead: f64 = 0;
  /** In frames. */
  private initial: Glide = new Glide();
  private final: Glide = new Glide();
  private back: Glide = new Glide();
  private sign: Glide = new Glide();
  private mirror: Glide = new Glide();
  private shares: LoopMix = new LoopMix();

  clear(): void {
    super.clear();
    this.left.clear();
    this.right.clear();
    this.sweep.restart(0);
  }

  protected plan(): void {
    const fresh = this.fresh;
    const back = within(this.value(feedback) / 100, 0, 0.95);
    this.initial.moveTo(this.frames(initialDelay), fresh);
    this.final.moveTo(this.frames(finalDelay), fresh);
    this.back.moveTo(back, fresh);
    this.sign.moveTo(1 - 2 * within(this.value(inverted), 0, 1), fresh);
    this.mirror.moveTo(within(this.value(special), 0, 1), fresh);
    const level = decibelsToGain(within(this.value(gain), -20, 12));
    this.shares.moveTo(within(this.value(mix) / 100, 0, 1), back, level, fresh);
    this.sweep.setSpeed(within(this.value(speed), 0.01, 60));
    const ahead = within(this.value(phasing), 0, 360) / 360;
    this.curve.moveTo(within(this.value(sinusoidal), 0, 1), fresh);
    this.sweep.writeSine(this.leftPlaces);
    this.sweep.writeSine(this.rightPlaces, fresh ? ahead : this.ahead, ahead);
    if (!this.curve.restsAt(1)) this.straighten(fresh ? ahead : this.ahead, ahead);
    this.ahead = ahead;
    this.sweep.advance();
  }

  /** Blends both sweeps from sines towards triangles. */
  private straighten(before: f64, after: f64): void {
    this.sweep.writeTriangle(this.leftLines);
    this.sweep.writeTriangle(this.rightLines, before, after);
    for (let i = 0; i < sweepFrames; i++) {
      const curve = this.curve.next();
      blend(this.leftPlaces, this.leftLines, i, curve);
      blend(this.rightPlaces, this.rightLines, i, curve);
    }
  }

  private frames(parameter: i32): f32 {
    return (within(this.value(parameter), 0, longestDelay) / 1000) * this.rate;
  }

  protected renderPlanned(left: usize, right: usize, from: i32, count: i32): void {
    for (let i = 0; i < count; i++) {
      const start = this.initial.next();
      const way = this.final.next() - start;
      const back = this.back.next();
      const sign = this.sign.next();
      const mirror = sign * this.mirror.next();
      const dry = this.shares.dry.next();
      const wet = this.shares.wet.next();
      const leftPlace = floatAt(this.leftPlaces, from + i);
      const rightPlace = floatAt(this.rightPlaces, from + i);
      const leftSample = floatAt(left, i);
      const rightSample = floatAt(right, i);
      let leftCopy = this.left.next(leftSample, start + way * leftPlace, back, sign);
      let rightCopy = this.right.next(rightSample, start + way * rightPlace, back, sign);
      if (mirror != 0) {
        leftCopy -= mirror * this.left.past(start + way * (1 - leftPlace));
        rightCopy -= mirror * this.right.past(start + way * (1 - rightPlace));
      }
      setFloat(left, i, dry * leftSample + wet * leftCopy);
      setFloat(right, i, dry * rightSample + wet * rightCopy);
    }
  }
}

function blend(sines: usize, lines: usize, i: i32, curve: f32): void {
  const line = floatAt(lines, i);
  setFloat(sines, i, line + curve * (floatAt(sines, i) - line));
}
