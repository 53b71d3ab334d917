import { clamp } from '../kit/clamp';
import { DelayLine } from '../kit/delay-line';
import { FilterDesign } from '../kit/filter-design';
import { addFloats, copyFloats, floatAt, sanitizeSamples, setFloat } from '../kit/floats';
import { FractionalTap } from '../kit/fractional-tap';
import { Gain } from '../kit/gain';
import { Lfo, lfoFrames } from '../kit/lfo';
import { LinearRamp } from '../kit/linear-ramp';
import { allocateFloats } from '../kit/memory';
import { Saturation } from '../kit/saturation';
import { Sections } from '../kit/sections';
import { smoothstep } from '../kit/smoothstep';
import { SweptEffect } from './swept-effect';

const mode = 0;
const dryLevel = 1;
const wetLevel = 2;
const time = 3;
const feedback = 4;
const trash = 5;
const spread = 6;
const lowCut = 7;
const highCut = 8;

const analog = 2;

const longestTime: f32 = 8;
/** The additional delay of the right channel at a spread of 100 %, as a share of the delay. */
const spreadShare: f32 = 0.08;

/** Wow and flutter: the speed of a tape varies slowly with its reels, and faster with its capstan. In Hz. */
const reelSpeed = 0.6;
const capstanSpeed = 5.3;
const capstanShare: f32 = 0.2;
const mostWaver: f32 = 0.003;
const longestWaver: f32 = 0.0004;

/**
 * The delay glides to a new value, which bends the pitch, as when a tape changes its speed. If the speed would have to
 * be much higher, the sound is faded out for a moment instead, and in again at the new delay.
 */
const moveSeconds: f32 = 0.3;
const longestMove: f32 = 0.3;
const liftSeconds: f32 = 0.02;

/** The drive of the saturation for each medium, and how much full Trash adds. */
const tapeDrive: f32 = 0.6;
const analogDrive: f32 = 0.9;
const trashDrive: f32 = 8;
const tubeBias: f32 = 0.4;

/**
 * Kind 62: a tape echo or a bucket-brigade delay. Every repeat is saturated and loses lows and highs. Tape has wow and
 * flutter, and with a tube an asymmetric saturation. The bucket-brigade device has a steady pitch, steeper filters and
 * an earlier saturation.
 */
export class AnalogDelay extends SweptEffect {
  private left: Loop = new Loop(this.rate);
  private right: Loop = new Loop(this.rate);
  private design: FilterDesign = new FilterDesign(this.rate);
  private filters: Sections = new Sections(4);
  private reel: Lfo = new Lfo(this.rate);
  private capstan: Lfo = new Lfo(this.rate);
  private reelRow: usize = allocateFloats(lfoFrames);
  private capstanRow: usize = allocateFloats(lfoFrames);
  private drive: f32 = 0;
  private bias: f32 = 0;

  clear(): void {
    super.clear();
    this.left.clear();
    this.right.clear();
    this.filters.clear();
    this.reel.restart(0.25);
    this.capstan.restart(0.25);
  }

  tune(step: i32): void {
    const frames = this.slideFrames;
    const isAnalog = <i32>this.setting(mode) == analog;
    this.design.onePoleHighpass(this.filters.at(0), clamp(this.setting(lowCut), 10, 2000), frames);
    const edge = clamp(this.setting(highCut), 500, 20000);
    this.design.butterworth(this.filters, 1, edge, isAnalog ? 4 : 2, false, frames);
    if (!isAnalog) this.filters.at(2).rampToBypass(frames);
    this.design.restoreHighs(this.filters.at(3));

    const grit = clamp(this.value(trash) / 100, 0, 1);
    const medium = clamp(this.value(mode), 0, <f32>analog);
    this.drive = tapeDrive + max<f32>(0, medium - 1) * (analogDrive - tapeDrive) + trashDrive * grit * grit;
    this.bias = (tubeBias * (1 - abs(medium - 1))) / this.drive;
    // Compensates the level that the saturation costs.
    const lift = Mathf.sqrt(1 + 0.06 * this.drive * this.drive);
    const back = clamp(this.value(feedback) / 100, 0, 2);
    const dry = clamp(this.value(dryLevel) / 100, 0, 2);
    const wet = clamp(this.value(wetLevel) / 100, 0, 2) * lift;
    this.left.slide(dry, wet, back, step);
    this.right.slide(dry, wet, back, step);
  }

