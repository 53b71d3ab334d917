import { DcBlocker } from '../kit/dc-blocker';
import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { maxOversampledFrames, Oversampler, oversampling } from '../kit/oversampler';
import { AntialiasedShaper } from './antialiased-shaper';
import { TransferCurve } from './transfer-curve';

/** Distorts any number of channels by two curves, one for each half-wave, with eightfold oversampling. */
export class Waveshaper {
  private upper: TransferCurve = new TransferCurve();
  private lower: TransferCurve = new TransferCurve();
  private shapers: StaticArray<AntialiasedShaper>;
  private oversamplers: StaticArray<Oversampler>;
  private delays: StaticArray<History>;
  /**
   * Removes the DC offset that asymmetric curves produce, and also symmetric ones with asymmetric waves, such as
   * voices.
   */
  private dcBlockers: StaticArray<DcBlocker>;
  private change: usize = allocateFloats(maxOversampledFrames + 4);
  private drive: f32 = 1;
  private slope: f32 = 0;
  private targetDrive: f32 = 1;
  private targetSmoothing: f32 = 0;

  /** `latency` is in frames and must be odd. */
  constructor(
    rate: f32,
    private channels: i32,
    private latency: i32,
  ) {
    this.shapers = new StaticArray<AntialiasedShaper>(channels);
    this.oversamplers = new StaticArray<Oversampler>(channels);
    this.delays = new StaticArray<History>(channels);
    this.dcBlockers = new StaticArray<DcBlocker>(channels);
    for (let channel = 0; channel < channels; channel++) {
      this.shapers[channel] = new AntialiasedShaper(rate * <f32>oversampling, this.upper, this.lower);
      this.oversamplers[channel] = new Oversampler(latency, 1);
      this.delays[channel] = new History(latency, maxOversampledFrames);
      this.dcBlockers[channel] = new DcBlocker(rate);
    }
  }

  /** Restarts from silence with new curves: rows with an output for each level. */
  restart(upper: usize, lower: usize): void {
    this.upper.setOutputs(upper);
    this.lower.setOutputs(lower);
    for (let channel = 0; channel < this.channels; channel++) {
      this.shapers[channel].clear();
      this.oversamplers[channel].clear();
      this.delays[channel].clear();
      this.dcBlockers[channel].clear();
    }
  }

  /**
   * Sets the drive, and the smoothing from 0, where the curves shape every wave, to 1, where they only set the level,
   * like a slow compressor.
   */
  setTarget(drive: f32, smoothing: f32): void {
    this.targetDrive = drive;
    this.targetSmoothing = smoothing;
  }

  /** Ramps to the new settings in `frames` frames. 0: at once. */
  rampToTarget(frames: i32): void {
    if (frames == 0) this.drive = this.targetDrive;
    this.slope = frames > 0 ? (this.targetDrive - this.drive) / <f32>(frames * oversampling) : 0;
    for (let channel = 0; channel < this.channels; channel++) {
      this.shapers[channel].setSmoothing(this.targetSmoothing, frames * oversampling);
    }
  }

  /** Processes any number of frames in place. */
  process(samples: usize, stride: usize, frames: i32): void {
    for (; frames > 0; frames -= maxOversampledFrames) {
      const count = min(frames, maxOversampledFrames);
      for (let channel = 0; channel < this.channels; channel++) {
        this.processChannel(channel, samples + <usize>channel * stride, count);
      }
      this.drive += this.slope * <f32>(oversampling * count);
      samples = pointerTo(samples, count);
    }
  }

  /** Only the difference that the curves make is filtered by the downsampling. The input is delayed, unchanged. */
  private processChannel(channel: i32, samples: usize, count: i32): void {
    const latest = this.delays[channel].advance(count);
    copyFloats(latest, samples, count);
    const oversampler = this.oversamplers[channel];
    const oversampled = oversampler.upsample(samples, count);
    this.shapers[channel].process(oversampled, oversampling * count, this.drive, this.slope);
    oversampler.downsample(this.change, count);
    copyFloats(samples, latest - pointerTo(0, this.latency), count);
    this.dcBlockers[channel].apply(this.change, samples, count);
    addFloats(samples, this.change, count);
  }
}
