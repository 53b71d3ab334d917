import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { closeInstance, freeInstance, openInstance } from '../kit/memory';
import { fullHalfWidth, TruePeak } from '../kit/true-peak';
import { LoudnessHistogram, loudnessOf } from './histogram';
import { KWeighting } from './k-weighting';
import { PeakMeter } from './peak-meter';

/** The loudness is updated every 10 ms. */
const hopsPerSecond = 100;
const momentaryHops = 40;
const shortTermHops = 300;
/** Every 100 ms, a block is added to the histograms. */
const hopsPerBlock = 10;

const integratedGate: f64 = 10;
const rangeGate: f64 = 20;

const surroundWeight: f64 = 1.41;

/** The reading for silence. */
export const silence: f32 = -1000;

/** Loudness and peaks of a recording, to ITU-R BS.1770-4 and EBU Tech 3341 and 3342. */
export class LoudnessMeter {
  private peaks: StaticArray<PeakMeter>;
  /** Each filters two channels. */
  private filters: StaticArray<KWeighting>;
  /** The energies of the last 3 s, a ring buffer. */
  private recent: StaticArray<f64> = new StaticArray<f64>(shortTermHops);
  private hops: i32 = 0;
  private hopEnergy: f64 = 0;
  /** Frames until the end of the current hop. */
  private remaining: i32 = 0;
  private momentary: f64 = 0;
  private shortTerm: f64 = 0;
  private maxMomentary: f64 = 0;
  private maxShortTerm: f64 = 0;
  private blocks: LoudnessHistogram = new LoudnessHistogram();
  private shortTermBlocks: LoudnessHistogram = new LoudnessHistogram();

  constructor(
    private rate: f64,
    private channels: i32,
  ) {
    this.peaks = new StaticArray<PeakMeter>(channels);
    this.filters = new StaticArray<KWeighting>((channels + 1) / 2);
    const interpolator = new TruePeak(fullHalfWidth);
    const maxHop = <i32>Math.ceil(rate / hopsPerSecond);
    for (let channel = 0; channel < channels; channel++) {
      this.peaks[channel] = new PeakMeter(interpolator, maxHop);
      if (channel % 2 == 0) this.filters[channel / 2] = new KWeighting(rate);
    }
    this.remaining = this.nextHop();
  }

  /** Clears all measurements and filters. */
  restart(): void {
    for (let i = 0; i < this.peaks.length; i++) this.peaks[i].restart();
    for (let i = 0; i < this.filters.length; i++) this.filters[i].restart();
    this.clearMeasurements();
  }

  /** Clears the measurements but not the filters, to start in the middle of a sound. */
  clearMeasurements(): void {
    for (let i = 0; i < this.peaks.length; i++) this.peaks[i].clearPeaks();
    this.recent.fill(0);
    this.hops = 0;
    this.hopEnergy = 0;
    this.momentary = 0;
    this.shortTerm = 0;
    this.maxMomentary = 0;
    this.maxShortTerm = 0;
    this.blocks.clear();
    this.shortTermBlocks.clear();
    this.remaining = this.nextHop();
  }

  get seconds(): f64 {
    return <f64>this.hops / hopsPerSecond;
  }

  /**
   * Measures `frames` frames. Channel c starts at `samples + c * stride`. Returns the number of completed hops, and
   * writes their energies to `hops`, if given.
   */
  push(samples: usize, stride: usize, frames: i32, hops: usize = 0): i32 {
    const first = this.hops;
    while (frames > 0) {
      const count = min(frames, this.remaining);
      this.hopEnergy += this.measure(samples, stride, count);
      this.remaining -= count;
      if (this.remaining == 0) {
        const energy = (this.hopEnergy * hopsPerSecond) / this.rate;
        if (hops) setFloat(hops, this.hops - first, <f32>energy);
        this.addHop(energy);
      }
      samples = pointerTo(samples, count);
      frames -= count;
    }
    return this.hops - first;
  }

  /**
   * Writes the integrated loudness, the loudness range, the momentary and the short-term loudness, the highest values
   * of both, and the true peak and the sample peak of each channel.
   */
  write(out: usize): void {
    setFloat(out, 0, reading(this.blocks.gatedMean(integratedGate)));
    setFloat(out, 1, <f32>this.shortTermBlocks.range(rangeGate));
    setFloat(out, 2, reading(this.momentary));
    setFloat(out, 3, reading(this.shortTerm));
    setFloat(out, 4, reading(this.maxMomentary));
    setFloat(out, 5, reading(this.maxShortTerm));
    for (let channel = 0; channel < this.channels; channel++) {
      const peaks = this.peaks[channel];
      setFloat(out, 6 + channel, max(peaks.truePeak, peaks.samplePeak));
      setFloat(out, 6 + this.channels + channel, peaks.samplePeak);
    }
  }

