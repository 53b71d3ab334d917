import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { addScaled, dotProduct, polarityBetween } from './correlation';
import { SegmentCrossfader } from './segment-crossfader';
import { StreamBuffer } from './stream-buffer';
import { Stretcher } from './stretcher';
import { TimeMap } from './time-map';

/** The approximate sample rate of the coarse search, in Hz. */
const coarseRate: f32 = 8000;

/** Segments that correlate at least this much can be crossfaded inaudibly. */
const minCorrelation: f32 = 0.8;

/** Subtracted from the correlation for each step of the coarse search away from the preferred position. */
const distancePenalty: f32 = 0.003;

/**
 * Stretches speech by WSOLA, the waveform similarity overlap-add of Verhelst and Roelands. A segment continues until
 * its timing error is too large. Then it is crossfaded to the most similar one near the right time, whole pitch periods
 * away.
 */
export class WsolaStretcher extends Stretcher {
  /** The length of a crossfade, in samples. */
  private hop: i32;
  /** The maximum timing error, in samples. */
  private tolerance: i32;
  /** The decimation factor of the coarse search. */
  private decimation: i32;
  /** The input position that continues the last output. */
  private position: i64 = 0;
  private outputTime: i64 = 0;
  private region: usize;
  private otherChannel: usize;
  private template: usize;
  private coarseRegion: usize;
  private coarseTemplate: usize;
  private correlation: f32 = 0;
  /** The polarity of the second channel relative to the first one. */
  private polarity: f32 = 1;
  private crossfader: SegmentCrossfader;

  constructor(
    input: StreamBuffer,
    firstChannel: i32,
    channels: i32,
    private map: TimeMap,
    rate: f32,
    toleranceSeconds: f32,
  ) {
    super(input, firstChannel, channels);
    const hop = max(4, (<i32>(rate * 0.01) + 3) & ~3);
    this.hop = hop;
    this.crossfader = new SegmentCrossfader(input, firstChannel, channels, hop);
    this.decimation = max(1, <i32>nearest(rate / coarseRate));
    this.tolerance = <i32>(rate * toleranceSeconds);
    const range = 2 * (this.tolerance + this.decimation) + hop;
    this.region = allocateFloats(range + 8);
    this.otherChannel = allocateFloats(range);
    this.template = allocateFloats(hop);
    this.coarseRegion = allocateFloats(range / this.decimation + 8);
    this.coarseTemplate = allocateFloats(hop / this.decimation + 8);
  }

  get inputNeeded(): f64 {
    return this.map.inputNeededFor(<f64>(this.outputTime + this.hop)) + 2 * this.tolerance + 4 * this.hop;
  }

  get earliestNeeded(): f64 {
    return <f64>(this.position - 4 * this.tolerance - 3 * this.hop);
  }

  advance(): void {
    const hop = this.hop;
    // The middle of the crossfade should be exactly in time.
    const target = <i64>Math.round(this.map.inputTimeAt(<f64>this.outputTime + 0.5 * hop)) - hop / 2;
    const next = this.choosePosition(target);
    const crossfader = this.crossfader;
    const output = this.output;
    const end = output.end;
    output.extend(hop);
    const crossfades = next != this.position || crossfader.isDecorrelated;
    if (crossfades)
      crossfader.begin(this.position, next, next < this.position && !this.isNearTransient(next));
    for (let channel = 0; channel < this.channels; channel++) {
      const target = output.pointerAt(channel, end);
      if (crossfades) crossfader.write(channel, target);
      else this.input.copy(target, this.firstChannel + channel, this.position, hop);
    }
    this.position = next + hop;
    this.outputTime += hop;
  }

