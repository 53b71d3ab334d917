import { admitSamples, clearFloats, copyFloats, fillFloats, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { History } from '../kit/history';
import { longestTime, lookaheadFrames } from '../kit/lookahead';
import { allocateFloats, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { fullReach, TruePeak } from '../kit/true-peak';
import { GainControl } from './gain-control';

/** Frames worked on at a time. */
const limiterPiece = 256;

/** How much longer the output is delayed to find the peaks between samples. */
export const truePeakDelay = 8;

/** How meters usually work out what lies between samples. */
const meterReach = 16;
const meterAttenuation: f64 = 90;

/** How long the gain waits for the next peak of a low tone before it recovers, in seconds. */
const patienceSeconds: f32 = 0.012;

/** A peak between samples can be this much higher than it is found. */
const truePeakMargin: f32 = 1.015;

/** Of the piece at hand: the sizes of its samples, then the gains that they lead to. */
const row: usize = memory.data(4 * (limiterPiece + 4), 16);

/**
 * Keeps peaks at or under a ceiling: samples, or all points between them as well. A signal that stays below passes
 * unchanged.
 */
export class Limiter {
  private lookahead: i32 = 0;
  private linked: bool = true;
  private betweenSamples: bool = false;
  private truePeak: TruePeak = new TruePeak(fullReach);
  /** Meters look less far, and can read more where all frequencies are full. */
  private meterPeak: TruePeak = new TruePeak(meterReach, meterAttenuation);
  /** How far peaks between samples are looked for ahead. The rest of the latency is there to turn down. */
  private reach: i32 = 0;
  private recovery: f64 = 1;
  private ceiling: Gain = new Gain();
  /** What each channel is multiplied with on its way in. */
  private gains: StaticArray<Gain>;
  private delays: StaticArray<History>;
  /** Where each channel's latest samples lie. */
  private latest: StaticArray<usize>;
  /** One for each channel, of which linked channels use the first. */
  private controls: StaticArray<GainControl>;
  /** The ceiling at each frame: what comes out keeps to the one that it was measured against. */
  private ceilings: History;
  /** Where the ceiling stands, for how many frames it has, and the latest row of them. */
  private stillCeiling: f32 = 0;
  private stillFrames: i32 = 0;
  private stillRow: usize = 0;

  /** It can look ahead for `longestAhead` ms at most. */
  constructor(
    private rate: f32,
    readonly channels: i32,
    longestAhead: f32 = longestTime,
  ) {
    const longest = lookaheadFrames(longestAhead, rate, longestAhead);
    this.gains = new StaticArray<Gain>(channels);
    this.delays = new StaticArray<History>(channels);
    this.latest = new StaticArray<usize>(channels);
    this.controls = new StaticArray<GainControl>(channels);
    this.ceilings = new History(longest + truePeakDelay + limiterPiece, limiterPiece);
    for (let channel = 0; channel < channels; channel++) {
      this.gains[channel] = new Gain();
      this.delays[channel] = new History(longest + truePeakDelay + 2 * fullReach, limiterPiece);
      this.controls[channel] = new GainControl(longest, <i32>(patienceSeconds * rate));
    }
  }

  /** Starts over from silence. Linked channels share one gain; `betweenSamples` takes in the peaks there. */
  restart(lookahead: i32, linked: bool, betweenSamples: bool): void {
    this.lookahead = lookahead;
    this.linked = linked;
    this.betweenSamples = betweenSamples;
    this.reach = betweenSamples ? min(fullReach, truePeakDelay + lookahead / 2) : 0;
    if (betweenSamples) {
      this.truePeak.setReach(this.reach);
      this.meterPeak.setReach(min(meterReach, this.reach));
    }
    const attack = this.latency - this.reach;
    this.ceilings.restart(this.latency + limiterPiece);
    this.stillFrames = 0;
    for (let channel = 0; channel < this.channels; channel++) {
      this.delays[channel].restart(this.latency + 2 * fullReach);
      // A peak between two samples holds the gain for both.
      this.controls[channel].restart(attack, betweenSamples ? attack + 2 : attack + 1);
    }
  }

  isSetTo(lookahead: i32, linked: bool, betweenSamples: bool): bool {
    return lookahead == this.lookahead && linked == this.linked && betweenSamples == this.betweenSamples;
  }

  /**
   * Moves the gain before the limiter and the ceiling to new values in `frames` frames, or at once when that is 0.
   * All but a third of a reduction goes in `release` ms.
   */
  slide(gain: f32, ceiling: f32, release: f32, frames: i32): void {
    for (let channel = 0; channel < this.channels; channel++) this.gains[channel].slideTo(gain, frames);
    this.ceiling.slideTo(ceiling, frames);
    this.recovery = 1 - Math.exp(-1000 / (release * this.rate));
  }

  get latency(): i32 {
    return this.lookahead + (this.betweenSamples ? truePeakDelay : 0);
  }

  /** Processes `frames` frames in place. Channel c starts at `samples + c * stride`. */
  process(samples: usize, stride: usize, frames: i32): void {
    for (; frames > 0; frames -= limiterPiece) {
      this.processPiece(samples, stride, min(frames, limiterPiece));
      samples = pointerTo(samples, limiterPiece);
    }
  }

  private processPiece(samples: usize, stride: usize, count: i32): void {
    const channels = this.channels;
    const ceilings = this.nextCeilings(count);
    for (let channel = 0; channel < channels; channel++) {
      const latest = this.delays[channel].advance(count);
      copyFloats(latest, samples + <usize>channel * stride, count);
      this.gains[channel].apply(latest, count);
      this.latest[channel] = latest;
    }
    let turnsDown = false;
    for (let channel = 0; channel < channels; channel++) {
      if (channel == 0 || !this.linked) {
        clearFloats(row, count);
        const end = this.linked ? channels : channel + 1;
        for (let heard = channel; heard < end; heard++) this.measure(this.latest[heard], count);
        turnsDown = this.controls[channel].apply(row, ceilings, count, this.recovery);
      }
      const to = samples + <usize>channel * stride;
      const late = this.latest[channel] - pointerTo(0, this.latency);
      if (turnsDown) this.turnDown(late, to, ceilings - pointerTo(0, this.latency - this.reach), count);
      else copyFloats(to, late, count);
    }
  }

  /** The ceiling at each frame. One that has long stood still need not be written again. */
  private nextCeilings(count: i32): usize {
    if (!this.ceiling.restsAt(this.stillCeiling)) this.stillFrames = -count;
    else if (this.stillFrames >= this.latency + limiterPiece) return this.stillRow;
    const ceilings = this.ceilings.advance(count);
    fillFloats(ceilings, count, 1);
    this.ceiling.apply(ceilings, count);
    this.stillCeiling = load<f32>(pointerTo(ceilings, count - 1));
    this.stillFrames += count;
    this.stillRow = pointerTo(ceilings, count - limiterPiece);
    return ceilings;
  }

  /** Raises each size in the row to that of the channel. */
  private measure(latest: usize, count: i32): void {
    const margin = f32x4.splat(truePeakMargin);
    const measured = latest - pointerTo(0, this.reach);
    for (let i: usize = 0; i < pointerTo(0, count); i += 16) {
      const sizes = this.betweenSamples
        ? f32x4.mul(margin, f32x4.pmax(this.truePeak.after(measured + i), this.meterPeak.after(measured + i)))
        : f32x4.abs(v128.load(measured + i));
      v128.store(row + i, f32x4.pmax(v128.load(row + i), sizes));
    }
  }

  /** Writes samples times the gains of the row. Rounding could lift one above the ceiling by its last bit. */
  private turnDown(samples: usize, to: usize, ceilings: usize, count: i32): void {
    const end = pointerTo(to, count);
    let gains = row;
    for (; to + 16 <= end; to += 16, samples += 16, gains += 16, ceilings += 16) {
      const most = v128.load(ceilings);
      const sample = f32x4.mul(v128.load(samples), v128.load(gains));
      v128.store(to, f32x4.pmin(most, f32x4.pmax(f32x4.neg(most), sample)));
    }
    for (; to < end; to += 4, samples += 4, gains += 4, ceilings += 4) {
      const most = load<f32>(ceilings);
      store<f32>(to, min(most, max(-most, load<f32>(samples) * load<f32>(gains))));
    }
  }
}

/** A limiter for whole recordings, whose true peaks stay under the ceiling too. */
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
  limiter.slide(gain, ceiling, release, 0);
  limiter.restart(lookaheadFrames(lookahead, rate, lookahead), true, true);
  return closeInstance(limiter);
}

export function lim_latency(limiter: Limiter): i32 {
  return limiter.latency;
}

export function lim_process(limiter: Limiter, samples: usize, frames: i32): void {
  admitSamples(samples, frames * limiter.channels);
  limiter.process(samples, pointerTo(0, frames), frames);
}

export function lim_free(limiter: usize): void {
  freeInstance(limiter);
}
