import { audible } from '../kit/audible';
import { clearFloats, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { onePoleShare } from '../kit/one-pole';
import { within } from '../kit/range';
import { LineBank, lines, pieceBytes, roomPiece } from './line-bank';
import { Ramp } from './ramp';

/** The longest mean time between two walls, in seconds. */
export const longestPath: f32 = 0.085;

/** The shortest and the longest delay line, as multiples of the mean time between two walls. */
const shortestLine: f32 = 0.33;
const longestLine: f32 = 1.75;

/** The decay times of low and high frequencies hold below and above these, in Hz. */
const lowCrossover: f32 = 220;
const highCrossover: f32 = 4500;

/**
 * Rooms that decay for so many seconds need all the wandering of their lines; shorter ones leave tones
 * steadier.
 */
const widestFrom: f32 = 4;

/** How loud each line is heard on either side, against the quarter that keeps the matrix orthogonal. */
const hearing: f32 = 4 * Mathf.SQRT1_2;

/** New gains come closer by this part in each piece. */
const pace: f32 = 0.06;

/**
 * The dense tail of a room: sixteen delay lines that feed each other through an orthogonal matrix, a feedback
 * delay network after Jot. Each line weakens low, middle and high frequencies by what its length asks for, so
 * that each band decays in its own time. Stationary sound comes out about as loud as it went in, however long
 * the decay.
 */
export class LateReverb {
  private bank: LineBank;
  private path: f32 = 0;
  private wantedPath: f32 = 0;
  /**
   * Per group of four lines: the gains of the sound, of its part under the high and under the low crossover.
   */
  private gains: usize = allocateFloats(3 * lines);
  /** Where they are on their way to. */
  private wantedGains: usize = allocateFloats(3 * lines);
  /** Per group the states of both low-passes. */
  private states: usize = allocateFloats(2 * lines);
  private pieces: usize = allocateFloats(lines * roomPiece);
  private lengths: usize = allocateFloats(lines);
  /** What goes into the lines, left and right. */
  private input: usize = allocateFloats(2 * roomPiece);
  private lowShare: f32;
  private highShare: f32;
  private low: f32 = 0;
  private middle: f32 = 0;
  private high: f32 = 0;
  /** What the input is multiplied with, so that longer decays are not louder. */
  private drive: Ramp = new Ramp(pace);

  constructor(private rate: f32) {
    this.bank = new LineBank(rate, longestPath * longestLine);
    this.lowShare = onePoleShare(lowCrossover, rate);
    this.highShare = onePoleShare(highCrossover, rate);
  }

  clear(): void {
    this.bank.clear();
    clearFloats(this.states, 2 * lines);
    this.drive.clear();
    this.path = 0;
  }

  /** The mean time between two walls, in seconds. */
  setPath(path: f32): void {
    this.wantedPath = min(longestPath, path);
  }

  /** The times in seconds in which low, middle and high frequencies fall by 60 dB. */
  setDecay(low: f32, middle: f32, high: f32): void {
    if (low == this.low && middle == this.middle && high == this.high) return;
    this.low = low;
    this.middle = middle;
    this.high = high;
    if (this.path > 0) this.weighLines();
  }

  /** Turns a piece of either channel into its reverberation. */
  process(left: usize, right: usize): void {
    if (this.path != this.wantedPath && this.bank.steady) this.resize();
    this.bank.read(this.pieces);
    this.decay(left, right);
    this.mix();
    this.bank.advance();
  }

  private resize(): void {
    this.path = this.wantedPath;
    const spread = longestLine / shortestLine;
    for (let line = 0; line < lines; line++) {
      // Neighbours in length feed different groups. No two lengths share a simple ratio.
      const place = (<f32>((line * 7) % lines) + <f32>0.37 * Mathf.sin(<f32>line * 2.4)) / <f32>(lines - 1);
      const length = this.path * this.rate * shortestLine * Mathf.pow(spread, place);
      setFloat(this.lengths, line, within(length, this.bank.shortest, this.bank.longest));
    }
    this.bank.setLengths(this.lengths);
    this.weighLines();
    if (this.bank.steady) memory.copy(this.gains, this.wantedGains, 12 * lines);
  }

  private weighLines(): void {
    this.bank.wandering = min<f32>(1, this.middle / widestFrom);
    let kept: f32 = 0;
    for (let line = 0; line < lines; line++) {
      const seconds = this.bank.length(line) / this.rate;
      const low = gainAfter(seconds, this.low);
      const middle = gainAfter(seconds, this.middle);
      const high = gainAfter(seconds, this.high);
      const place = this.wantedGains + <usize>((line >> 2) * 48 + (line & 3) * 4);
      store<f32>(place, high / 4);
      store<f32>(place, (middle - high) / 4, 16);
      store<f32>(place, (low - middle) / 4, 32);
      kept += middle * middle;
    }
    kept /= <f32>lines;
    // To the power that is heard at once, the lines add 2 kept / (1 - kept) times as much.
    this.drive.target = Mathf.sqrt((1 - kept) / (1 + kept)) / 2;
  }

  /**
   * Keeps what comes in, writes what is heard over it, weakens each band of each line, and mixes the lines of
   * each group with each other.
   */
  private decay(left: usize, right: usize): void {
    this.drive.begin();
    let drive = this.drive.factors;
    for (let i: usize = 0; i < pieceBytes; i += 16) {
      const fromLeft = f32x4.mul(v128.load(left + i), drive);
      const fromRight = f32x4.mul(v128.load(right + i), drive);
      v128.store(this.input + i, fromLeft);
      v128.store(this.input + pieceBytes + i, fromRight);
      // Until the shortest line answers, the room sounds of what goes into it.
      v128.store(left + i, f32x4.add(fromLeft, fromLeft));
      v128.store(right + i, f32x4.add(fromRight, fromRight));
      drive = f32x4.add(drive, this.drive.growth);
    }
    const lowShare = f32x4.splat(this.lowShare);
    const lowRest = f32x4.splat(1 - this.lowShare);
    const highShare = f32x4.splat(this.highShare);
    const highRest = f32x4.splat(1 - this.highShare);
    const step = f32x4.splat((pace * 4) / <f32>roomPiece);
    for (let group: usize = 0; group < 4; group++) {
      const gains = this.gains + group * 48;
      let whole = v128.load(gains);
      let middle = v128.load(gains, 16);
      let low = v128.load(gains, 32);
      const wanted = this.wantedGains + group * 48;
      const wholeSlope = f32x4.mul(step, f32x4.sub(v128.load(wanted), whole));
      const middleSlope = f32x4.mul(step, f32x4.sub(v128.load(wanted, 16), middle));
      const lowSlope = f32x4.mul(step, f32x4.sub(v128.load(wanted, 32), low));
      const states = this.states + group * 32;
      // Signs that no row of the matrix resembles keep the lines from being heard as echoes of themselves.
      const toLeft = f32x4.splat(group == 3 ? -hearing : hearing);
      const toRight = f32x4.splat(group == 2 ? -hearing : hearing);
      let under = v128.load(states);
      let deep = v128.load(states, 16);
      const rows = this.pieces + group * 4 * pieceBytes;
      for (let i: usize = 0; i < pieceBytes; i += 16) {
        const row = rows + i;
        // Four frames of four lines become four lines of four frames, and back.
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

        under = f32x4.add(f32x4.mul(under, highRest), f32x4.mul(a, highShare));
        deep = f32x4.add(f32x4.mul(deep, lowRest), f32x4.mul(a, lowShare));
        a = f32x4.add(f32x4.mul(a, whole), f32x4.add(f32x4.mul(under, middle), f32x4.mul(deep, low)));
        under = f32x4.add(f32x4.mul(under, highRest), f32x4.mul(b, highShare));
        deep = f32x4.add(f32x4.mul(deep, lowRest), f32x4.mul(b, lowShare));
        b = f32x4.add(f32x4.mul(b, whole), f32x4.add(f32x4.mul(under, middle), f32x4.mul(deep, low)));
        under = f32x4.add(f32x4.mul(under, highRest), f32x4.mul(c, highShare));
        deep = f32x4.add(f32x4.mul(deep, lowRest), f32x4.mul(c, lowShare));
        c = f32x4.add(f32x4.mul(c, whole), f32x4.add(f32x4.mul(under, middle), f32x4.mul(deep, low)));
        under = f32x4.add(f32x4.mul(under, highRest), f32x4.mul(d, highShare));
        deep = f32x4.add(f32x4.mul(deep, lowRest), f32x4.mul(d, lowShare));
        d = f32x4.add(f32x4.mul(d, whole), f32x4.add(f32x4.mul(under, middle), f32x4.mul(deep, low)));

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
      v128.store(states, audible(under));
      v128.store(states, audible(deep), 16);
    }
  }

  /**
   * Mixes the groups with each other and feeds the lines: left sound to even ones, right sound to odd ones.
   */
  private mix(): void {
    for (let line = 0; line < 4; line++) {
      let row = this.pieces + <usize>line * pieceBytes;
      let input = this.input + <usize>(line & 1) * pieceBytes;
      const place = this.bank.place(line);
      const place1 = this.bank.place(line + 4);
      const place2 = this.bank.place(line + 8);
      const place3 = this.bank.place(line + 12);
      for (let i: usize = 0; i < pieceBytes; i += 16) {
        const a = v128.load(row + i);
        const b = v128.load(row + i, 4 * pieceBytes);
        const c = v128.load(row + i, 8 * pieceBytes);
        const d = v128.load(row + i, 12 * pieceBytes);
        const fresh = v128.load(input + i);
        const sum = f32x4.add(a, b);
        const difference = f32x4.sub(a, b);
        const sum2 = f32x4.add(c, d);
        const difference2 = f32x4.sub(c, d);
        v128.store(place + i, audible(f32x4.add(f32x4.add(sum, sum2), fresh)));
        v128.store(place1 + i, audible(f32x4.sub(f32x4.add(difference, difference2), fresh)));
        v128.store(place2 + i, audible(f32x4.add(f32x4.sub(sum, sum2), fresh)));
        v128.store(place3 + i, audible(f32x4.add(f32x4.sub(difference, difference2), fresh)));
      }
    }
  }
}

/** What is left after some seconds of a sound that falls by 60 dB in `decay` seconds. */
function gainAfter(seconds: f32, decay: f32): f32 {
  return Mathf.exp((-3 * Mathf.LN10 * seconds) / decay);
}
