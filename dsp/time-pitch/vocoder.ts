import { copyFloats, floatAt, multiplyFloats, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { noAttack } from './attack-finder';
import { Frames, spareBins } from './frames';
import { productOf } from './likeness';
import { PhaseSpread } from './phase-spread';
import { Tape } from './tape';
import { TimeMap } from './time-map';

/** Beyond this, the parts of a sound would leave the frame that they are in. */
const mostStretch: f64 = 2;

/** Seconds in which frames begin or end at an attack, and how much ahead of its place they do. */
const fadeSeconds: f32 = 0.003;
const aheadSeconds: f32 = 0.0005;

/** Sounds that bring so many times the power that there was belong to an attack. The rest are notes that go on. */
const bassRise: f32 = 2;
const trebleRise: f32 = 4;

/** Below the first frequency all is bass, above the second nothing. */
const bassEnd: f32 = 200;
const trebleStart: f32 = 400;

/**
 * A phase vocoder for the bass or for all above it: overlapping frames are heard at other times than their own, their
 * phases turned to match. No frame holds the sounds on both sides of an attack, which would smear it.
 */
export class Vocoder {
  private frames: Frames;
  private spread: PhaseSpread;
  /** The share of each bin that is heard from here. */
  private shares: usize;
  /** Spectra of the latest frame, of the sound a hop before the next frame, of that, and of what is heard of it. */
  private heard: usize;
  private before: usize;
  private next: usize;
  private turned: usize;
  /** The windows of the latest frame and of the next one. */
  private heardWindow: usize;
  private window: usize;
  private ahead: f64;
  private fadeLength: i32;
  private place: i64 = 0;
  private started: bool = false;
  /** The last attack that frames have passed. */
  private passed: f64 = 0;
  /** The last two attacks that were judged, and whether they cut frames. */
  private judged: f64 = noAttack;
  private cuts: bool;
  private judgedBefore: f64 = noAttack;
  private cutBefore: bool = false;

  constructor(
    input: Tape,
    firstChannel: i32,
    private channels: i32,
    private map: TimeMap,
    rate: f32,
    size: i32,
    private hop: i32,
    room: i32,
    private isBass: bool,
  ) {
    const frames = new Frames(input, firstChannel, channels, size, room);
    const bins = isBass ? min(frames.bins, <i32>((trebleStart * <f32>size) / rate) + 2) : frames.bins;
    this.frames = frames;
    this.cuts = !isBass;
    this.ahead = <f64>(aheadSeconds * rate);
    this.fadeLength = max(1, <i32>(fadeSeconds * rate));
    this.spread = new PhaseSpread(bins);
    this.shares = allocateFloats(bins + spareBins);
    for (let bin = 0; bin < bins; bin++) {
      const frequency = (<f32>bin * rate) / <f32>size;
      const treble = max<f32>(0, min<f32>(1, (frequency - bassEnd) / (trebleStart - bassEnd)));
      setFloat(this.shares, bin, isBass ? <f32>1 - treble : treble);
    }
    this.heard = frames.allocateSpectra();
    this.before = frames.allocateSpectra();
    this.next = frames.allocateSpectra();
    this.turned = frames.allocateSpectra();
    this.heardWindow = allocateFloats(frames.span);
    this.window = allocateFloats(frames.span);
  }

  /**
   * Lets the sound around `place` be heard around `time`. A vocoder for the bass that has just taken the same gives
   * its phases to the notes that both hear.
   */
  take(place: i64, time: f64, bass: Vocoder | null): void {
    const heard = this.heard;
    this.heard = this.next;
    this.next = heard;
    const window = this.heardWindow;
    this.heardWindow = this.window;
    this.window = window;
    copyFloats(window, this.frames.window, this.frames.span);
    const attack = this.map.attackBefore(<f64>place + this.ahead);
    this.cutStart(attack, place, time);
    this.cutEnd(this.map.attackAfter(<f64>place + this.ahead), place, time);
    this.frames.transform(place, this.next, window);
    // At the original speed, all phases go on as they did.
    if (this.started && place != this.place + this.hop) this.follow(place, bass);
    if (attack > this.passed) {
      this.passed = attack;
      this.release();
    }
    this.started = true;
    this.place = place;
    for (let c = 0; c < this.channels; c++) {
      const re = this.frames.re(this.turned, c);
      const im = this.frames.im(this.turned, c);
      this.spread.turn(this.frames.re(this.next, c), this.frames.im(this.next, c), re, im);
      multiplyFloats(re, this.shares, this.spread.bins);
      multiplyFloats(im, this.shares, this.spread.bins);
    }
    this.frames.add(this.turned, this.hop, window);
  }

  /** Adds the sound that begins `from` samples into what is complete to a row. */
  read(channel: i32, from: i32, target: usize, count: i32): void {
    this.frames.read(channel, from, target, count);
  }

  /** Lets the window begin at the attack before its middle. */
  private cutStart(attack: f64, place: i64, time: f64): void {
    const passed = <f64>place - attack;
    const heard = time - this.map.heardAt(attack);
    // Frames that are out of time with the attack leave it to those that are not. The bass has too few for that.
    const left = this.isBass ? 0 : Math.min(this.map.after, 2 * Math.abs(heard - passed));
    const since = Math.min(passed, heard) + this.ahead - left;
    const span = this.frames.span;
    const start = span / 2 - <i32>Math.min(span, Math.round(since));
    if (start <= 0 || !this.isCutBy(attack)) return;
    for (let i = min(start, span) - 1; i >= 0; i--) this.fade(i, start - i);
  }

  /** Lets the window end at the attack after its middle. */
  private cutEnd(attack: f64, place: i64, time: f64): void {
    if (attack == noAttack) return;
    const span = this.frames.span;
    const until = Math.min(attack - <f64>place, this.map.heardAt(attack) - time) - this.ahead;
    const end = span / 2 + <i32>Math.min(span, Math.round(until)) - this.fadeLength;
    if (end >= span || !this.isCutBy(attack)) return;
    for (let i = max(0, end); i < span; i++) this.fade(i, i - end);
  }

  private fade(i: i32, distance: i32): void {
    const share = max<f32>(0, <f32>1 - <f32>distance / <f32>this.fadeLength);
    setFloat(this.window, i, floatAt(this.window, i) * share);
  }

  /** Whether frames end at an attack. Those of the treble always do; notes of the bass need whole ones to go on. */
  private isCutBy(attack: f64): bool {
    if (!this.isBass || attack == this.judged) return this.cuts;
    if (attack == this.judgedBefore) return this.cutBefore;
    this.judgedBefore = this.judged;
    this.cutBefore = this.cuts;
    this.judged = attack;
    const span = this.frames.span;
    this.cuts = this.powerAt(<i64>attack + span / 4) > bassRise * this.powerAt(<i64>attack - span / 2);
    return this.cuts;
  }

  private powerAt(place: i64): f32 {
    this.frames.transform(place, this.before);
    let sum: f32 = 0;
    for (let c = 0; c < this.channels; c++) {
      const re = this.frames.re(this.before, c);
      const im = this.frames.im(this.before, c);
      const count = this.spread.bins;
      sum += productOf(re, re, count) + productOf(im, im, count);
    }
    return sum;
  }

  /** Turns the phases of the next frame so that it goes on from the one heard last. */
  private follow(place: i64, bass: Vocoder | null): void {
    const frames = this.frames;
    frames.transform(place - this.hop, this.before, this.heardWindow);
    this.spread.begin();
    for (let c = 0; c < this.channels; c++) {
      this.spread.add(
        frames.re(this.next, c),
        frames.im(this.next, c),
        frames.re(this.heard, c),
        frames.im(this.heard, c),
        frames.re(this.before, c),
        frames.im(this.before, c),
      );
    }
    const passed = Math.max(1, <f64>(place - this.place));
    // Half of the way that phases would spread in theory sounds best.
    const stretch = 0.5 + 0.5 * Math.min(mostStretch, <f64>this.hop / passed);
    this.spread.settle(<f32>stretch, this.lean, bass ? bass.spread : null);
  }

  /** How far the middle of a cut frame's sound lies from that of the frame, as an angle from bin to bin. */
  private get lean(): f32 {
    const span = this.frames.span;
    let sum: f32 = 1e-9;
    let moment: f32 = 0;
    for (let i = 0; i < span; i++) {
      const weight = floatAt(this.window, i);
      sum += weight;
      moment += weight * <f32>(i - span / 2);
    }
    return (<f32>(-2 * Math.PI) * moment) / (sum * <f32>this.frames.size);
  }

  /** An attack has come: its partials sound as they were. */
  private release(): void {
    const frames = this.frames;
    this.spread.beginAttack();
    for (let c = 0; c < this.channels; c++) {
      this.spread.compare(
        frames.re(this.heard, c),
        frames.im(this.heard, c),
        frames.re(this.next, c),
        frames.im(this.next, c),
      );
    }
    this.spread.release(this.isBass ? bassRise : trebleRise);
  }
}
