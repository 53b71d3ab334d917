import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { floatAt, setFloat } from '../kit/floats';
import { Lfo } from '../kit/lfo';
import { LinearRamp } from '../kit/linear-ramp';
import { allocate } from '../kit/memory';
import { smoothstep } from '../kit/smoothstep';
import { FeedbackMix } from '../modulation/feedback-mix';
import { ModulatedEffect } from './modulated-effect';

const stages = 0;
const intensity = 1;
const depth = 2;
const speed = 3;
const phaseDifference = 4;
const upperFrequency = 5;
const feedback = 6;
const mix = 7;
const gain = 8;

const maxStages = 12;
/** The range of the sweep at full depth. */
const octaves: f32 = 5;

/**
 * With high feedback, the tail of the stages takes half a second, but applied effects get only 50 ms for it. So after
 * 25 ms of silence, it is damped with a time constant of `dampSeconds`.
 */
const silentSeconds: f32 = 0.025;
const dampSeconds: f32 = 0.0025;

const one = f64x2.splat(1);
const silence = f64x2.splat(0);
const minState = f64x2.splat(1e-30);

/**
 * Kind 72: mixes the sound with the output of all-pass stages, which causes notches where the phase is inverted. Both
 * channels are processed in parallel, in 64 bits.
 */
export class Phaser extends ModulatedEffect {
  private lfo: Lfo = new Lfo(this.rate);
  /** The state of each stage. */
  private states: usize = allocate(16 * maxStages);
  /** The coefficient of all all-pass stages, left and right. */
  private leftCoefficient: LinearRamp = new LinearRamp();
  private rightCoefficient: LinearRamp = new LinearRamp();
  private feedbackGain: LinearRamp = new LinearRamp();
  private feedbackMix: FeedbackMix = new FeedbackMix();
  private stages: LinearRamp = new LinearRamp();
  /** Frames of silence until the ringing is damped. */
  private framesUntilDamping: i32 = 0;
  private damping: v128 = f64x2.splat(Math.exp(-1 / (dampSeconds * this.rate)));

  clear(): void {
    super.clear();
    memory.fill(this.states, 0, 16 * maxStages);
    this.lfo.restart(0);
  }

  protected updateModulation(): void {
    const strength = clamp(this.value(intensity) / 100, 0, 1);
    const feedbackGain = strength * clamp(this.value(feedback) / 100, -0.9, 0.9);
    const level = decibelsToGain(clamp(this.value(gain), -20, 12));
    this.feedbackGain.rampTo(feedbackGain, this.isCleared);
    this.feedbackMix.rampTo(
      strength * clamp(this.value(mix) / 100, 0, 1),
      feedbackGain,
      level,
      this.isCleared,
    );
    const count = clamp(this.value(stages), 2, <f32>maxStages);
    const whole = Mathf.floor(count);
    this.stages.rampTo(whole + smoothstep(count - whole), this.isCleared);
    this.lfo.setFrequency(clamp(this.value(speed), 0.01, 10));
    const phaseOffset = clamp(this.value(phaseDifference), -180, 180) / 360;
    if (this.isCleared) {
      this.leftCoefficient.rampTo(this.coefficientAt(0), true);
      this.rightCoefficient.rampTo(this.coefficientAt(phaseOffset), true);
    }
    for (let state = this.states; state < this.states + 16 * maxStages; state += 16) {
      const value = v128.load(state);
      v128.store(state, v128.and(value, f64x2.ge(f64x2.abs(value), minState)));
    }
    this.lfo.advance();
    this.leftCoefficient.rampTo(this.coefficientAt(0), false);
    this.rightCoefficient.rampTo(this.coefficientAt(phaseOffset), false);
  }

  /** The all-pass coefficient at the current position of the sweep, from -1 to 1. */
  private coefficientAt(phaseOffset: f32): f32 {
    const down = octaves * clamp(this.value(depth) / 100, 0, 1) * (1 - this.lfo.at(phaseOffset));
    const frequency = clamp(this.value(upperFrequency), 20, 20000) * Mathf.pow(2, -down);
    const tangent = Math.tan((Math.PI * min(frequency, 0.45 * this.rate)) / this.rate);
    return <f32>((tangent - 1) / (tangent + 1));
  }

  protected renderModulated(left: usize, right: usize, _from: i32, count: i32): void {
    for (let i = 0; i < count; i++) {
      const sample = f64x2(floatAt(left, i), floatAt(right, i));
      if (v128.any_true(f64x2.ne(sample, silence)))
        this.framesUntilDamping = <i32>(silentSeconds * this.rate);
      else if (this.framesUntilDamping > 0) this.framesUntilDamping--;
      else this.damp();
      const output = this.processStages(sample);
      const dry = this.feedbackMix.dry.next();
      const wet = this.feedbackMix.wet.next();
      setFloat(left, i, dry * floatAt(left, i) + wet * <f32>f64x2.extract_lane(output, 0));
      setFloat(right, i, dry * floatAt(right, i) + wet * <f32>f64x2.extract_lane(output, 1));
    }
  }

  /** Lets the ringing of all stages decay for one frame. */
  private damp(): void {
    for (let state = this.states; state < this.states + 16 * maxStages; state += 16) {
      v128.store(state, f64x2.mul(this.damping, v128.load(state)));
    }
  }

  /** Processes a frame with zero-delay feedback. */
  private processStages(sample: v128): v128 {
    const pass = f64x2(this.leftCoefficient.next(), this.rightCoefficient.next());
    const feedbackGain = f64x2.splat(this.feedbackGain.next());
    const count = min(<f32>maxStages, this.stages.next());
    const end = this.states + 16 * <usize>ceil(count);
    // The output is linear in the input of the stages, so the equation with the feedback can be solved.
    let stateSum = silence;
    let directGain = one;
    let remaining = count;
    for (let state = this.states; state < end; state += 16, remaining--) {
      // While the number of stages changes, the last one fades.
      const stageGain = f64x2.splat(min<f32>(1, remaining));
      const through = f64x2.add(one, f64x2.mul(stageGain, f64x2.sub(pass, one)));
      stateSum = f64x2.add(f64x2.mul(through, stateSum), f64x2.mul(stageGain, v128.load(state)));
      directGain = f64x2.mul(directGain, through);
    }
    let output = f64x2.div(
      f64x2.add(sample, f64x2.mul(feedbackGain, stateSum)),
      f64x2.sub(one, f64x2.mul(feedbackGain, directGain)),
    );
    remaining = count;
    for (let state = this.states; state < end; state += 16, remaining--) {
      const stageGain = f64x2.splat(min<f32>(1, remaining));
      const through = f64x2.add(one, f64x2.mul(stageGain, f64x2.sub(pass, one)));
      const before = v128.load(state);
      const passed = f64x2.add(f64x2.mul(pass, output), before);
      v128.store(state, f64x2.sub(output, f64x2.mul(pass, passed)));
      output = f64x2.add(f64x2.mul(through, output), f64x2.mul(stageGain, before));
    }
    return output;
  }
}
