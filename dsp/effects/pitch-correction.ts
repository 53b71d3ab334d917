import { clearFloats, copyFloats, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { PitchDetector } from '../pitch';
import { MusicalScale } from '../time-pitch/musical-scale';
import { SpectralPitchShifter } from '../time-pitch/spectral-pitch-shifter';
import { pitchFrameSize } from './pitch-shifter';
import { SpectralEffect } from './spectral-effect';

const scale = 0;
const key = 1;
const attack = 2;
const sensitivity = 3;
const reference = 4;
const fftSize = 5;
const calibration = 6;

/** The range of pitches of voices and melody instruments, in Hz. */
const minPitch: f32 = 60;
const maxPitch: f32 = 1500;

/** The number of pitch detections within the length of the analysed sound. */
const stepsPerWindow = 8;

/**
 * The highest share of the sound that may change from one period to the next, per step of Sensitivity: 15 % at 50.
 * Sound that changes more has no pitch.
 */
const maxChange: f32 = 0.003;

/** The time constant of the slowest correction, in seconds. The fastest one is immediate. */
const maxSeconds: f32 = 0.4;

/** Kind 121: detects the pitch of one channel and shifts both to the nearest note of a scale. */
export class PitchCorrection extends SpectralEffect {
  private shifters: StaticArray<SpectralPitchShifter> = new StaticArray<SpectralPitchShifter>(2);
  private musicalScale: MusicalScale = new MusicalScale();
  private pitchDetector: PitchDetector;
  /** The latest sound of the reference channel, with room for the step that arrives. */
  private sound: usize;
  private window: i32;
  private stepFrames: i32;
  private receivedFrames: i32 = 0;
  /** The pitch shifts of the latest steps in semitones, the newest first. */
  private corrections: StaticArray<f32> = new StaticArray<f32>(stepsPerWindow);
  private correction: f32 = 0;
  private hertz: f32 = 0;
  private note: i32 = 0;

  constructor(rate: f32, channels: i32) {
    super(rate, channels, pitchFrameSize(rate, 0), pitchFrameSize(rate, 2), 2);
    const window = 2 * pitchFrameSize(rate, 0);
    this.window = window;
    this.stepFrames = window / stepsPerWindow;
    this.sound = allocateFloats(window + window / stepsPerWindow);
    this.pitchDetector = new PitchDetector(window, <i32>min<f32>(<f32>window / 2, rate / minPitch + 1));
    for (let set = 0; set < 2; set++) {
      this.shifters[set] = new SpectralPitchShifter(pitchFrameSize(rate, 2), channels, rate);
    }
  }

  protected frameSize(): i32 {
    return pitchFrameSize(this.rate, this.setting(fftSize));
  }

  protected overlap(): i32 {
    return 6;
  }

  protected restartFrames(frames: OverlapAdd): void {
    this.shifterOf(frames).restart();
  }

  clear(): void {
    super.clear();
    clearFloats(this.sound, this.window);
    for (let i = 0; i < stepsPerWindow; i++) this.corrections[i] = 0;
    this.musicalScale.reset();
    this.receivedFrames = 0;
    this.correction = 0;
    this.hertz = 0;
    this.note = 0;
  }

  tune(_frames: i32): void {
    this.musicalScale.set(<i32>this.setting(scale), <i32>this.setting(key));
  }

  render(samples: usize, stride: usize, frames: i32): void {
    const channel = this.channels > 1 && this.isOn(reference) ? stride : 0;
    while (frames > 0) {
      const count = min(frames, this.stepFrames - this.receivedFrames);
      copyFloats(pointerTo(this.sound, this.window + this.receivedFrames), samples + channel, count);
      super.render(samples, stride, count);
      this.receivedFrames += count;
      if (this.receivedFrames == this.stepFrames) this.detectPitch();
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  /** Detects the pitch of the latest sound, and its distance from the note. */
  private detectPitch(): void {
    this.receivedFrames = 0;
    copyFloats(this.sound, pointerTo(this.sound, this.stepFrames), this.window);
    const change = maxChange * min<f32>(200, max<f32>(1, this.setting(sensitivity)));
    const period = this.pitchDetector.findPeriod(this.sound, this.window, change);
    this.hertz = period > this.rate / maxPitch ? this.rate / period : 0;
    let target: f32 = 0;
    if (this.hertz > 0) {
      const tuning = min<f32>(470, max<f32>(410, this.setting(calibration)));
      const pitch = <f32>(69 + 12 * Math.log2(this.hertz / tuning));
      this.note = this.musicalScale.nearestNote(pitch);
      target = <f32>this.note - pitch;
    } else {
      this.musicalScale.reset();
    }
    const slowness: f32 = (10 - min<f32>(10, max<f32>(1, this.setting(attack)))) / 9;
    const seconds = maxSeconds * slowness * slowness;
    const smoothing = seconds > 0 ? <f32>Math.exp(-(<f32>this.stepFrames / this.rate) / seconds) : 0;
    this.correction = target + smoothing * (this.correction - target);
    for (let i = stepsPerWindow - 1; i > 0; i--) this.corrections[i] = this.corrections[i - 1];
    this.corrections[0] = this.correction;
  }

  processSpectra(frames: OverlapAdd, part: i32): void {
    const shift = this.shifterOf(frames);
    if (part == 0) return shift.analyze(frames);
    // The centre of a long frame is older than that of the sound whose pitch was detected.
    const stepsAgo = max(0, (frames.synthesisLength - this.window + this.stepFrames) / (2 * this.stepFrames));
    shift.shift(frames, <f32>Math.pow(2, this.corrections[min(stepsPerWindow - 1, stepsAgo)] / 12), false);
  }

  readout(out: usize): i32 {
    setFloat(out, 0, 100 * this.correction);
    setFloat(out, 1, this.hertz);
    setFloat(out, 2, <f32>this.note);
    return 3;
  }

  private shifterOf(frames: OverlapAdd): SpectralPitchShifter {
    return this.shifters[frames.firstState == 0 ? 0 : 1];
  }
}