  /**
   * Returns the position to continue from: the current one, unless its timing error is too large and there is a better
   * one.
   */
  private choosePosition(target: i64): i64 {
    const error = <i32>(target - this.position);
    const minError = this.tolerance / 3;
    if (abs(error) <= minError) return this.position;
    // A segment with the opposite timing error lasts longest.
    const next = this.findBestMatch(target, error > 0 ? minError : -minError);
    const isBetter = this.correlation > minCorrelation && abs(<i32>(target - next)) < abs(error);
    return isBetter || abs(error) > this.tolerance ? next : this.position;
  }

  /** Whether a transient lies near the crossfade to a segment. Random phases would smear it. */
  private isNearTransient(position: i64): bool {
    const center = <f64>(position + this.hop);
    const distance = <f64>(2 * this.hop);
    return (
      this.map.transientAfter(center) < center + distance ||
      this.map.transientBefore(center) > center - distance
    );
  }

  /**
   * Returns the position around `target` that correlates best with the continuation of the output. Of similar ones, it
   * is the nearest to `offset` samples from `target`.
   */
  private findBestMatch(target: i64, offset: i32): i64 {
    const factor = this.decimation;
    const hop = this.hop;
    const radius = this.tolerance + factor;
    const range = 2 * radius + hop;
    this.downmix(this.template, this.position, hop, true);
    this.downmix(this.region, target - radius, range, false);
    const coarseHop = decimate(this.coarseTemplate, this.template, hop, factor);
    const lastOffset = decimate(this.coarseRegion, this.region, range, factor) - coarseHop;
    const coarseMatch = this.findMaxCorrelation(
      this.coarseRegion,
      this.coarseTemplate,
      coarseHop,
      0,
      lastOffset,
      (radius + offset) / factor,
      distancePenalty,
    );
    const first = max(0, (coarseMatch - 1) * factor);
    const last = min(range - hop, (coarseMatch + 1) * factor);
    return target - radius + this.findMaxCorrelation(this.region, this.template, hop, first, last, first, 0);
  }

  /**
   * Returns the offset from `first` to `last` with the highest normalized cross-correlation, less `penalty` for each
   * step away from `preferred`. Stores the correlation there.
   */
  private findMaxCorrelation(
    region: usize,
    template: usize,
    count: i32,
    first: i32,
    last: i32,
    preferred: i32,
    penalty: f32,
  ): i32 {
    const templateEnergy = dotProduct(template, template, count) + 1e-12;
    let energy = dotProduct(pointerTo(region, first), pointerTo(region, first), count);
    let best = first;
    let bestScore: f32 = -100;
    for (let offset = first; offset <= last; offset++) {
      const product = dotProduct(pointerTo(region, offset), template, count);
      const correlation = product / sqrt(templateEnergy * (max<f32>(0, energy) + 1e-12));
      const score = correlation - penalty * <f32>abs(offset - preferred);
      if (score > bestScore) {
        bestScore = score;
        best = offset;
        this.correlation = correlation;
      }
      const leaving = floatAt(region, offset);
      const coming = floatAt(region, offset + count);
      energy += coming * coming - leaving * leaving;
    }
    return best;
  }

  /** Writes the downmix of the channels. An inverted second channel is subtracted, so that they don't cancel. */
  private downmix(target: usize, from: i64, count: i32, updatesPolarity: bool): void {
    this.input.copy(target, this.firstChannel, from, count);
    if (this.channels == 1) return;
    this.input.copy(this.otherChannel, this.firstChannel + 1, from, count);
    if (updatesPolarity) this.polarity = polarityBetween(target, this.otherChannel, count);
    addScaled(target, this.otherChannel, this.polarity, count);
  }
}

/** Decimates a signal by averaging `factor` samples at a time. Returns the new length. */
function decimate(target: usize, samples: usize, count: i32, factor: i32): i32 {
  const means = count / factor;
  for (let mean = 0; mean < means; mean++) {
    let sum: f32 = 0;
    for (let i = 0; i < factor; i++, samples += 4) sum += load<f32>(samples);
    setFloat(target, mean, sum / <f32>factor);
  }
  return means;
}