  /** Writes the true peak of each channel, up to the end. `next` contains the `frames` frames after it. */
  writeFinalPeaks(out: usize, next: usize, frames: i32): void {
    for (let channel = 0; channel < this.channels; channel++) {
      const peak = this.peaks[channel].finalTruePeak(pointerTo(next, channel * frames), frames);
      setFloat(out, channel, peak);
    }
  }

  /** The weighted energy of a block within the current hop. */
  private measure(samples: usize, stride: usize, count: i32): f64 {
    let energy: f64 = 0;
    for (let channel = 0; channel < this.channels; channel += 2) {
      const first = this.peaks[channel].measure(samples, count);
      samples += stride;
      let second = first;
      if (channel + 1 < this.channels) {
        second = this.peaks[channel + 1].measure(samples, count);
        samples += stride;
      }
      const energies = this.filters[channel / 2].energies(first, second, count);
      energy += weightOf(channel, this.channels) * f64x2.extract_lane(energies, 0);
      energy += weightOf(channel + 1, this.channels) * f64x2.extract_lane(energies, 1);
    }
    return energy;
  }

  /** Adds a hop with this energy, which another meter may have measured. */
  addHop(energy: f64): void {
    this.recent[this.hops % shortTermHops] = energy;
    this.hopEnergy = 0;
    this.hops++;
    this.remaining = this.nextHop();
    this.momentary = this.mean(momentaryHops);
    this.shortTerm = this.mean(shortTermHops);
    this.maxMomentary = Math.max(this.maxMomentary, this.momentary);
    this.maxShortTerm = Math.max(this.maxShortTerm, this.shortTerm);
    if (this.hops % hopsPerBlock > 0) return;
    if (this.hops >= momentaryHops) this.blocks.add(this.momentary);
    if (this.hops >= shortTermHops) this.shortTermBlocks.add(this.shortTerm);
  }

  /** The length of the next hop. It varies if 10 ms are no whole number of frames. */
  private nextHop(): i32 {
    const frames = this.rate / hopsPerSecond;
    return max(1, <i32>(Math.floor((this.hops + 1) * frames) - Math.floor(this.hops * frames)));
  }

  private mean(hops: i32): f64 {
    let energy: f64 = 0;
    for (let back = 1; back <= hops; back++) {
      energy += this.recent[(this.hops - back + shortTermHops) % shortTermHops];
    }
    return energy / hops;
  }
}

/** The channel weights of the standard: higher for surround channels, 0 for the LFE. Four channels have no centre. */
function weightOf(channel: i32, channels: i32): f64 {
  if (channel >= channels) return 0;
  if (channel < 2 || channels < 4) return 1;
  if (channels == 4) return surroundWeight;
  if (channel == 2) return 1;
  return channels > 5 && channel == 3 ? 0 : surroundWeight;
}

function reading(energy: f64): f32 {
  return energy > 0 ? <f32>loudnessOf(energy) : silence;
}

export function lufs_new(rate: f64, channels: i32): usize {
  openInstance();
  return closeInstance(new LoudnessMeter(rate, channels));
}

/** Feeds the filters with the sound before the part to measure. */
export function lufs_lead(meter: LoudnessMeter, samples: usize, frames: i32): void {
  meter.push(samples, pointerTo(0, frames), frames);
  meter.clearMeasurements();
}

export function lufs_push(meter: LoudnessMeter, samples: usize, frames: i32, hops: usize): i32 {
  return meter.push(samples, pointerTo(0, frames), frames, hops);
}

/** Adds hops that meters of other parts have measured. */
export function lufs_join(meter: LoudnessMeter, hops: usize, count: i32): void {
  for (let i = 0; i < count; i++) meter.addHop(floatAt(hops, i));
}

/** `next` contains the `frames` frames after the measured part. Behind them is silence. */
export function lufs_result(meter: LoudnessMeter, out: usize, next: usize, frames: i32): void {
  meter.write(out);
  meter.writeFinalPeaks(pointerTo(out, 6), next, frames);
}

export function lufs_free(meter: usize): void {
  freeInstance(meter);
}