  protected plan(): void {
    const wanted = (clamp(this.setting(time), 10, 8000) / 1000) * this.rate;
    const wavers: f32 = 1 - clamp(this.value(mode) - 1, 0, 1);
    const later: f32 = 1 + spreadShare * clamp(this.setting(spread) / 100, 0, 2);
    this.left.head.moveTo(wanted, wavers, this.fresh);
    this.right.head.moveTo(later * wanted, wavers, this.fresh);
    this.reel.setFrequency(reelSpeed);
    this.capstan.setFrequency(capstanSpeed);
    this.reel.writeSine(this.reelRow, 0);
    this.capstan.writeSine(this.capstanRow, 0);
    this.reel.advance();
    this.capstan.advance();
    for (let i = 0; i < lfoFrames; i++) {
      const reel: f32 = 2 * floatAt(this.reelRow, i) - 1;
      const capstan: f32 = 2 * floatAt(this.capstanRow, i) - 1;
      const waver = reel + capstanShare * (capstan - reel);
      setFloat(this.left.delays, i, this.left.head.nextDelay(waver));
      setFloat(this.right.delays, i, this.right.head.nextDelay(waver));
    }
  }

  protected renderPlanned(left: usize, right: usize, from: i32, count: i32): void {
    this.left.hear(from, count, this.drive, this.bias);
    this.right.hear(from, count, this.drive, this.bias);
    this.filters.process(this.left.echo, this.right.echo, count);
    this.left.finish(left, count);
    this.right.finish(right, count);
  }
}

/** The feedback loop of one channel. */
class Loop {
  /** The delay of each of the 32 planned samples, in frames. */
  delays: usize = allocateFloats(lfoFrames);
  echo: usize = allocateFloats(lfoFrames);
  private sent: usize = allocateFloats(lfoFrames);
  private line: DelayLine;
  readonly head: Head;
  private tap: FractionalTap = new FractionalTap();
  private saturation: Saturation = new Saturation();
  private dry: Gain = new Gain();
  private wet: Gain = new Gain();
  private back: Gain = new Gain();

  constructor(rate: f32) {
    this.head = new Head(rate);
    const furthest = longestTime * (1 + 2 * spreadShare) * (1 + mostWaver);
    this.line = new DelayLine(<i32>(furthest * rate) + lfoFrames);
  }

  clear(): void {
    this.line.clear();
    this.saturation.clear();
  }

  slide(dry: f32, wet: f32, back: f32, frames: i32): void {
    this.dry.rampTo(dry, frames);
    this.wet.rampTo(wet, frames);
    this.back.rampTo(back, frames);
  }

  /** Reads the next samples of the echo from the delay line, and saturates them. */
  hear(from: i32, count: i32, drive: f32, bias: f32): void {
    for (let i = 0; i < count; i++) {
      // The saturation adds half a sample of delay.
      this.tap.setDelay(floatAt(this.delays, from + i) - <f32>i - 0.5);
      setFloat(this.echo, i, this.head.contact.next() * this.tap.read(this.line));
    }
    this.saturation.apply(this.echo, count, drive, bias);
  }

  /** Sends the sound and its echo on their way, and mixes them. */
  finish(samples: usize, count: i32): void {
    copyFloats(this.sent, this.echo, count);
    this.back.apply(this.sent, count);
    addFloats(this.sent, samples, count);
    sanitizeSamples(this.sent, count);
    this.line.write(this.sent, count);
    this.dry.apply(samples, count);
    this.wet.apply(this.echo, count);
    addFloats(samples, this.echo, count);
  }
}

/** The playback head of a channel. */
class Head {
  /** Its gain: 0 while it is lifted off the tape. */
  readonly contact: LinearRamp = new LinearRamp();
  private touch: f32 = 1;
  /** The current delay and its target, in frames. */
  private place: f32 = 0;
  private aim: f32 = 0;
  private delay: LinearRamp = new LinearRamp();
  private waver: LinearRamp = new LinearRamp();

  constructor(private rate: f32) {}

  /** Plans the next 32 frames on the way to a delay of `wanted` frames. `wavers` is the amount of wow and flutter. */
  moveTo(wanted: f32, wavers: f32, atOnce: bool): void {
    const isFar = abs(wanted - this.aim) > longestMove * this.rate;
    const lands = atOnce || (isFar && this.touch == 0);
    const share: f32 = 1 - Mathf.exp((-2 * <f32>lfoFrames) / (moveSeconds * this.rate));
    if (lands) this.place = this.aim = wanted;
    else if (!isFar) this.aim += share * (wanted - this.aim);
    this.place += share * (this.aim - this.place);
    this.delay.rampTo(this.place, lands);
    this.waver.rampTo(wavers * min(mostWaver * this.place, longestWaver * this.rate), lands);
    const step = <f32>lfoFrames / (liftSeconds * this.rate);
    this.touch = atOnce ? 1 : clamp(this.touch + (isFar && !lands ? -step : step), 0, 1);
    this.contact.rampTo(smoothstep(this.touch), atOnce);
  }

  nextDelay(waver: f32): f32 {
    return this.delay.next() + this.waver.next() * waver;
  }
}
