import { OverlapAdd } from '../kit/overlap-add';
import { SpectralPitchShifter } from '../time-pitch/spectral-pitch-shifter';
import { SplicingPitchShifter, spliceLatency } from '../time-pitch/splicing-pitch-shifter';
import { SpectralEffect } from './spectral-effect';

const semitones = 0;
const cents = 1;
const precision = 2;
const formants = 3;
const autoSplice = 4;
const splice = 5;
const overlapping = 6;

const minSplice: f32 = 10;
const maxSplice: f32 = 200;

/** The frame size for pitch shifting with a precision of 0, 1 or 2. It grows with the sample rate. */
export function pitchFrameSize(rate: f32, precision: f32): i32 {
  const step = <i32>nearest(min<f32>(2, max<f32>(0, precision)));
  return 1 << min(15, max(8, 10 + step + <i32>Math.round(Math.log2(rate / 48000))));
}

/**
 * Kind 120: shifts the pitch without changing the duration: by a phase vocoder or, with Use Automatic Settings off, by
 * splicing segments of the sound. Their delay changes by up to a period of the Splicing Frequency, and Overlapping is
 * the share of a segment that is crossfaded with the next.
 */
export class PitchShifter extends SpectralEffect {
  private spectralShifters: StaticArray<SpectralPitchShifter> = new StaticArray<SpectralPitchShifter>(2);
  private splicingShifters: StaticArray<SplicingPitchShifter> = new StaticArray<SplicingPitchShifter>(2);
  /** The delay range of the splices of each set. 0: it is a phase vocoder. */
  private delayRanges: StaticArray<f32> = new StaticArray<f32>(2);

  constructor(rate: f32, channels: i32) {
    super(rate, channels, pitchFrameSize(rate, 0), pitchFrameSize(rate, 2), 2);
    for (let set = 0; set < 2; set++) {
      this.spectralShifters[set] = new SpectralPitchShifter(pitchFrameSize(rate, 2), channels, rate);
      this.splicingShifters[set] = new SplicingPitchShifter(channels, <i32>(rate / minSplice) + 8);
    }
  }

  latency(): i32 {
    const delayRange = this.delayRange();
    return delayRange > 0 ? spliceLatency(delayRange) : this.frameLatency();
  }

  protected frameLatency(): i32 {
    return pitchFrameSize(this.rate, this.setting(precision));
  }

  /** Uses the longer frames of the next precision, which resolve the low tones of a chord. */
  protected frameSize(): i32 {
    return pitchFrameSize(this.rate, this.setting(precision) + 1);
  }

  protected overlap(): i32 {
    return this.frameSize() > this.frameLatency() ? 5 : 6;
  }

  private delayRange(): f32 {
    if (this.isOn(autoSplice)) return 0;
    return max<f32>(8, this.rate / min(maxSplice, max(minSplice, this.setting(splice))));
  }

  isSetUp(set: i32): bool {
    const delayRange = this.delayRange();
    return this.delayRanges[set] == delayRange && (delayRange > 0 || super.isSetUp(set));
  }

  restart(set: i32): void {
    this.delayRanges[set] = this.delayRange();
    if (this.delayRanges[set] > 0) this.splicingShifters[set].restart(this.delayRanges[set]);
    else super.restart(set);
  }

  protected restartFrames(frames: OverlapAdd): void {
    this.shifterOf(frames).restart();
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    if (this.delayRanges[set] == 0) return super.run(set, samples, stride, frames);
    const overlap = min<f32>(0.5, max<f32>(0.01, this.value(overlapping) / 100));
    this.splicingShifters[set].process(samples, stride, frames, this.ratio(), overlap);
  }

  processSpectra(frames: OverlapAdd, part: i32): void {
    const shift = this.shifterOf(frames);
    if (part == 0) shift.analyze(frames);
    else shift.shift(frames, this.ratio(), this.isOn(formants));
  }

  private ratio(): f32 {
    const pitch = this.value(semitones) + this.value(cents) / 100;
    return <f32>Math.pow(2, min<f32>(25, max<f32>(-25, pitch)) / 12);
  }

  private shifterOf(frames: OverlapAdd): SpectralPitchShifter {
    return this.spectralShifters[frames.firstState == 0 ? 0 : 1];
  }
}
