import { DelayLine } from '../kit/delay-line';
import { clearFloats, floatAt, setFloat } from '../kit/floats';
import { FractionalTap } from '../kit/fractional-tap';
import { Lfo, lfoFrames } from '../kit/lfo';
import { LinearRamp } from '../kit/linear-ramp';
import { allocateFloats } from '../kit/memory';
import { onePoleCoefficient } from '../kit/one-pole';

/** The pan positions of the voices. */
const panPositions = memory.data<f32>([-1, 1, -0.4, 0.4, -0.7, 0.7, -0.15, 0.15]);

/** Multiples of the golden ratio give each voice a phase of its own. */
const goldenRatio = 0.6180339887498949;

/**
 * The interaural time difference of sound from the side in seconds, and the low-pass cutoff of the head shadow in Hz.
 */
const interauralDelay: f32 = 0.00065;
const headShadowCutoff: f32 = 2500;

/** Prevents denormals, which are slow to compute with. */
const denormalGuard: f32 = 1e-20;

/** A voice of a chorus: a delayed copy with modulated pitch, level and pan position. */
export class Voice {
  /** The initial phase of its oscillators, in cycles. */
  readonly phase: f32;
  private panPosition: f32;
  private delayLfo: Lfo;
  private levelLfo: Lfo;
  /** The delays of the next frames, and the additional ones of each ear, in frames. */
  private delays: usize = allocateFloats(lfoFrames);
  private leftLag: LinearRamp = new LinearRamp();
  private rightLag: LinearRamp = new LinearRamp();
  private leftGain: LinearRamp = new LinearRamp();
  private rightGain: LinearRamp = new LinearRamp();
  private level: LinearRamp = new LinearRamp();
  private minDelay: LinearRamp = new LinearRamp();
  private delayRange: LinearRamp = new LinearRamp();
  private tap: FractionalTap = new FractionalTap();
  private leftShadow: f32 = 0;
  private rightShadow: f32 = 0;
  private shadowShare: f32;
  private maxLag: f32;

  constructor(
    private rate: f32,
    index: i32,
  ) {
    const turn = goldenRatio * index;
    this.phase = <f32>(turn - Math.floor(turn));
    this.panPosition = floatAt(panPositions, index);
    this.delayLfo = new Lfo(rate);
    this.levelLfo = new Lfo(rate);
    this.shadowShare = onePoleCoefficient(headShadowCutoff, rate);
    this.maxLag = interauralDelay * rate;
  }

  clear(): void {
    this.delayLfo.restart(this.phase);
    this.levelLfo.restart(1 - this.phase);
    this.leftShadow = 0;
    this.rightShadow = 0;
  }

  /** Computes the delays of the next 32 frames. `minDelay` and `delayRange` are in seconds. */
  planDelay(minDelay: f32, delayRange: f32, speed: f32, atOnce: bool): void {
    this.minDelay.rampTo(minDelay * this.rate, atOnce);
    this.delayRange.rampTo(delayRange * this.rate, atOnce);
    // Each voice has a slightly different rate.
    this.delayLfo.setFrequency(speed * (0.85 + 0.3 * this.phase));
    this.delayLfo.writeSine(this.delays, 0);
    this.delayLfo.advance();
    for (let i = 0; i < lfoFrames; i++) {
      setFloat(this.delays, i, this.minDelay.next() + this.delayRange.next() * floatAt(this.delays, i));
    }
  }

  /** Computes the gains of the next 32 frames: up to `depth` dB below `level`, at a pan position scaled by `width`. */
  planLevel(level: f32, depth: f32, speed: f32, width: f32, binaural: f32, atOnce: bool): void {
    this.levelLfo.setFrequency(speed * (1.15 - 0.3 * this.phase));
    this.levelLfo.advance();
    const now = level * Mathf.pow(10, (-depth * this.levelLfo.at(0)) / 20);
    const pan = this.panPosition * width;
    const angle = ((pan + 1) * Mathf.PI) / 4;
    this.level.rampTo(now, atOnce);
    this.leftGain.rampTo(now * <f32>Math.SQRT2 * Mathf.cos(angle), atOnce);
    this.rightGain.rampTo(now * <f32>Math.SQRT2 * Mathf.sin(angle), atOnce);
    const lag = binaural * this.maxLag;
    this.leftLag.rampTo(max<f32>(0, lag * pan), atOnce);
    this.rightLag.rampTo(max<f32>(0, -lag * pan), atOnce);
  }

  /**
   * Adds `count` of the planned frames from index `from` on, and their feedback. The latest sample in the lines
   * precedes them, so no delay may be shorter than `count`.
   */
  add(leftLine: DelayLine, rightLine: DelayLine, from: i32, count: i32, halfWidth: i32, sum: VoiceMix): void {
    for (let i = 0; i < count; i++) {
      const delay = floatAt(this.delays, from + i) - <f32>i;
      const leftLag = this.leftLag.next();
      const rightLag = this.rightLag.next();
      this.tap.setDelay(delay + leftLag, halfWidth);
      let left = this.tap.read(leftLine);
      if (leftLag != rightLag) this.tap.setDelay(delay + rightLag, halfWidth);
      let right = this.tap.read(rightLine);
      const level = this.level.next();
      addTo(sum.leftFeedback, i, level * left);
      addTo(sum.rightFeedback, i, level * right);
      if (leftLag != rightLag) {
        this.leftShadow += this.shadowShare * (left - this.leftShadow) + denormalGuard;
        this.rightShadow += this.shadowShare * (right - this.rightShadow) + denormalGuard;
        left += (leftLag / this.maxLag) * (this.leftShadow - left);
        right += (rightLag / this.maxLag) * (this.rightShadow - right);
      }
      addTo(sum.left, i, this.leftGain.next() * left);
      addTo(sum.right, i, this.rightGain.next() * right);
    }
  }
}

/** The sums of the outputs and of the feedback of all voices: up to 32 frames each. */
export class VoiceMix {
  left: usize = allocateFloats(lfoFrames);
  right: usize = allocateFloats(lfoFrames);
  leftFeedback: usize = allocateFloats(lfoFrames);
  rightFeedback: usize = allocateFloats(lfoFrames);

  clear(): void {
    clearFloats(this.left, lfoFrames);
    clearFloats(this.right, lfoFrames);
    clearFloats(this.leftFeedback, lfoFrames);
    clearFloats(this.rightFeedback, lfoFrames);
  }
}

function addTo(row: usize, index: i32, value: f32): void {
  setFloat(row, index, floatAt(row, index) + value);
}
