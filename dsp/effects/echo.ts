import { clamp } from '../kit/clamp';
import { CrossfadingTap } from '../kit/crossfading-tap';
import { DelayLine } from '../kit/delay-line';
import { FilterDesign } from '../kit/filter-design';
import { addFloats, copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { GraphicGains } from '../kit/graphic-gains';
import { toFrames } from '../kit/lookahead';
import { allocateFloats } from '../kit/memory';
import { Sections } from '../kit/sections';
import { softClip } from '../kit/soft-clip';
import { StereoMatrix } from '../kit/stereo-matrix';
import { maxStereoFrames, StereoEffect } from './stereo-effect';

/** Both channels have a time, a feedback and a level. */
const time = 0;
const feedback = 1;
const level = 2;
const right = 3;
const lock = 6;
const bounce = 7;
const firstBand = 8;
const dryLevel = 16;

const maxDelay: f32 = 5000;

const bands = 8;
const centers = memory.data<f32>([100, 200, 400, 800, 1600, 3200, 6400, 12800]);
const octaveQ = Math.SQRT2;

/** Kind 61: echoes with an equalizer in the feedback loop. */
export class Echo extends StereoEffect {
  private leftLine: DelayLine = new DelayLine(toFrames(maxDelay, this.rate));
  private rightLine: DelayLine = new DelayLine(toFrames(maxDelay, this.rate));
  private leftTap: CrossfadingTap = new CrossfadingTap(this.rate);
  private rightTap: CrossfadingTap = new CrossfadingTap(this.rate);
  private design: FilterDesign = new FilterDesign(this.rate);
  private equalizer: Sections = new Sections(bands);
  private gains: GraphicGains = new GraphicGains(this.rate, centers, bands, octaveQ, true);
  private sliders: usize = allocateFloats(bands);
  /** The routing of the input and of the echoes to the delay lines, and their output levels. */
  private send: StereoMatrix = new StereoMatrix();
  private feedbackMatrix: StereoMatrix = new StereoMatrix();
  private dry: StereoMatrix = new StereoMatrix();
  private wet: StereoMatrix = new StereoMatrix();
  private leftEcho: usize = allocateFloats(maxStereoFrames);
  private rightEcho: usize = allocateFloats(maxStereoFrames);
  private leftFeedback: usize = allocateFloats(maxStereoFrames);
  private rightFeedback: usize = allocateFloats(maxStereoFrames);
  private leftInput: usize = allocateFloats(maxStereoFrames);
  private rightInput: usize = allocateFloats(maxStereoFrames);

  clear(): void {
    this.leftLine.clear();
    this.rightLine.clear();
    this.leftTap.clear();
    this.rightTap.clear();
    this.equalizer.clear();
  }

  tune(_step: i32): void {
    const frames = this.rampFrames;
    this.leftTap.setDelay(this.delay(0));
    this.rightTap.setDelay(this.delay(right));
    const leftFeedback = this.factor(feedback);
    const rightFeedback = this.factor(right + feedback);
    if (this.isOn(bounce)) {
      // Both channels start on the left, so that centred sound bounces from side to side, too.
      this.send.rampTo(0.5, 0.5, 0, 0, frames);
      this.feedbackMatrix.rampTo(0, rightFeedback, leftFeedback, 0, frames);
    } else {
      this.send.rampTo(1, 0, 0, 1, frames);
      this.feedbackMatrix.rampTo(leftFeedback, 0, 0, rightFeedback, frames);
    }
    const dry = clamp(this.setting(dryLevel) / 100, 0, 1);
    this.dry.rampTo(dry, 0, 0, dry, frames);
    this.wet.rampTo(this.factor(level), 0, 0, this.factor(right + level), frames);
    this.tuneEqualizer(frames);
  }

  /** The setting of the left channel counts for both while they are locked. */
  private channelSetting(index: i32): f32 {
    return this.setting(index >= right && this.isOn(lock) ? index - right : index);
  }

  private factor(index: i32): f32 {
    return clamp(this.channelSetting(index) / 100, 0, 1);
  }

  private delay(channel: i32): i32 {
    return max(1, toFrames(clamp(this.channelSetting(channel + time), 1, maxDelay), this.rate));
  }

  private tuneEqualizer(frames: i32): void {
    for (let i = 0; i < bands; i++) setFloat(this.sliders, i, clamp(this.setting(firstBand + i), -24, 15));
    this.gains.update(this.sliders);
    const last = this.gains.bandCount - 1;
    for (let i = 0; i <= last; i++) {
      const section = this.equalizer.at(i);
      const center = floatAt(centers, i);
      const gain = floatAt(this.gains.gains, i);
      if (i == 0) this.design.firstOrderLowShelf(section, center * Math.SQRT2, gain, frames);
      else if (i == last) this.design.firstOrderHighShelf(section, center * Math.SQRT1_2, gain, frames);
      else this.design.constantQBell(section, center, octaveQ, gain, frames);
    }
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    while (frames > 0) {
      // A block must not be longer than the shortest delay.
      const count = min(frames, min(this.leftTap.minDelay, this.rightTap.minDelay));
      this.leftTap.read(this.leftLine, 0, this.leftEcho, count);
      this.rightTap.read(this.rightLine, 0, this.rightEcho, count);
      this.equalizer.process(this.leftEcho, this.rightEcho, count);
      softClip(this.leftEcho, count);
      softClip(this.rightEcho, count);
      this.writeDelayLines(left, right, count);
      this.dry.apply(left, right, count);
      this.wet.apply(this.leftEcho, this.rightEcho, count);
      addFloats(left, this.leftEcho, count);
      addFloats(right, this.rightEcho, count);
      left = pointerTo(left, count);
      right = pointerTo(right, count);
      frames -= count;
    }
  }

  /** Writes the input and the feedback to the delay lines. */
  private writeDelayLines(left: usize, right: usize, count: i32): void {
    copyFloats(this.leftInput, left, count);
    copyFloats(this.rightInput, right, count);
    copyFloats(this.leftFeedback, this.leftEcho, count);
    copyFloats(this.rightFeedback, this.rightEcho, count);
    this.send.apply(this.leftInput, this.rightInput, count);
    this.feedbackMatrix.apply(this.leftFeedback, this.rightFeedback, count);
    addFloats(this.leftInput, this.leftFeedback, count);
    addFloats(this.rightInput, this.rightFeedback, count);
    this.leftLine.write(this.leftInput, count);
    this.rightLine.write(this.rightInput, count);
  }
}
