import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { FilterDesign } from '../kit/filter-design';
import { Gain } from '../kit/gain';
import { Sections } from '../kit/sections';
import { StereoMatrix } from '../kit/stereo-matrix';
import { truePeakDelay } from '../limiter/limiter';
import { LiveLimiter } from '../limiter/live-limiter';
import { Exciter, exciterLatency, lastMode } from '../mastering/exciter';
import { LiveRoom } from '../reverb/live-room';
import { Room } from '../reverb/room';
import { maxStereoFrames, StereoEffect } from './stereo-effect';

const lowShelf = 0;
const peak = 3;
const peakQ = 6;
const highShelf = 7;
const reverb = 10;
const exciterMode = 11;
const exciter = 12;
const width = 13;
const loudness = 14;
const output = 15;
const lowShelfQ = 16;
const highShelfQ = 17;

/** The parameters of each band of the equalizer, counted from its switch. */
const frequency = 1;
const gain = 2;

/** The gain at full loudness, and the ceiling for it, in dB. */
const maxLoudness: f32 = 12;
const ceiling: f32 = -0.3;
/** Replaces the ceiling while Loudness is 0. */
const noCeiling: f32 = 1000;
const release: f32 = 90;

const maxReverb: f32 = 0.6;

/** Kind 93: an equalizer, an exciter, a reverb, a widener and a loudness maximizer, in this order. */
export class Mastering extends StereoEffect {
  private design: FilterDesign;
  private equalizer: Sections = new Sections(3);
  private exciter: Exciter;
  private ambience: LiveRoom;
  private dryOnly: bool = true;
  private width: StereoMatrix = new StereoMatrix();
  private limiter: LiveLimiter;
  private lookahead: i32;
  private level: Gain = new Gain();

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.design = new FilterDesign(rate);
    this.exciter = new Exciter(rate, maxStereoFrames);
    this.ambience = new LiveRoom(rate);
    this.limiter = new LiveLimiter(rate, 2);
    this.lookahead = max(1, <i32>Math.floor(<f64>rate / 200 + 0.5)) - 1;
    setUpRoom(this.ambience.room);
  }

  latency(): i32 {
    return exciterLatency + this.lookahead;
  }

  clear(): void {
    this.equalizer.clear();
    this.exciter.clear();
    this.ambience.clear();
    this.limiter.clear();
  }

  tune(frames: i32): void {
    const rampFrames = this.rampFrames;
    this.tuneEqualizer(rampFrames);
    const mode = <i32>clamp(this.setting(exciterMode), 0, <f32>lastMode);
    this.exciter.tune(mode, clamp(this.value(exciter) / 100, 0, 1), frames, rampFrames);
    const ambience = this.value(reverb);
    const dryOnly = ambience <= 0 && frames == 0;
    if (this.dryOnly && !dryOnly) this.ambience.clear();
    this.dryOnly = dryOnly;
    // A sudden start would click in every reflection.
    const send: f32 = dryOnly ? 0 : 1;
    this.ambience.send.rampToWidth(send, send, rampFrames);
    const wet = clamp(ambience / 100, 0, 1) * maxReverb;
    this.ambience.wet.rampToWidth(wet, wet, frames);
    this.width.rampToWidth(1, 1 + clamp(this.value(width) / 100, -1, 1), frames);
    const loudnessAmount = clamp(this.value(loudness) / 100, 0, 1);
    const isLoud = this.setting(loudness) > 0;
    const limit = isLoud ? decibelsToGain(ceiling) : noCeiling;
    // The true-peak detector uses up part of the lookahead, which is too short for it at low rates.
    const limitsTruePeaks = isLoud && this.lookahead > truePeakDelay;
    this.limiter.set(this.lookahead - (limitsTruePeaks ? truePeakDelay : 0), true, limitsTruePeaks);
    this.limiter.rampTo(decibelsToGain(loudnessAmount * maxLoudness), limit, release, frames);
    this.level.rampToDecibels(clamp(this.value(output), -30, 18), frames);
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.equalizer.process(left, right, frames);
    this.exciter.process(left, right, frames);
    if (!this.dryOnly) this.ambience.process(left, right, frames);
    this.width.apply(left, right, frames);
    this.limiter.process(left, right - left, frames);
    this.level.applyToChannels(left, right - left, 2, frames);
  }

  private tuneEqualizer(rampFrames: i32): void {
    const low = this.equalizer.at(0);
    const middle = this.equalizer.at(1);
    const high = this.equalizer.at(2);
    this.design.lowShelf(
      low,
      this.frequencyOf(lowShelf),
      this.qOf(lowShelfQ),
      this.gainOf(lowShelf),
      rampFrames,
    );
    this.design.bell(middle, this.frequencyOf(peak), this.qOf(peakQ), this.gainOf(peak), rampFrames);
    this.design.highShelf(
      high,
      this.frequencyOf(highShelf),
      this.qOf(highShelfQ),
      this.gainOf(highShelf),
      rampFrames,
    );
  }

  private qOf(index: i32): f32 {
    return clamp(this.setting(index), 0.1, 10);
  }

  private frequencyOf(band: i32): f32 {
    return clamp(this.setting(band + frequency), 20, 20000);
  }

  private gainOf(band: i32): f32 {
    return this.isOn(band) ? clamp(this.setting(band + gain), -15, 15) : 0;
  }
}

/** Sets up a bright, medium-sized room whose tail ends within the two seconds that it gets. */
function setUpRoom(room: Room): void {
  room.setSize(500, 1.4, 0, 0.5, 1.4);
  room.late.setDecay(1.4, 1.4, 0.8);
  room.diffusion = 0.9;
  room.earlyLevel.target = 0.4;
  room.setLowCut(200, 0);
  room.setHighCut(11000, 0);
}
