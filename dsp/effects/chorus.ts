import { clamp } from '../kit/clamp';
import { DelayLine, tapHalfWidth } from '../kit/delay-line';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { LinearRamp } from '../kit/linear-ramp';
import { Voice, VoiceMix } from '../modulation/voice';
import { SweptEffect } from './swept-effect';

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

const mostVoices = 8;
/** The modulation depth, as a share of the delay, and the highest pitch deviation that it may cause. */
const wander: f32 = 0.5;
const mostBend: f32 = 0.06;
/** In seconds: 50 ms with modulation, the spread, and the delay between the ears. */
const longestDelay: f32 = 0.27;
/** The taps on each side for the interpolation without highest quality, which loses some highs. */
const simpleReach = 2;

/** Kind 70: two to eight modulated copies with different delays and positions. */
export class Chorus extends SweptEffect {
  private leftLine: DelayLine;
  private rightLine: DelayLine;
  private voices: StaticArray<Voice>;
  private back: LinearRamp = new LinearRamp();
  private dry: LinearRamp = new LinearRamp();
  private wet: LinearRamp = new LinearRamp();
  /** The crossfeed between the channels. */
  private mixed: LinearRamp = new LinearRamp();
  /** The number of voices, and their shortest delay, in frames. */
  private heard: i32 = 0;
  private latestCount: f32 = 0;
  private nearest: f32 = 0;
  private latest: f32 = 0;
  private sum: VoiceMix = new VoiceMix();

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.leftLine = new DelayLine(<i32>(longestDelay * rate));
    this.rightLine = new DelayLine(<i32>(longestDelay * rate));
    this.voices = new StaticArray<Voice>(mostVoices);
    for (let i = 0; i < mostVoices; i++) this.voices[i] = new Voice(rate, i);
  }

  clear(): void {
    super.clear();
    this.leftLine.clear();
    this.rightLine.clear();
    for (let i = 0; i < mostVoices; i++) this.voices[i].clear();
  }

  protected plan(): void {
    const fresh = this.fresh;
    const count = clamp(this.value(voices), 2, <f32>mostVoices);
    const middle = clamp(this.value(delay), 1, 50) / 1000;
    const speed = clamp(this.value(delaySpeed), 0.02, 12);
    const way = min(wander * middle, mostBend / (Mathf.PI * speed));
    const range = clamp(this.value(spread), 0, 200) / 1000;
    this.heard = <i32>ceil(max(count, fresh ? 0 : this.latestCount));
    this.latestCount = count;
    const planned = fresh ? mostVoices : this.heard;
    for (let i = 0; i < planned; i++) {
      const voice = this.voices[i];
      // While the number of voices changes, the last one fades.
      const share = clamp(count - <f32>i, 0, 1);
      voice.planDelay(middle - way / 2 + range * voice.phase, way, speed, fresh);
      voice.planLevel(
        share,
        clamp(this.value(depth), 0, 15),
        clamp(this.value(levelSpeed), 0.02, 30),
        clamp(this.value(width) / 100, 0, 1),
        clamp(this.value(binaural), 0, 1),
        fresh,
      );
    }
    // Delays glide there from where they were.
    const nearest = (middle - way / 2) * this.rate;
    this.nearest = fresh ? nearest : min(nearest, this.latest);
    this.latest = nearest;
    this.back.rampTo(clamp(this.value(feedback) / 100, 0, 0.9) / count, fresh);
    this.dry.rampTo(clamp(this.value(dry) / 100, 0, 2), fresh);
    this.wet.rampTo(clamp(this.value(wet) / 100, 0, 2) / Mathf.sqrt(count), fresh);
    this.mixed.rampTo(clamp(this.value(average), 0, 1) / 2, fresh);
  }

  protected renderPlanned(left: usize, right: usize, from: i32, count: i32): void {
    while (count > 0) {
      // No voice may hear what is still to come.
      const piece = max(1, min(count, <i32>this.nearest - tapHalfWidth));
      this.renderPiece(left, right, from, piece);
      left = pointerTo(left, piece);
      right = pointerTo(right, piece);
      from += piece;
      count -= piece;
    }
  }

  private renderPiece(left: usize, right: usize, from: i32, count: i32): void {
    const reach = this.isOn(quality) ? tapHalfWidth : simpleReach;
    const sum = this.sum;
    sum.clear();
    for (let i = 0; i < this.heard; i++) {
      this.voices[i].add(this.leftLine, this.rightLine, from, count, reach, sum);
    }
    for (let i = 0; i < count; i++) {
      const leftSample = floatAt(left, i);
      const rightSample = floatAt(right, i);
      const exchange = this.mixed.next() * (rightSample - leftSample);
      const back = this.back.next();
      this.leftLine.push(leftSample + exchange + back * floatAt(sum.leftBack, i));
      this.rightLine.push(rightSample - exchange + back * floatAt(sum.rightBack, i));
      const dry = this.dry.next();
      const wet = this.wet.next();
      setFloat(left, i, dry * leftSample + wet * floatAt(sum.left, i));
      setFloat(right, i, dry * rightSample + wet * floatAt(sum.right, i));
    }
  }
}
