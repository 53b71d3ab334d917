import { clamp } from '../kit/clamp';
import { pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { Compressor } from '../levels/compressor';
import { StereoDetector } from '../levels/detector';
import { Expander } from '../levels/expander';
import { levelsPerSecond, pauseDepth, SpeechLevel } from '../levels/speech-level';
import { StereoEffect } from './stereo-effect';

const target = 0;
const amount = 1;
const gateOn = 2;
const gateThreshold = 3;
const attack = 4;
const release = 5;
const maxBoost = 6;
const maxCut = 7;
const dynamicRange = 8;
const boostLow = 9;

/** The expansion ratio of the gate. */
const gateRatio: f32 = 4;
const gateKnee: f32 = 6;
const gateAttack: f32 = 5;
const gateRelease: f32 = 200;

/** The hold time of the gain in a pause, in seconds. Then it returns to 0 dB, so as not to raise the background. */
const holdSeconds: f64 = 1;

/**
 * The time constant of the gain when speech begins, in seconds. It grows with the duration of the speech, up to the set
 * attack or release time.
 */
const initialSeconds: f64 = 0.2;

/**
 * When speech resumes, its former gain returns with this time constant, in seconds. Higher: the first syllable is soft.
 */
const resumeSeconds: f64 = 0.02;
/** The number of intervals over which the former gain returns. */
const resumeIntervals: i32 = 15;

/**
 * The release time, in ms, of a limiter that prevents clipping when a loud word follows soft ones, which were boosted.
 */
const peakRelease: f32 = 200;

/** Kind 36: brings speech to a target level by automatic gain riding. */
export class SpeechLeveler extends StereoEffect {
  private detector: StereoDetector = new StereoDetector(this.rate);
  private gate: Expander = new Expander(this.rate);
  private speech: SpeechLevel = new SpeechLevel();
  private level: Gain = new Gain();
  private peakDetector: StereoDetector = new StereoDetector(this.rate);
  private peakLimiter: Compressor = new Compressor(this.rate);
  /** In dB. */
  private gain: f64 = 0;
  /** The gain and the level of the speaker before the last long pause, in dB. */
  private formerGain: f64 = 0;
  private formerLevel: f64 = 0;
  private isPausing: bool = false;
  /** The number of intervals with speech so far. The time constants of the gain grow with it. */
  private speechIntervals: i32 = 0;
  /** The number of intervals in which the former gain has returned since the last long pause. */
  private resumedIntervals: i32 = 0;
  /** Frames until the next update of the gain. */
  private framesLeft: i32 = 0;

  clear(): void {
    this.detector.restart();
    this.gate.restart();
    this.speech.restart();
    this.level.rampTo(1, 0);
    this.peakDetector.restart();
    this.peakLimiter.restart();
    this.peakLimiter.amount.rampTo(0, 0);
    this.peakLimiter.curve.setLimit(0);
    this.peakLimiter.setTimes(0, peakRelease);
    this.gain = 0;
    this.formerGain = 0;
    this.formerLevel = 0;
    this.isPausing = false;
    this.speechIntervals = 0;
    this.resumedIntervals = 0;
    this.framesLeft = this.interval;
  }

  tune(frames: i32): void {
    this.detector.set(1, 1);
    if (this.gate.amount.isConstantAt(0)) this.gate.restart();
    this.gate.amount.rampTo(this.switchAmount(gateOn), frames);
    this.gate.curve.set(clamp(this.value(gateThreshold), -80, -20), gateRatio, gateKnee);
    this.gate.setTimes(gateAttack, gateRelease);
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    while (frames > 0) {
      const count = min(frames, this.framesLeft);
      this.detector.measure(left, right, count);
      if (!this.gate.amount.isConstantAt(0)) this.gate.process(left, right, this.detector, count);
      this.level.applyToChannels(left, right - left, 2, count);
      if (!this.peakLimiter.amount.isConstantAt(0)) {
        this.peakDetector.measure(left, right, count);
        this.peakLimiter.process(left, right, this.peakDetector, count);
      }
      this.framesLeft -= count;
      if (this.framesLeft == 0) this.ride();
      left = pointerTo(left, count);
      right = pointerTo(right, count);
      frames -= count;
    }
  }

  private get interval(): i32 {
    return max(1, <i32>(this.rate / <f32>levelsPerSecond));
  }

  /** Updates the gain for the next interval. */
  private ride(): void {
    const targetLevel = clamp(this.setting(target), -40, 0);
    const background = targetLevel - clamp(this.setting(dynamicRange), 10, 80);
    const gateFloor = this.isOn(gateOn) ? clamp(this.setting(gateThreshold), -80, -20) : -200;
    const floor = this.isOn(boostLow) ? gateFloor : max(gateFloor, background);
    this.speech.add(this.detector.input.latest, floor);
    if (this.speech.pauseSeconds < holdSeconds) this.followSpeech(this.gainFor(targetLevel));
    else this.pause();
    this.framesLeft = this.interval;
    this.level.rampToDecibels(<f32>this.gain, this.framesLeft);
    this.peakLimiter.amount.rampTo(<f32>Math.max(0, Math.min(1, this.gain)), this.framesLeft);
  }

  private followSpeech(target: f64): void {
    this.isPausing = false;
    this.speechIntervals++;
    // Softer sound may be a breath or another speaker, for whom the gain moves slowly.
    if (
      this.resumedIntervals < resumeIntervals &&
      this.detector.input.latest > this.formerLevel - pauseDepth
    ) {
      this.resumedIntervals++;
      const lowest = Math.min(0, Math.min(this.gain, this.formerGain));
      const highest = Math.max(0, Math.max(this.gain, this.formerGain));
      this.smoothGain(Math.max(lowest, Math.min(highest, target)), resumeSeconds);
    }
    this.rideTo(target);
  }

  private pause(): void {
    if (!this.isPausing && this.speech.isKnown) {
      this.formerGain = this.gain;
      this.formerLevel = this.speech.level;
    }
    this.isPausing = true;
    this.resumedIntervals = 0;
    this.rideTo(0);
  }

  private rideTo(target: f64): void {
    const time = clamp(this.setting(target < this.gain ? attack : release), 10, 10000) / 1000;
    this.smoothGain(target, Math.min(time, initialSeconds + <f64>this.speechIntervals / levelsPerSecond));
  }

  private smoothGain(target: f64, seconds: f64): void {
    this.gain += (target - this.gain) * (1 - Math.exp(-1 / (seconds * levelsPerSecond)));
  }

  private gainFor(targetLevel: f64): f64 {
    const gain = (targetLevel - this.speech.level) * clamp(this.setting(amount) / 100, 0, 1);
    return Math.max(
      -clamp(this.setting(maxCut), 0, 36),
      Math.min(clamp(this.setting(maxBoost), 0, 36), gain),
    );
  }
}
