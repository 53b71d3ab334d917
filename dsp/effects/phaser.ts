import { decibelsToGain } from '../kit/decibels';
import { ease } from '../kit/ease';
import { floatAt, setFloat } from '../kit/floats';
import { Glide } from '../kit/glide';
import { allocate } from '../kit/memory';
import { within } from '../kit/range';
import { Sweep } from '../kit/sweep';
import { LoopMix } from '../modulation/loop-mix';
import { SweptEffect } from './swept-effect';

const stages = 0;
const intensity = 1;
const depth = 2;
const speed = 3;
const phaseDifference = 4;
const upperFrequency = 5;
const feedback = 6;
const mix = 7;
const gain = 8;

const mostStages = 12;
/** How far the sweep goes down at full depth. */
const octaves: f32 = 5;

/**
 * High feedback would ring for half a second, but effects that are applied wait 50 ms for it. After half of that in
 * silence, the ringing is damped: every `dampSeconds` leave a third of it.
 */
const ringSeconds: f32 = 0.025;
const dampSeconds: f32 = 0.0025;

const one = f64x2.splat(1);
const silence = f64x2.splat(0);
const inaudible = f64x2.splat(1e-30);

/**
 * Kind 72: all-pass stages that turn the phase more the higher the frequency, so that the sound cancels out wherever
 * they have turned it round. Both channels run side by side, in 64 bits.
 */
export class Phaser extends SweptEffect {
  private sweep: Sweep = new Sweep(this.rate);
  /** What each stage keeps. */
  private states: usize = allocate(16 * mostStages);
  /** What every stage passes on at once, left and right. */
  private leftPass: Glide = new Glide();
  private rightPass: Glide = new Glide();
  private back: Glide = new Glide();
  private shares: LoopMix = new LoopMix();
  private stages: Glide = new Glide();
  /** Frames of silence until the ringing is damped. */
  private ringing: i32 = 0;
  private damping: v128 = f64x2.splat(Math.exp(-1 / (dampSeconds * this.rate)));

  clear(): void {
    super.clear();
    memory.fill(this.states, 0, 16 * mostStages);
    this.sweep.restart(0);
  }

  protected plan(): void {
    const strength = within(this.value(intensity) / 100, 0, 1);
    const back = strength * within(this.value(feedback) / 100, -0.9, 0.9);
    const level = decibelsToGain(within(this.value(gain), -20, 12));
    this.back.moveTo(back, this.fresh);
    this.shares.moveTo(strength * within(this.value(mix) / 100, 0, 1), back, level, this.fresh);
    const count = within(this.value(stages), 2, <f32>mostStages);
    const whole = Mathf.floor(count);
    this.stages.moveTo(whole + ease(count - whole), this.fresh);
    this.sweep.setSpeed(within(this.value(speed), 0.01, 10));
    const ahead = within(this.value(phaseDifference), -180, 180) / 360;
    if (this.fresh) {
      this.leftPass.moveTo(this.passAt(0), true);
      this.rightPass.moveTo(this.passAt(ahead), true);
    }
    for (let state = this.states; state < this.states + 16 * mostStages; state += 16) {
      const kept = v128.load(state);
      v128.store(state, v128.and(kept, f64x2.ge(f64x2.abs(kept), inaudible)));
    }
    this.sweep.advance();
    this.leftPass.moveTo(this.passAt(0), false);
    this.rightPass.moveTo(this.passAt(ahead), false);
  }

  /** What stages tuned to the sweep's place pass on at once, from -1 to 1. */
  private passAt(ahead: f32): f32 {
    const down = octaves * within(this.value(depth) / 100, 0, 1) * (1 - this.sweep.at(ahead));
    const frequency = within(this.value(upperFrequency), 20, 20000) * Mathf.pow(2, -down);
    const turn = Math.tan((Math.PI * min(frequency, 0.45 * this.rate)) / this.rate);
    return <f32>((turn - 1) / (turn + 1));
  }

  protected renderPlanned(left: usize, right: usize, _from: i32, count: i32): void {
    for (let i = 0; i < count; i++) {
      const sample = f64x2(floatAt(left, i), floatAt(right, i));
      if (v128.any_true(f64x2.ne(sample, silence))) this.ringing = <i32>(ringSeconds * this.rate);
      else if (this.ringing > 0) this.ringing--;
      else this.damp();
      const turned = this.turn(sample);
      const dry = this.shares.dry.next();
      const wet = this.shares.wet.next();
      setFloat(left, i, dry * floatAt(left, i) + wet * <f32>f64x2.extract_lane(turned, 0));
      setFloat(right, i, dry * floatAt(right, i) + wet * <f32>f64x2.extract_lane(turned, 1));
    }
  }

  /** Takes away some of what rings, and nothing of a sound that is just beginning. */
  private damp(): void {
    for (let state = this.states; state < this.states + 16 * mostStages; state += 16) {
      v128.store(state, f64x2.mul(this.damping, v128.load(state)));
    }
  }

  /** Sends a frame through the stages together with what comes back from them at the same moment. */
  private turn(sample: v128): v128 {
    const pass = f64x2(this.leftPass.next(), this.rightPass.next());
    const back = f64x2.splat(this.back.next());
    const count = min(<f32>mostStages, this.stages.next());
    const end = this.states + 16 * <usize>ceil(count);
    // What comes out has two parts: what the stages have kept, and what passes straight through them.
    let kept = silence;
    let straight = one;
    let left = count;
    for (let state = this.states; state < end; state += 16, left--) {
      // While their number changes, the last stage is there in part.
      const share = f64x2.splat(min<f32>(1, left));
      const through = f64x2.add(one, f64x2.mul(share, f64x2.sub(pass, one)));
      kept = f64x2.add(f64x2.mul(through, kept), f64x2.mul(share, v128.load(state)));
      straight = f64x2.mul(straight, through);
    }
    let turned = f64x2.div(
      f64x2.add(sample, f64x2.mul(back, kept)),
      f64x2.sub(one, f64x2.mul(back, straight)),
    );
    left = count;
    for (let state = this.states; state < end; state += 16, left--) {
      const share = f64x2.splat(min<f32>(1, left));
      const through = f64x2.add(one, f64x2.mul(share, f64x2.sub(pass, one)));
      const before = v128.load(state);
      const passed = f64x2.add(f64x2.mul(pass, turned), before);
      v128.store(state, f64x2.sub(turned, f64x2.mul(pass, passed)));
      turned = f64x2.add(f64x2.mul(through, turned), f64x2.mul(share, before));
    }
    return turned;
  }
}
