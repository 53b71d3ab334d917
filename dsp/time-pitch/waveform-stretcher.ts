import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { addSigned, productOf, signBetween } from './likeness';
import { PieceJoiner } from './piece-joiner';
import { Stretcher } from './stretcher';
import { Tape } from './tape';
import { TimeMap } from './time-map';

/** The coarse search runs at about this rate. */
const coarseRate: f32 = 8000;

/** Pieces that are so much alike pass into each other unheard. */
const alike: f32 = 0.8;

/** For each step of the coarse search that a place lies from where the next piece would best begin, it counts less. */
const pull: f32 = 0.003;

/**
 * Strings pieces of the sound together. A piece goes on for as long as it is in time; then the next one takes over from
 * a place near the right time where the sound looks like its continuation, whole periods of a voice away.
 */
export class WaveformStretcher extends Stretcher {
  /** Samples that the way from one piece to the next takes. */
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
  /** With what sign the second channel adds to the first. */
  private sign: f32 = 1;
  private joiner: PieceJoiner;

  constructor(
    input: Tape,
    firstChannel: i32,
    channels: i32,
    private map: TimeMap,
    rate: f32,
    slackSeconds: f32,
  ) {
    super(input, firstChannel, channels);
    const hop = max(4, (<i32>(rate * 0.01) + 3) & ~3);
    this.hop = hop;
    this.joiner = new PieceJoiner(input, firstChannel, channels, hop);
    this.grain = max(1, <i32>nearest(rate / coarseRate));
    this.slack = <i32>(rate * slackSeconds);
    const range = 2 * (this.slack + this.grain) + hop;
    this.sounds = allocateFloats(range + 8);
    this.side = allocateFloats(range);
    this.pattern = allocateFloats(hop);
    this.coarse = allocateFloats(range / this.grain + 8);
    this.coarsePattern = allocateFloats(hop / this.grain + 8);
  }

  get needed(): f64 {
    return this.map.neededFor(<f64>(this.time + this.hop)) + 2 * this.slack + 4 * this.hop;
  }

  get kept(): f64 {
    return <f64>(this.place - 4 * this.slack - 3 * this.hop);
  }

  advance(): void {
    const hop = this.hop;
    // Half-way to the next piece both are heard alike.
    const wanted = <i64>Math.round(this.map.placeAt(<f64>this.time + 0.5 * hop)) - hop / 2;
    const next = this.choose(wanted);
    const joiner = this.joiner;
    const line = this.line;
    const end = line.end;
    line.extend(hop);
    const joins = next != this.place || joiner.isTurned;
    if (joins) joiner.join(this.place, next, next < this.place && !this.isNearAttack(next));
    for (let channel = 0; channel < this.channels; channel++) {
      const target = line.at(channel, end);
      if (joins) joiner.write(channel, target);
      else this.input.copy(target, this.firstChannel + channel, this.place, hop);
    }
    this.place = next + hop;
    this.time += hop;
  }

  /** Where the sound goes on: at its place, unless that is out of time and there is a better one. */
  private choose(wanted: i64): i64 {
    const late = <i32>(wanted - this.place);
    const room = this.slack / 3;
    if (abs(late) <= room) return this.place;
    // A piece that begins as far out of time on the other side lasts longest.
    const next = this.findLike(wanted, late > 0 ? room : -room);
    const isBetter = this.likeness > alike && abs(<i32>(wanted - next)) < abs(late);
    return isBetter || abs(late) > this.slack ? next : this.place;
  }

  /** Whether an attack would be heard while the noise of a piece from `place` is turned. */
  private isNearAttack(place: i64): bool {
    const middle = <f64>(place + this.hop);
    const reach = <f64>(2 * this.hop);
    return this.map.attackAfter(middle) < middle + reach || this.map.attackBefore(middle) > middle - reach;
  }

  /**
   * The place around `wanted` from where the sound is most like the continuation of what was heard last. Of places that
   * are about as good, it is the one nearest to `offset` samples from there.
   */
  private findLike(wanted: i64, offset: i32): i64 {
    const grain = this.grain;
    const hop = this.hop;
    const reach = this.slack + grain;
    const range = 2 * reach + hop;
    this.mix(this.pattern, this.place, hop, true);
    this.mix(this.sounds, wanted - reach, range, false);
    const coarseHop = takeTogether(this.coarsePattern, this.pattern, hop, grain);
    const places = takeTogether(this.coarse, this.sounds, range, grain) - coarseHop;
    const near = this.mostLike(
      this.coarse,
      this.coarsePattern,
      coarseHop,
      0,
      places,
      (reach + offset) / grain,
      pull,
    );
    const first = max(0, (near - 1) * grain);
    const last = min(range - hop, (near + 1) * grain);
    return wanted - reach + this.mostLike(this.sounds, this.pattern, hop, first, last, first, 0);
  }

  /**
   * The offset from `first` to `last` at which `sounds` are most like `pattern`, less `pull` for each step away from
   * `favourite`; leaves how much in `likeness`.
   */
  private mostLike(
    sounds: usize,
    pattern: usize,
    count: i32,
    first: i32,
    last: i32,
    favourite: i32,
    pull: f32,
  ): i32 {
    const own = productOf(pattern, pattern, count) + 1e-12;
    let energy = productOf(pointerTo(sounds, first), pointerTo(sounds, first), count);
    let best = first;
    let most: f32 = -100;
    for (let offset = first; offset <= last; offset++) {
      const product = productOf(pointerTo(sounds, offset), pattern, count);
      const likeness = product / sqrt(own * (max<f32>(0, energy) + 1e-12));
      const worth = likeness - pull * <f32>abs(offset - favourite);
      if (worth > most) {
        most = worth;
        best = offset;
        this.likeness = likeness;
      }
      const leaving = floatAt(sounds, offset);
      const coming = floatAt(sounds, offset + count);
      energy += coming * coming - leaving * leaving;
    }
    return best;
  }

  /** Writes the sum of the channels, with the sign between them that holds or is found anew. */
  private mix(target: usize, from: i64, count: i32, findsSign: bool): void {
    this.input.copy(target, this.firstChannel, from, count);
    if (this.channels == 1) return;
    this.input.copy(this.side, this.firstChannel + 1, from, count);
    if (findsSign) this.sign = signBetween(target, this.side, count);
    addSigned(target, this.side, this.sign, count);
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
