import { BitWriter } from './bit-writer';
import { Coding, Method } from './coding';
import { Effort } from './effort';
import { FixedPrediction } from './fixed-prediction';
import { LinearPrediction } from './linear-prediction';
import { tooManyBits } from './residual';

/** Shorter blocks are stored uncompressed. */
const minPredictedFrames = 32;

/** The predictors, which all channels of a stream share. */
export class Predictors {
  readonly fixed: FixedPrediction = new FixedPrediction();
  readonly linear: LinearPrediction;
  /** The coding that is being tried. */
  trial: Coding;

  constructor(readonly effort: Effort) {
    this.linear = new LinearPrediction(effort.blockSize, effort.taps, effort.divisions);
    this.trial = new Coding(effort.blockSize, effort.partitionOrder);
  }
}

/** A subframe: the block of one channel, in the smallest encoding that was found. */
export class Subframe {
  private samples: usize = 0;
  private frames: i32 = 0;
  /** Bits per sample, without the wasted ones: the lowest bits, if they are 0 in all samples. */
  private depth: i32 = 0;
  private wastedBits: i32 = 0;
  private coding: Coding;

  constructor(private predictors: Predictors) {
    const effort = predictors.effort;
    this.coding = new Coding(effort.blockSize, effort.partitionOrder);
  }

  load(samples: usize, frames: i32, depth: i32): void {
    this.samples = samples;
    this.frames = frames;
    this.depth = depth;
    this.wastedBits = 0;
  }

  /** Estimates the size from `fit` in a fraction of its time, exactly enough to compare channels. */
  estimate(): f64 {
    this.predictors.fixed.choose(this.samples, this.frames);
    return this.frames * Math.log2(1 + this.predictors.fixed.sum);
  }

  /** Finds the smallest encoding, and returns its size in bits. Shifts out wasted bits in place. */
  fit(): i32 {
    if (this.isConstant()) {
      this.coding.method = Method.Constant;
      this.coding.bits = this.depth;
      return this.depth;
    }
    this.dropWastedBits();
    this.coding.method = Method.Verbatim;
    this.coding.bits = this.frames * this.depth;
    if (this.frames >= minPredictedFrames) {
      this.tryFixed();
      this.tryLinear();
    }
    return this.coding.bits;
  }

  write(out: BitWriter): void {
    const coding = this.coding;
    out.write(typeCode(coding), 7);
    out.write(this.wastedBits > 0 ? 1 : 0, 1);
    if (this.wastedBits > 0) out.write(1, this.wastedBits);
    coding.write(out, this.samples, this.frames, this.depth);
  }

  private isConstant(): bool {
    const first = load<i32>(this.samples);
    for (let frame = 1; frame < this.frames; frame++) {
      if (load<i32>(this.samples + 4 * frame) != first) return false;
    }
    return true;
  }

  private dropWastedBits(): void {
    const end = this.samples + 4 * this.frames;
    let used: i32 = 0;
    for (let at = this.samples; at < end && !(used & 1); at += 4) used |= load<i32>(at);
    this.wastedBits = ctz(used);
    if (this.wastedBits == 0) return;
    this.depth -= this.wastedBits;
    for (let at = this.samples; at < end; at += 4) store<i32>(at, load<i32>(at) >> this.wastedBits);
  }

  private tryFixed(): void {
    const fixed = this.predictors.fixed;
    const trial = this.predictors.trial;
    fixed.choose(this.samples, this.frames);
    fixed.writeErrors(this.samples, this.frames, trial.residual.errors);
    trial.method = Method.Fixed;
    trial.taps = fixed.taps;
    this.keepSmaller(0);
  }

  private tryLinear(): void {
    const linear = this.predictors.linear;
    const effort = this.predictors.effort;
    if (effort.taps == 0) return;
    linear.load(this.samples, this.frames);
    for (let parts = 1; parts <= effort.divisions; parts++) {
      for (let part = 0; part < parts; part++) {
        const trial = this.predictors.trial;
        if (!linear.fit(trial, part, parts, this.depth)) continue;
        linear.writeErrors(trial);
        trial.method = Method.Linear;
        this.keepSmaller(9 + trial.taps * trial.precision);
      }
    }
  }

  /** Keeps the trial if it is smaller than the best encoding so far. `extra`: the size of its predictor in bits. */
  private keepSmaller(extra: i32): void {
    const trial = this.predictors.trial;
    const residualBits = trial.residual.fit(this.frames, trial.taps);
    if (residualBits == tooManyBits) return;
    trial.bits = residualBits + trial.taps * this.depth + extra;
    if (trial.bits >= this.coding.bits) return;
    this.predictors.trial = this.coding;
    this.coding = trial;
  }
}

function typeCode(coding: Coding): i32 {
  switch (coding.method) {
    case Method.Constant:
      return 0;
    case Method.Verbatim:
      return 1;
    case Method.Fixed:
      return 8 + coding.taps;
    default:
      return 31 + coding.taps;
  }
}
