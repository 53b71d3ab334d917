import { clamp } from '../kit/clamp';
import { flushDenormals } from '../kit/denormals';
import { clearFloats, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { onePoleCoefficient } from '../kit/one-pole';
import { DelayLines, lineCount, pieceBytes, pieceFrames } from './delay-lines';
import { PieceGain } from './piece-gain';

/** The longest mean free path: the time between two walls, in seconds. */
export const maxFreePath: f32 = 0.085;

/** The lengths of the shortest and the longest delay line, relative to the mean free path. */
const minLineRatio: f32 = 0.33;
const maxLineRatio: f32 = 1.75;

/** The crossover frequencies of the low, middle and high decay times, in Hz. */
const lowCrossover: f32 = 220;
const highCrossover: f32 = 4500;

/** The decay time in seconds from which the delay lines are fully modulated. Shorter ones keep tones steadier. */
const fullModulationDecay: f32 = 4;

/** The gain of each line in each output channel, relative to the quarter that keeps the feedback matrix orthogonal. */
const outputGain: f32 = 4 * Mathf.SQRT1_2;

/** The share of a change of gains that each piece makes. */
const smoothing: f32 = 0.06;

/**
 * Late reverberation by a feedback delay network after Jot: sixteen delay lines with an orthogonal (Hadamard) feedback
 * matrix. A shelving filter in each line gives low, middle and high frequencies their own decay times. Stationary input
 * keeps about its level, whatever the decay.
 */
export class LateReverb {
  private delayLines: DelayLines;
  private freePath: f32 = 0;
  private targetFreePath: f32 = 0;
  /**
   * For each group of four lines: the gains of the full signal, of its part below the high crossover, and of that below
   * the low one.
   */
  private gains: usize = allocateFloats(3 * lineCount);
  /** The gains that `gains` approaches. */
  private targetGains: usize = allocateFloats(3 * lineCount);
  /** For each group: the states of both low-passes. */
  private states: usize = allocateFloats(2 * lineCount);
  private pieces: usize = allocateFloats(lineCount * pieceFrames);
  private lengths: usize = allocateFloats(lineCount);
  /** The input of the lines, left and right. */
  private input: usize = allocateFloats(2 * pieceFrames);
  private lowCoefficient: f32;
  private highCoefficient: f32;
  private low: f32 = 0;
  private middle: f32 = 0;
  private high: f32 = 0;
  /** The input gain. It compensates the level of longer decays. */
  private inputGain: PieceGain = new PieceGain(smoothing);

  constructor(private rate: f32) {
    this.delayLines = new DelayLines(rate, maxFreePath * maxLineRatio);
    this.lowCoefficient = onePoleCoefficient(lowCrossover, rate);
    this.highCoefficient = onePoleCoefficient(highCrossover, rate);
  }

  clear(): void {
    this.delayLines.clear();
    clearFloats(this.states, 2 * lineCount);
    this.inputGain.clear();
    this.freePath = 0;
  }

  /** Sets the mean free path in seconds. */
  setFreePath(path: f32): void {
    this.targetFreePath = min(maxFreePath, path);
  }

  /** Sets the times in which low, middle and high frequencies decay by 60 dB, in seconds. */
  setDecay(low: f32, middle: f32, high: f32): void {
    if (low == this.low && middle == this.middle && high == this.high) return;
    this.low = low;
    this.middle = middle;
    this.high = high;
    if (this.freePath > 0) this.updateGains();
  }

  /** Replaces a piece of both channels by its reverberation. */
  process(left: usize, right: usize): void {
    if (this.freePath != this.targetFreePath && this.delayLines.steady) this.resize();
    this.delayLines.read(this.pieces);
    this.absorb(left, right);
    this.feedBack();
    this.delayLines.advance();
  }

  private resize(): void {
    this.freePath = this.targetFreePath;
    const spread = maxLineRatio / minLineRatio;
    for (let line = 0; line < lineCount; line++) {
      // Lines of similar length are in different groups. No two lengths have a simple ratio.
      const position =
        (<f32>((line * 7) % lineCount) + <f32>0.37 * Mathf.sin(<f32>line * 2.4)) / <f32>(lineCount - 1);
      const length = this.freePath * this.rate * minLineRatio * Mathf.pow(spread, position);
      setFloat(this.lengths, line, clamp(length, this.delayLines.minLength, this.delayLines.maxLength));
    }
    this.delayLines.setLengths(this.lengths);
    this.updateGains();
    if (this.delayLines.steady) memory.copy(this.gains, this.targetGains, 12 * lineCount);
  }

  private updateGains(): void {
    this.delayLines.modulation = min<f32>(1, this.middle / fullModulationDecay);
    let kept: f32 = 0;
    for (let line = 0; line < lineCount; line++) {
      const seconds = this.delayLines.length(line) / this.rate;
      const low = decayGain(seconds, this.low);
      const middle = decayGain(seconds, this.middle);
      const high = decayGain(seconds, this.high);
      const gains = this.targetGains + <usize>((line >> 2) * 48 + (line & 3) * 4);
      store<f32>(gains, high / 4);
      store<f32>(gains, (middle - high) / 4, 16);
      store<f32>(gains, (low - middle) / 4, 32);
      kept += middle * middle;
    }
    kept /= <f32>lineCount;
    // The lines add 2 kept / (1 - kept) times the power of the first pass.
    this.inputGain.target = Mathf.sqrt((1 - kept) / (1 + kept)) / 2;
  }

  /**
   * Copies the input, replaces it by the output, absorbs each band of each line, and applies the first half of the
   * Hadamard matrix: within each group of four lines.
   */
  private absorb(left: usize, right: usize): void {
    this.inputGain.begin();
    let inputGain = this.inputGain.factors;
    for (let i: usize = 0; i < pieceBytes; i += 16) {
      const fromLeft = f32x4.mul(v128.load(left + i), inputGain);
      const fromRight = f32x4.mul(v128.load(right + i), inputGain);
      v128.store(this.input + i, fromLeft);
      v128.store(this.input + pieceBytes + i, fromRight);
      // The output includes the input, which fills the time until the first output of the shortest line.
      v128.store(left + i, f32x4.add(fromLeft, fromLeft));
      v128.store(right + i, f32x4.add(fromRight, fromRight));
      inputGain = f32x4.add(inputGain, this.inputGain.increment);
    }
    const lowShare = f32x4.splat(this.lowCoefficient);
    const lowFeedback = f32x4.splat(1 - this.lowCoefficient);
    const highShare = f32x4.splat(this.highCoefficient);
    const highFeedback = f32x4.splat(1 - this.highCoefficient);
    const step = f32x4.splat((smoothing * 4) / <f32>pieceFrames);
    for (let group: usize = 0; group < 4; group++) {
      const gains = this.gains + group * 48;
      let whole = v128.load(gains);
      let middle = v128.load(gains, 16);
      let low = v128.load(gains, 32);
      const targets = this.targetGains + group * 48;
      const wholeSlope = f32x4.mul(step, f32x4.sub(v128.load(targets), whole));
      const middleSlope = f32x4.mul(step, f32x4.sub(v128.load(targets, 16), middle));
      const lowSlope = f32x4.mul(step, f32x4.sub(v128.load(targets, 32), low));
      const states = this.states + group * 32;
      // These signs differ from all rows of the matrix, so that no line is audible as a repeating echo.
      const toLeft = f32x4.splat(group == 3 ? -outputGain : outputGain);
      const toRight = f32x4.splat(group == 2 ? -outputGain : outputGain);
      let belowHigh = v128.load(states);
      let belowLow = v128.load(states, 16);
      const rows = this.pieces + group * 4 * pieceBytes;
      for (let i: usize = 0; i < pieceBytes; i += 16) {
        const row = rows + i;
        // Transposes four frames of four lines, so that the filters work on all four lines at once. Below, they are
        // transposed back.
        let a = v128.load(row);
        let b = v128.load(row, pieceBytes);
        let c = v128.load(row, 2 * pieceBytes);
        let d = v128.load(row, 3 * pieceBytes);
        let ab = v128.shuffle<f32>(a, b, 0, 4, 1, 5);
        let cd = v128.shuffle<f32>(c, d, 0, 4, 1, 5);
        let ab2 = v128.shuffle<f32>(a, b, 2, 6, 3, 7);
        let cd2 = v128.shuffle<f32>(c, d, 2, 6, 3, 7);
        a = v128.shuffle<f64>(ab, cd, 0, 2);
        b = v128.shuffle<f64>(ab, cd, 1, 3);
        c = v128.shuffle<f64>(ab2, cd2, 0, 2);
        d = v128.shuffle<f64>(ab2, cd2, 1, 3);

        belowHigh = f32x4.add(f32x4.mul(belowHigh, highFeedback), f32x4.mul(a, highShare));
        belowLow = f32x4.add(f32x4.mul(belowLow, lowFeedback), f32x4.mul(a, lowShare));
        a = f32x4.add(f32x4.mul(a, whole), f32x4.add(f32x4.mul(belowHigh, middle), f32x4.mul(belowLow, low)));
        belowHigh = f32x4.add(f32x4.mul(belowHigh, highFeedback), f32x4.mul(b, highShare));
        belowLow = f32x4.add(f32x4.mul(belowLow, lowFeedback), f32x4.mul(b, lowShare));
        b = f32x4.add(f32x4.mul(b, whole), f32x4.add(f32x4.mul(belowHigh, middle), f32x4.mul(belowLow, low)));
        belowHigh = f32x4.add(f32x4.mul(belowHigh, highFeedback), f32x4.mul(c, highShare));
        belowLow = f32x4.add(f32x4.mul(belowLow, lowFeedback), f32x4.mul(c, lowShare));
        c = f32x4.add(f32x4.mul(c, whole), f32x4.add(f32x4.mul(belowHigh, middle), f32x4.mul(belowLow, low)));
        belowHigh = f32x4.add(f32x4.mul(belowHigh, highFeedback), f32x4.mul(d, highShare));
        belowLow = f32x4.add(f32x4.mul(belowLow, lowFeedback), f32x4.mul(d, lowShare));
        d = f32x4.add(f32x4.mul(d, whole), f32x4.add(f32x4.mul(belowHigh, middle), f32x4.mul(belowLow, low)));

        ab = v128.shuffle<f32>(a, b, 0, 4, 1, 5);
        cd = v128.shuffle<f32>(c, d, 0, 4, 1, 5);
        ab2 = v128.shuffle<f32>(a, b, 2, 6, 3, 7);
        cd2 = v128.shuffle<f32>(c, d, 2, 6, 3, 7);
        a = v128.shuffle<f64>(ab, cd, 0, 2);
        b = v128.shuffle<f64>(ab, cd, 1, 3);
        c = v128.shuffle<f64>(ab2, cd2, 0, 2);
        d = v128.shuffle<f64>(ab2, cd2, 1, 3);

        const ac = f32x4.add(a, c);
        const bd = f32x4.sub(b, d);
        v128.store(left + i, f32x4.add(v128.load(left + i), f32x4.mul(toLeft, f32x4.add(ac, bd))));
        v128.store(right + i, f32x4.add(v128.load(right + i), f32x4.mul(toRight, f32x4.sub(ac, bd))));
        const sum = f32x4.add(a, b);
        const difference = f32x4.sub(a, b);
        const sum2 = f32x4.add(c, d);
        const difference2 = f32x4.sub(c, d);
        v128.store(row, f32x4.add(sum, sum2));
        v128.store(row, f32x4.add(difference, difference2), pieceBytes);
        v128.store(row, f32x4.sub(sum, sum2), 2 * pieceBytes);
        v128.store(row, f32x4.sub(difference, difference2), 3 * pieceBytes);
        whole = f32x4.add(whole, wholeSlope);
        middle = f32x4.add(middle, middleSlope);
        low = f32x4.add(low, lowSlope);
      }
      v128.store(gains, whole);
      v128.store(gains, middle, 16);
      v128.store(gains, low, 32);
      v128.store(states, flushDenormals(belowHigh));
      v128.store(states, flushDenormals(belowLow), 16);
    }
  }

  /**
   * Applies the second half of the Hadamard matrix, across the groups, and writes the lines with the input added: the
   * left channel to even lines, the right one to odd ones.
   */
  private feedBack(): void {
    for (let line = 0; line < 4; line++) {
      let row = this.pieces + <usize>line * pieceBytes;
      let input = this.input + <usize>(line & 1) * pieceBytes;
      const output0 = this.delayLines.writePointer(line);
      const output1 = this.delayLines.writePointer(line + 4);
      const output2 = this.delayLines.writePointer(line + 8);
      const output3 = this.delayLines.writePointer(line + 12);
      for (let i: usize = 0; i < pieceBytes; i += 16) {
        const a = v128.load(row + i);
        const b = v128.load(row + i, 4 * pieceBytes);
        const c = v128.load(row + i, 8 * pieceBytes);
        const d = v128.load(row + i, 12 * pieceBytes);
        const newInput = v128.load(input + i);
        const sum = f32x4.add(a, b);
        const difference = f32x4.sub(a, b);
        const sum2 = f32x4.add(c, d);
        const difference2 = f32x4.sub(c, d);
        v128.store(output0 + i, flushDenormals(f32x4.add(f32x4.add(sum, sum2), newInput)));
        v128.store(output1 + i, flushDenormals(f32x4.sub(f32x4.add(difference, difference2), newInput)));
        v128.store(output2 + i, flushDenormals(f32x4.add(f32x4.sub(sum, sum2), newInput)));
        v128.store(output3 + i, flushDenormals(f32x4.add(f32x4.sub(difference, difference2), newInput)));
      }
    }
  }
}

/** The gain after some seconds of an exponential decay by 60 dB in `decay` seconds. */
function decayGain(seconds: f32, decay: f32): f32 {
  return Mathf.exp((-3 * Mathf.LN10 * seconds) / decay);
}
