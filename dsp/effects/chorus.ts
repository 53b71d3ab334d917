import { clamp } from '../kit/clamp';
import { DelayLine, tapHalfWidth } from '../kit/delay-line';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { LinearRamp } from '../kit/linear-ramp';
import { Voice, VoiceMix } from '../modulation/voice';
import { ModulatedEffect } from './modulated-effect';

const voices = 0;
const delay = 1;
const delaySpeed = 2;
const feedback = 3;
const spread = 4;
const depth = 5;
const levelSpeed = 6;
const width = 7;
const dry = 8;
const wet = 9;
const quality = 10;
const average = 11;
const binaural = 12;

const maxVoices = 8;
/** The modulation depth, as a share of the delay, and the highest pitch deviation that it may cause. */
const modulationDepth: f32 = 0.5;
const maxPitchDeviation: f32 = 0.06;
/** In seconds: 50 ms with modulation, the spread, and the delay between the ears. */
const maxDelay: f32 = 0.27;
/** The taps on each side for the interpolation without highest quality, which loses some highs. */
const shortHalfWidth = 2;

/** Kind 70: two to eight modulated copies with different delays and positions. */
export class Chorus extends ModulatedEffect {
  private leftLine: DelayLine;
  private rightLine: DelayLine;
  private voices: StaticArray<Voice>;
  private feedbackGain: LinearRamp = new LinearRamp();
  private dry: LinearRamp = new LinearRamp();
  private wet: LinearRamp = new LinearRamp();
  /** The crossfeed between the channels. */
  private crossfeed: LinearRamp = new LinearRamp();
  /** The number of voices, and their shortest delay, in frames. */
  private activeVoices: i32 = 0;
  private lastCount: f32 = 0;
  private minDelay: f32 = 0;
  private lastMinDelay: f32 = 0;
  private sum: VoiceMix = new VoiceMix();

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.leftLine = new DelayLine(<i32>(maxDelay * rate));
    this.rightLine = new DelayLine(<i32>(maxDelay * rate));
    this.voices = new StaticArray<Voice>(maxVoices);
    for (let i = 0; i < maxVoices; i++) this.voices[i] = new Voice(rate, i);
  }

  clear(): void {
    super.clear();
    this.leftLine.clear();
    this.rightLine.clear();
    for (let i = 0; i < maxVoices; i++) this.voices[i].clear();
  }

  protected updateModulation(): void {
    const atOnce = this.isCleared;
    const count = clamp(this.value(voices), 2, <f32>maxVoices);
    const centerDelay = clamp(this.value(delay), 1, 50) / 1000;
    const speed = clamp(this.value(delaySpeed), 0.02, 12);
    const delayRange = min(modulationDepth * centerDelay, maxPitchDeviation / (Mathf.PI * speed));
    const spreadRange = clamp(this.value(spread), 0, 200) / 1000;
    this.activeVoices = <i32>ceil(max(count, atOnce ? 0 : this.lastCount));
    this.lastCount = count;
    const planned = atOnce ? maxVoices : this.activeVoices;
    for (let i = 0; i < planned; i++) {
      const voice = this.voices[i];
      // While the number of voices changes, the last one fades.
      const gain = clamp(count - <f32>i, 0, 1);
      voice.planDelay(centerDelay - delayRange / 2 + spreadRange * voice.phase, delayRange, speed, atOnce);
      voice.planLevel(
        gain,
        clamp(this.value(depth), 0, 15),
        clamp(this.value(levelSpeed), 0.02, 30),
        clamp(this.value(width) / 100, 0, 1),
        clamp(this.value(binaural), 0, 1),
        atOnce,
      );
    }
    // Delays ramp from their last value.
    const minDelay = (centerDelay - delayRange / 2) * this.rate;
    this.minDelay = atOnce ? minDelay : min(minDelay, this.lastMinDelay);
    this.lastMinDelay = minDelay;
    this.feedbackGain.rampTo(clamp(this.value(feedback) / 100, 0, 0.9) / count, atOnce);
    this.dry.rampTo(clamp(this.value(dry) / 100, 0, 2), atOnce);
    this.wet.rampTo(clamp(this.value(wet) / 100, 0, 2) / Mathf.sqrt(count), atOnce);
    this.crossfeed.rampTo(clamp(this.value(average), 0, 1) / 2, atOnce);
  }

  protected renderModulated(left: usize, right: usize, from: i32, count: i32): void {
    while (count > 0) {
      // A block must not be longer than the shortest delay.
      const block = max(1, min(count, <i32>this.minDelay - tapHalfWidth));
      this.renderBlock(left, right, from, block);
      left = pointerTo(left, block);
      right = pointerTo(right, block);
      from += block;
      count -= block;
    }
  }

  private renderBlock(left: usize, right: usize, from: i32, count: i32): void {
    const halfWidth = this.isOn(quality) ? tapHalfWidth : shortHalfWidth;
    const sum = this.sum;
    sum.clear();
    for (let i = 0; i < this.activeVoices; i++) {
      this.voices[i].add(this.leftLine, this.rightLine, from, count, halfWidth, sum);
    }
    for (let i = 0; i < count; i++) {
      const leftSample = floatAt(left, i);
      const rightSample = floatAt(right, i);
      const exchange = this.crossfeed.next() * (rightSample - leftSample);
      const feedbackGain = this.feedbackGain.next();
      this.leftLine.push(leftSample + exchange + feedbackGain * floatAt(sum.leftFeedback, i));
      this.rightLine.push(rightSample - exchange + feedbackGain * floatAt(sum.rightFeedback, i));
      const dry = this.dry.next();
      const wet = this.wet.next();
      setFloat(left, i, dry * leftSample + wet * floatAt(sum.left, i));
      setFloat(right, i, dry * rightSample + wet * floatAt(sum.right, i));
    }
  }
}
