import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { floatAt, setFloat } from '../kit/floats';
import { Lfo, lfoFrames } from '../kit/lfo';
import { LinearRamp } from '../kit/linear-ramp';
import { allocateFloats } from '../kit/memory';
import { Comb } from '../modulation/comb';
import { FeedbackMix } from '../modulation/feedback-mix';
import { ModulatedEffect } from './modulated-effect';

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

const maxDelay: f32 = 20;

/**
 * Kind 71: mixes the sound with a copy whose short delay sweeps. Special Effects subtracts a second copy that sweeps
 * in the opposite direction, which makes two crossing comb filters.
 */
export class Flanger extends ModulatedEffect {
  private left: Comb = new Comb(<i32>((maxDelay / 1000) * this.rate) + 2);
  private right: Comb = new Comb(<i32>((maxDelay / 1000) * this.rate) + 2);
  private lfo: Lfo = new Lfo(this.rate);
  /** The position of both channels between the initial delay, 0, and the final one, 1. */
  private leftPositions: usize = allocateFloats(lfoFrames);
  private rightPositions: usize = allocateFloats(lfoFrames);
  private leftTriangle: usize = allocateFloats(lfoFrames);
  private rightTriangle: usize = allocateFloats(lfoFrames);
  /** The shape of the sweep: 1 for a sine, 0 for a triangle. */
  private sineAmount: LinearRamp = new LinearRamp();
  /** The phase offset of the right channel, in cycles. */
  private phaseOffset: f64 = 0;
  /** The delays at both ends of the sweep, in frames. */
  private initial: LinearRamp = new LinearRamp();
  private final: LinearRamp = new LinearRamp();
  private feedbackGain: LinearRamp = new LinearRamp();
  private sign: LinearRamp = new LinearRamp();
  private oppositeGain: LinearRamp = new LinearRamp();
  private feedbackMix: FeedbackMix = new FeedbackMix();

  clear(): void {
    super.clear();
    this.left.clear();
    this.right.clear();
    this.lfo.restart(0);
  }

  protected updateModulation(): void {
    const atOnce = this.isCleared;
    const feedbackGain = clamp(this.value(feedback) / 100, 0, 0.95);
    this.initial.rampTo(this.frames(initialDelay), atOnce);
    this.final.rampTo(this.frames(finalDelay), atOnce);
    this.feedbackGain.rampTo(feedbackGain, atOnce);
    this.sign.rampTo(1 - 2 * clamp(this.value(inverted), 0, 1), atOnce);
    this.oppositeGain.rampTo(clamp(this.value(special), 0, 1), atOnce);
    const level = decibelsToGain(clamp(this.value(gain), -20, 12));
    this.feedbackMix.rampTo(clamp(this.value(mix) / 100, 0, 1), feedbackGain, level, atOnce);
    this.lfo.setFrequency(clamp(this.value(speed), 0.01, 60));
    const phaseOffset = clamp(this.value(phasing), 0, 360) / 360;
    this.sineAmount.rampTo(clamp(this.value(sinusoidal), 0, 1), atOnce);
    this.lfo.writeSine(this.leftPositions);
    this.lfo.writeSine(this.rightPositions, atOnce ? phaseOffset : this.phaseOffset, phaseOffset);
    if (!this.sineAmount.isConstantAt(1))
      this.blendTriangles(atOnce ? phaseOffset : this.phaseOffset, phaseOffset);
    this.phaseOffset = phaseOffset;
    this.lfo.advance();
  }

  /** Blends both sweeps from sines towards triangles. */
  private blendTriangles(before: f64, after: f64): void {
    this.lfo.writeTriangle(this.leftTriangle);
    this.lfo.writeTriangle(this.rightTriangle, before, after);
    for (let i = 0; i < lfoFrames; i++) {
      const curve = this.sineAmount.next();
      blend(this.leftPositions, this.leftTriangle, i, curve);
      blend(this.rightPositions, this.rightTriangle, i, curve);
    }
  }

  private frames(parameter: i32): f32 {
    return (clamp(this.value(parameter), 0, maxDelay) / 1000) * this.rate;
  }

  protected renderModulated(left: usize, right: usize, from: i32, count: i32): void {
    for (let i = 0; i < count; i++) {
      const start = this.initial.next();
      const range = this.final.next() - start;
      const feedbackGain = this.feedbackGain.next();
      const sign = this.sign.next();
      const oppositeGain = sign * this.oppositeGain.next();
      const dry = this.feedbackMix.dry.next();
      const wet = this.feedbackMix.wet.next();
      const leftPosition = floatAt(this.leftPositions, from + i);
      const rightPosition = floatAt(this.rightPositions, from + i);
      const leftSample = floatAt(left, i);
      const rightSample = floatAt(right, i);
      let leftCopy = this.left.next(leftSample, start + range * leftPosition, feedbackGain, sign);
      let rightCopy = this.right.next(rightSample, start + range * rightPosition, feedbackGain, sign);
      if (oppositeGain != 0) {
        leftCopy -= oppositeGain * this.left.read(start + range * (1 - leftPosition));
        rightCopy -= oppositeGain * this.right.read(start + range * (1 - rightPosition));
      }
      setFloat(left, i, dry * leftSample + wet * leftCopy);
      setFloat(right, i, dry * rightSample + wet * rightCopy);
    }
  }
}

function blend(sines: usize, triangle: usize, i: i32, curve: f32): void {
  const value = floatAt(triangle, i);
  setFloat(sines, i, value + curve * (floatAt(sines, i) - value));
}
