import { addFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { productOf } from './likeness';
import { Stretcher } from './stretcher';
import { Tape } from './tape';
import { TimeMap } from './time-map';

/** The coarse search runs at about this rate. */
const coarseRate: f32 = 8000;

/**
 * Strings pieces of the sound together. A piece goes on for as long as it is in time; then the next one fades in from
 * the place near the right time where the sound looks most like its continuation, whole periods of a voice away.
 */
export class WaveformStretcher extends Stretcher {
  /** Samples that a fade takes. */
  private hop: i32;
  /** How far a piece may be out of time. */
  private slack: i32;
  /** Samples that the coarse search takes together. */
  private grain: i32;
  /** The input that would follow what was heard last. */
  private place: i64 = 0;
  private time: i64 = 0;
  private sounds: usize;
  private side: usize;
  private pattern: usize;
  private coarse: usize;
  private coarsePattern: usize;
  private likeness: f32 = 0;

  constructor(
    input: Tape,
    firstChannel: i32,
    channels: i32,
    private map: TimeMap,
    rate: f32,
    slackSeconds: f32,
  ) {
    super(input, firstChannel, channels);
    this.grain = max(1, <i32>nearest(rate / coarseRate));
    this.slack = <i32>(rate * slackSeconds);
    this.hop = (<i32>(rate * 0.01) + 3) & ~3;
    const range = 2 * (this.slack + this.grain) + this.hop;
    this.sounds = allocateFloats(range + 8);
    this.side = allocateFloats(range);
    this.pattern = allocateFloats(this.hop);
    this.coarse = allocateFloats(range / this.grain + 8);
    this.coarsePattern = allocateFloats(this.hop / this.grain + 8);
  }

  get needed(): f64 {
    return this.map.neededFor(<f64>(this.time + this.hop)) + 2 * this.slack + 4 * this.hop;
  }

  get kept(): f64 {
    return <f64>(this.place - 4 * this.slack - this.hop);
  }

  advance(): void {
    const hop = this.hop;
    // Half-way through the fade both pieces are heard alike.
    const wanted = <i64>Math.round(this.map.placeAt(<f64>this.time + 0.5 * hop)) - hop / 2;
    let next = this.place;
    if (abs(<i32>(wanted - next)) > this.slack) next = this.findLike(wanted);
    const line = this.line;
    const end = line.end;
    line.extend(hop);
    for (let channel = 0; channel < this.channels; channel++) {
      const target = line.at(channel, end);
      const source = this.firstChannel + channel;
      this.input.copy(target, source, this.place, hop);
      if (next != this.place) {
        this.input.copy(this.pattern, source, next, hop);
        this.fade(target, this.pattern);
      }
    }
    this.place = next + hop;
    this.time += hop;
  }

  /** Fades over from the samples at `target` to those at `next`, keeping the level whether the two are alike or not. */
  private fade(target: usize, next: usize): void {
    const likeness = max<f32>(0, this.likeness);
    for (let i = 0; i < this.hop; i++) {
      const position = (<f32>i + 0.5) / <f32>this.hop;
      const share = position * position * (3 - 2 * position);
      const rest: f32 = 1 - share;
      const level = sqrt(share * share + rest * rest + 2 * likeness * share * rest);
      setFloat(target, i, (floatAt(target, i) * rest + floatAt(next, i) * share) / level);
    }
  }

  /** The place around `wanted` from where the sound is most like the continuation of what was heard last. */
  private findLike(wanted: i64): i64 {
    const grain = this.grain;
    const hop = this.hop;
    const range = 2 * (this.slack + grain) + hop;
    this.mix(this.pattern, this.place, hop);
    this.mix(this.sounds, wanted - this.slack - grain, range);
    const coarseHop = takeTogether(this.coarsePattern, this.pattern, hop, grain);
    const coarseRange = takeTogether(this.coarse, this.sounds, range, grain);
    const near = this.mostLike(this.coarse, this.coarsePattern, coarseHop, 0, coarseRange - coarseHop);
    const first = max(0, (near - 1) * grain);
    const last = min(range - hop, (near + 1) * grain);
    const best = this.mostLike(this.sounds, this.pattern, hop, first, last);
    return wanted - this.slack - grain + best;
  }

  /** The offset from `first` to `last` at which `sounds` are most like `pattern`; leaves how much in `likeness`. */
  private mostLike(sounds: usize, pattern: usize, count: i32, first: i32, last: i32): i32 {
    const own = productOf(pattern, pattern, count) + 1e-12;
    let energy = productOf(pointerTo(sounds, first), pointerTo(sounds, first), count);
    let best = first;
    let most: f32 = -2;
    for (let offset = first; offset <= last; offset++) {
      const product = productOf(pointerTo(sounds, offset), pattern, count);
      const likeness = product / sqrt(own * (max<f32>(0, energy) + 1e-12));
      if (likeness > most) {
        most = likeness;
        best = offset;
      }
      const leaving = floatAt(sounds, offset);
      const coming = floatAt(sounds, offset + count);
      energy += coming * coming - leaving * leaving;
    }
    this.likeness = min<f32>(1, most);
    return best;
  }

  /** Writes the sum of the channels. */
  private mix(target: usize, from: i64, count: i32): void {
    this.input.copy(target, this.firstChannel, from, count);
    if (this.channels == 1) return;
    this.input.copy(this.side, this.firstChannel + 1, from, count);
    addFloats(target, this.side, count);
  }
}

/** Writes the means of `grain` samples each, and answers how many. */
function takeTogether(target: usize, samples: usize, count: i32, grain: i32): i32 {
  const means = count / grain;
  for (let mean = 0; mean < means; mean++) {
    let sum: f32 = 0;
    for (let i = 0; i < grain; i++, samples += 4) sum += load<f32>(samples);
    setFloat(target, mean, sum / <f32>grain);
  }
  return means;
}
