import { DelayLine } from '../kit/delay-line';
import { clearFloats, floatAt, setFloat } from '../kit/floats';
import { Glide } from '../kit/glide';
import { allocateFloats } from '../kit/memory';
import { MovingTap } from '../kit/moving-tap';
import { onePoleShare } from '../kit/one-pole';
import { Sweep, sweepFrames } from '../kit/sweep';

/** Where voices stand between the sides, the first ones furthest out. */
const seats = memory.data<f32>([-1, 1, -0.4, 0.4, -0.7, 0.7, -0.15, 0.15]);

/** Steps of this size round a circle never fall on each other. */
const goldenStep = 0.6180339887498949;

/** How much later a sound from the side reaches the far ear, and what the head lets through to it. */
const earDistance: f32 = 0.00065;
const shadowEdge: f32 = 2500;

/** Keeps what has faded away from numbers so small that computing with them is slow. */
const barely: f32 = 1e-20;

/** One of a chorus' voices: a delayed copy whose pitch and level waver, at a place between the sides. */
export class Voice {
  /** From 0 to 1 on its own way, which sets it apart from the other voices. */
  readonly turn: f32;
  private seat: f32;
  private delaySweep: Sweep;
  private levelSweep: Sweep;
  /** In frames, as are the lags behind it of the ears. */
  private delays: usize = allocateFloats(sweepFrames);
  private leftLag: Glide = new Glide();
  private rightLag: Glide = new Glide();
  private leftGain: Glide = new Glide();
  private rightGain: Glide = new Glide();
  private level: Glide = new Glide();
  private nearest: Glide = new Glide();
  private way: Glide = new Glide();
  private tap: MovingTap = new MovingTap();
  private leftShadow: f32 = 0;
  private rightShadow: f32 = 0;
  private shadowShare: f32;
  private furthestLag: f32;

  constructor(
    private rate: f32,
    index: i32,
  ) {
    const turn = goldenStep * index;
    this.turn = <f32>(turn - Math.floor(turn));
    this.seat = floatAt(seats, index);
    this.delaySweep = new Sweep(rate);
    this.levelSweep = new Sweep(rate);
    this.shadowShare = onePoleShare(shadowEdge, rate);
    this.furthestLag = earDistance * rate;
  }

  clear(): void {
    this.delaySweep.restart(this.turn);
    this.levelSweep.restart(1 - this.turn);
    this.leftShadow = 0;
    this.rightShadow = 0;
  }

  /** Plans the delay of the next 32 frames: where it is least and how far it goes from there, in seconds. */
  planDelay(nearest: f32, way: f32, speed: f32, fresh: bool): void {
    this.nearest.moveTo(nearest * this.rate, fresh);
    this.way.moveTo(way * this.rate, fresh);
    // No two voices go at the same pace.
    this.delaySweep.setSpeed(speed * (0.85 + 0.3 * this.turn));
    this.delaySweep.writeSine(this.delays, 0);
    this.delaySweep.advance();
    for (let i = 0; i < sweepFrames; i++) {
      setFloat(this.delays, i, this.nearest.next() + this.way.next() * floatAt(this.delays, i));
    }
  }

  /** Plans how loud it is: up to `depth` dB below `level`, on its way between the sides by `width`. */
  planLevel(level: f32, depth: f32, speed: f32, width: f32, binaural: f32, fresh: bool): void {
    this.levelSweep.setSpeed(speed * (1.15 - 0.3 * this.turn));
    this.levelSweep.advance();
    const now = level * Mathf.pow(10, (-depth * this.levelSweep.at(0)) / 20);
    const place = this.seat * width;
    const angle = ((place + 1) * Mathf.PI) / 4;
    this.level.moveTo(now, fresh);
    this.leftGain.moveTo(now * <f32>Math.SQRT2 * Mathf.cos(angle), fresh);
    this.rightGain.moveTo(now * <f32>Math.SQRT2 * Mathf.sin(angle), fresh);
    const lag = binaural * this.furthestLag;
    this.leftLag.moveTo(max<f32>(0, lag * place), fresh);
    this.rightLag.moveTo(max<f32>(0, -lag * place), fresh);
  }

  /**
   * Adds what `count` of the planned frames sound like, from number `from` on, and what the voice sends back. The
   * newest sample in the lines is the one before them, so that no delay may be shorter than `count`.
   */
  add(leftLine: DelayLine, rightLine: DelayLine, from: i32, count: i32, reach: i32, sum: VoiceSum): void {
    for (let i = 0; i < count; i++) {
      const delay = floatAt(this.delays, from + i) - <f32>i;
      const leftLag = this.leftLag.next();
      const rightLag = this.rightLag.next();
      this.tap.aim(delay + leftLag, reach);
      let left = this.tap.read(leftLine);
      if (leftLag != rightLag) this.tap.aim(delay + rightLag, reach);
      let right = this.tap.read(rightLine);
      const level = this.level.next();
      addTo(sum.leftBack, i, level * left);
      addTo(sum.rightBack, i, level * right);
      if (leftLag != rightLag) {
        this.leftShadow += this.shadowShare * (left - this.leftShadow) + barely;
        this.rightShadow += this.shadowShare * (right - this.rightShadow) + barely;
        left += (leftLag / this.furthestLag) * (this.leftShadow - left);
        right += (rightLag / this.furthestLag) * (this.rightShadow - right);
      }
      addTo(sum.left, i, this.leftGain.next() * left);
      addTo(sum.right, i, this.rightGain.next() * right);
    }
  }
}

/** What all voices together add to both sides, and what they send back to them: up to 32 frames of each. */
export class VoiceSum {
  left: usize = allocateFloats(sweepFrames);
  right: usize = allocateFloats(sweepFrames);
  leftBack: usize = allocateFloats(sweepFrames);
  rightBack: usize = allocateFloats(sweepFrames);

  clear(): void {
    clearFloats(this.left, sweepFrames);
    clearFloats(this.right, sweepFrames);
    clearFloats(this.leftBack, sweepFrames);
    clearFloats(this.rightBack, sweepFrames);
  }
}

function addTo(row: usize, index: i32, value: f32): void {
  setFloat(row, index, floatAt(row, index) + value);
}
