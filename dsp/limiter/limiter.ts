import { clearFloats, copyFloats, fillFloats, pointerTo, sanitizeSamples } from '../kit/floats';
import { Gain } from '../kit/gain';
import { History } from '../kit/history';
import { lookaheadFrames, maxLookahead } from '../kit/lookahead';
import { allocateFloats, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { fullHalfWidth, TruePeak } from '../kit/true-peak';
import { GainComputer } from './gain-computer';

/** Frames that are processed at a time. */
const maxFrames = 256;

/** The additional latency for true peaks, in frames. */
export const truePeakDelay = 8;

/** The interpolation filter of common true-peak meters. */
const meterHalfWidth = 16;
const meterAttenuation: f64 = 90;

/** The time for which the gain waits for the next peak of a low tone before it recovers. */
const peakWaitSeconds: f32 = 0.012;

/** The highest ratio of a true peak to its measured value. */
const truePeakMargin: f32 = 1.015;

/** The absolute values of the current block, and then its gains. */
const row: usize = memory.data(4 * (maxFrames + 4), 16);

/**
 * A lookahead limiter for sample peaks or true peaks. A signal that stays below the ceiling passes unchanged.
 */
export class Limiter {
  private lookahead: i32 = 0;
  private linked: bool = true;
  private limitsTruePeaks: bool = false;
  private truePeak: TruePeak = new TruePeak(fullHalfWidth);
  /** Meters have shorter filters, and can read higher values for signals with strong highs. */
  private meterPeak: TruePeak = new TruePeak(meterHalfWidth, meterAttenuation);
  /** The part of the latency that true peaks need. The rest is for the attack. */
  private truePeakLatency: i32 = 0;
  private releaseCoefficient: f64 = 1;
  private ceiling: Gain = new Gain();
  /** The input gain of each channel. */
  private gains: StaticArray<Gain>;
  private delays: StaticArray<History>;
  /** The address of each channel's latest samples. */
  private latest: StaticArray<usize>;
  /** One gain computer for each channel. Linked channels use the first one. */
  private gainComputers: StaticArray<GainComputer>;
  /** The ceiling at each frame, so that delayed samples keep the one that they were measured against. */
  private ceilings: History;
  /** A constant ceiling: its value, for how many frames it has been constant, and its latest row. */
  private constantCeiling: f32 = 0;
  private constantFrames: i32 = 0;
  private constantRow: usize = 0;

  /** `maxTime` is the longest lookahead, in ms. */
  constructor(
    private rate: f32,
    readonly channels: i32,
    maxTime: f32 = maxLookahead,
  ) {
    const maxLookaheadFrames = lookaheadFrames(maxTime, rate, maxTime);
    this.gains = new StaticArray<Gain>(channels);
    this.delays = new StaticArray<History>(channels);
    this.latest = new StaticArray<usize>(channels);
    this.gainComputers = new StaticArray<GainComputer>(channels);
    this.ceilings = new History(maxLookaheadFrames + truePeakDelay + maxFrames, maxFrames);
    for (let channel = 0; channel < channels; channel++) {
      this.gains[channel] = new Gain();
      this.delays[channel] = new History(maxLookaheadFrames + truePeakDelay + 2 * fullHalfWidth, maxFrames);
      this.gainComputers[channel] = new GainComputer(maxLookaheadFrames, <i32>(peakWaitSeconds * rate));
    }
  }

  /** Restarts from silence. `linked` channels share one gain. */
  restart(lookahead: i32, linked: bool, limitsTruePeaks: bool): void {
    this.lookahead = lookahead;
    this.linked = linked;
    this.limitsTruePeaks = limitsTruePeaks;
    this.truePeakLatency = limitsTruePeaks ? min(fullHalfWidth, truePeakDelay + lookahead / 2) : 0;
    if (limitsTruePeaks) {
      this.truePeak.setHalfWidth(this.truePeakLatency);
      this.meterPeak.setHalfWidth(min(meterHalfWidth, this.truePeakLatency));
    }
    const attack = this.latency - this.truePeakLatency;
    this.ceilings.restart(this.latency + maxFrames);
    this.constantFrames = 0;
    for (let channel = 0; channel < this.channels; channel++) {
      this.delays[channel].restart(this.latency + 2 * fullHalfWidth);
      // A peak between two samples holds the gain for both.
      this.gainComputers[channel].restart(attack, limitsTruePeaks ? attack + 2 : attack + 1);
    }
  }

  isSetTo(lookahead: i32, linked: bool, limitsTruePeaks: bool): bool {
    return lookahead == this.lookahead && linked == this.linked && limitsTruePeaks == this.limitsTruePeaks;
  }

  /**
   * Ramps the input gain and the ceiling to new values in `frames` frames, or sets them at once if that is 0.
   * `release` is a time constant, in ms.
   */
  rampTo(gain: f32, ceiling: f32, release: f32, frames: i32): void {
    for (let channel = 0; channel < this.channels; channel++) this.gains[channel].rampTo(gain, frames);
    this.ceiling.rampTo(ceiling, frames);
    this.releaseCoefficient = 1 - Math.exp(-1000 / (release * this.rate));
  }

  get latency(): i32 {
    return this.lookahead + (this.limitsTruePeaks ? truePeakDelay : 0);
  }

  /** Processes `frames` frames in place. Channel c starts at `samples + c * stride`. */
  process(samples: usize, stride: usize, frames: i32): void {
    for (; frames > 0; frames -= maxFrames) {
      this.processBlock(samples, stride, min(frames, maxFrames));
      samples = pointerTo(samples, maxFrames);
    }
  }

  private processBlock(samples: usize, stride: usize, count: i32): void {
    const channels = this.channels;
    const ceilings = this.nextCeilings(count);
    for (let channel = 0; channel < channels; channel++) {
      const latest = this.delays[channel].advance(count);
      copyFloats(latest, samples + <usize>channel * stride, count);
      this.gains[channel].apply(latest, count);
      this.latest[channel] = latest;
    }
    let reducesGain = false;
    for (let channel = 0; channel < channels; channel++) {
      if (channel == 0 || !this.linked) {
        clearFloats(row, count);
        const end = this.linked ? channels : channel + 1;
        for (let source = channel; source < end; source++) this.measure(this.latest[source], count);
        reducesGain = this.gainComputers[channel].apply(row, ceilings, count, this.releaseCoefficient);
      }
      const to = samples + <usize>channel * stride;
      const delayed = this.latest[channel] - pointerTo(0, this.latency);
      if (reducesGain)
        this.applyGains(delayed, to, ceilings - pointerTo(0, this.latency - this.truePeakLatency), count);
      else copyFloats(to, delayed, count);
    }
  }

  /** The ceiling at each frame. The row is reused while the ceiling is constant. */
  private nextCeilings(count: i32): usize {
    if (!this.ceiling.isConstantAt(this.constantCeiling)) this.constantFrames = -count;
    else if (this.constantFrames >= this.latency + maxFrames) return this.constantRow;
    const ceilings = this.ceilings.advance(count);
    fillFloats(ceilings, count, 1);
    this.ceiling.apply(ceilings, count);
    this.constantCeiling = load<f32>(pointerTo(ceilings, count - 1));
    this.constantFrames += count;
    this.constantRow = pointerTo(ceilings, count - maxFrames);
    return ceilings;
  }

  /** Raises the absolute values in the row to those of the channel. */
  private measure(latest: usize, count: i32): void {
    const margin = f32x4.splat(truePeakMargin);
    const measured = latest - pointerTo(0, this.truePeakLatency);
    for (let i: usize = 0; i < pointerTo(0, count); i += 16) {
      const sizes = this.limitsTruePeaks
        ? f32x4.mul(
            margin,
            f32x4.pmax(this.truePeak.peaksAfter(measured + i), this.meterPeak.peaksAfter(measured + i)),
          )
        : f32x4.abs(v128.load(measured + i));
      v128.store(row + i, f32x4.pmax(v128.load(row + i), sizes));
    }
  }

  /** Multiplies samples by the gains of the row, and clamps them: rounding could exceed the ceiling by the last bit. */
  private applyGains(samples: usize, to: usize, ceilings: usize, count: i32): void {
    const end = pointerTo(to, count);
    let gains = row;
    for (; to + 16 <= end; to += 16, samples += 16, gains += 16, ceilings += 16) {
      const limit = v128.load(ceilings);
      const sample = f32x4.mul(v128.load(samples), v128.load(gains));
      v128.store(to, f32x4.pmin(limit, f32x4.pmax(f32x4.neg(limit), sample)));
    }
    for (; to < end; to += 4, samples += 4, gains += 4, ceilings += 4) {
      const limit = load<f32>(ceilings);
      store<f32>(to, min(limit, max(-limit, load<f32>(samples) * load<f32>(gains))));
    }
  }
}

/** A true-peak limiter for whole recordings. */
export function lim_new(
  rate: f32,
  channels: i32,
  ceiling: f32,
  lookahead: f32,
  release: f32,
  gain: f32,
): usize {
  openInstance();
  const limiter = new Limiter(rate, channels, lookahead);
  limiter.rampTo(gain, ceiling, release, 0);
  limiter.restart(lookaheadFrames(lookahead, rate, lookahead), true, true);
  return closeInstance(limiter);
}

export function lim_latency(limiter: Limiter): i32 {
  return limiter.latency;
}

export function lim_process(limiter: Limiter, samples: usize, frames: i32): void {
  sanitizeSamples(samples, frames * limiter.channels);
  limiter.process(samples, pointerTo(0, frames), frames);
}

export function lim_free(limiter: usize): void {
  freeInstance(limiter);
}
