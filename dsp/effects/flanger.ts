import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { floatAt, setFloat } from '../kit/floats';
import { Lfo, lfoFrames } from '../kit/lfo';
import { LinearRamp } from '../kit/linear-ramp';
import { allocateFloats } from '../kit/memory';
import { Comb } from '../modulation/comb';
import { FeedbackMix } from '../modulation/feedback-mix';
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
  private sweep: Lfo = new Lfo(this.rate);
  /** The position of both channels between the initial delay, 0, and the final one, 1. */
  private leftPlaces: usize = allocateFloats(lfoFrames);
  private rightPlaces: usize = allocateFloats(lfoFrames);
  private leftLines: usize = allocateFloats(lfoFrames);
  private rightLines: usize = allocateFloats(lfoFrames);
  /** The shape of the sweep: 1 for a sine, 0 for a triangle. */
  private curve: LinearRamp = new LinearRamp();
  /** The phase offset of the right channel, in cycles. */
  private ahead: f64 = 0;
  /** In frames. */
  private initial: LinearRamp = new LinearRamp();
  private final: LinearRamp = new LinearRamp();
  private back: LinearRamp = new LinearRamp();
  private sign: LinearRamp = new LinearRamp();
  private mirror: LinearRamp = new LinearRamp();
  private shares: FeedbackMix = new FeedbackMix();

  clear(): void {
    super.clear();
    this.left.clear();
    this.right.clear();
    this.sweep.restart(0);
  }

  protected plan(): void {
    const fresh = this.fresh;
    const back = clamp(this.value(feedback) / 100, 0, 0.95);
    this.initial.rampTo(this.frames(initialDelay), fresh);
    this.final.rampTo(this.frames(finalDelay), fresh);
    this.back.rampTo(back, fresh);
    this.sign.rampTo(1 - 2 * clamp(this.value(inverted), 0, 1), fresh);
    this.mirror.rampTo(clamp(this.value(special), 0, 1), fresh);
    const level = decibelsToGain(clamp(this.value(gain), -20, 12));
    this.shares.rampTo(clamp(this.value(mix) / 100, 0, 1), back, level, fresh);
    this.sweep.setFrequency(clamp(this.value(speed), 0.01, 60));
    const ahead = clamp(this.value(phasing), 0, 360) / 360;
    this.curve.rampTo(clamp(this.value(sinusoidal), 0, 1), fresh);
    this.sweep.writeSine(this.leftPlaces);
    this.sweep.writeSine(this.rightPlaces, fresh ? ahead : this.ahead, ahead);
    if (!this.curve.isConstantAt(1)) this.straighten(fresh ? ahead : this.ahead, ahead);
    this.ahead = ahead;
    this.sweep.advance();
  }

  /** Blends both sweeps from sines towards triangles. */
  private straighten(before: f64, after: f64): void {
    this.sweep.writeTriangle(this.leftLines);
    this.sweep.writeTriangle(this.rightLines, before, after);
    for (let i = 0; i < lfoFrames; i++) {
      const curve = this.curve.next();
      blend(this.leftPlaces, this.leftLines, i, curve);
      blend(this.rightPlaces, this.rightLines, i, curve);
    }
  }

  private frames(parameter: i32): f32 {
    return (clamp(this.value(parameter), 0, longestDelay) / 1000) * this.rate;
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
        leftCopy -= mirror * this.left.read(start + way * (1 - leftPlace));
        rightCopy -= mirror * this.right.read(start + way * (1 - rightPlace));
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
