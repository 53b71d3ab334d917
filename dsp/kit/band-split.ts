import { FilterDesign } from './filter-design';
import { pointerTo } from './floats';
import { allocate, allocateFloats } from './memory';
import { narrow, Section, widen } from './sections';

/** The longest piece that is split at a time. */
export const splitPiece: i32 = 256;

/** The sections of each crossover. */
const low1 = 0;
const low2 = 1;
const turn = 2;
const perCrossover = 3;

/**
 * Splits two channels into bands by Linkwitz-Riley crossovers with 24 dB per octave. The sum of the bands is an
 * all-pass, also if the crossover frequencies are not in order: a band whose upper edge lies below its lower one is
 * nearly silent.
 */
export class BandSplit {
  private design: FilterDesign;
  private crossovers: StaticArray<Section>;
  /** All-passes that give the lower bands the phase shift of the crossovers above them. */
  private turns: StaticArray<Section>;
  private bands: usize;
  /**
   * The signal that is still to be split, and the band that is taken from it: two interleaved channels of 64-bit
   * floats.
   */
  private rest: usize = allocate(16 * splitPiece);
  private band: usize = allocate(16 * splitPiece);

  constructor(
    rate: f32,
    readonly count: i32,
  ) {
    this.design = new FilterDesign(rate);
    this.crossovers = makeSections(perCrossover * (count - 1));
    this.turns = makeSections(((count - 1) * (count - 2)) / 2);
    this.bands = allocateFloats(2 * count * splitPiece);
  }

  clear(): void {
    for (let i = 0; i < this.crossovers.length; i++) this.crossovers[i].clear();
    for (let i = 0; i < this.turns.length; i++) this.turns[i].clear();
  }

  /** Moves the edge between band `index` and the next within `frames` frames, or at once when that is 0. */
  moveEdge(index: i32, frequency: f32, frames: i32): void {
    const first = perCrossover * index;
    this.design.lowpass(this.crossovers[first + low1], frequency, Math.SQRT1_2, frames);
    this.design.lowpass(this.crossovers[first + low2], frequency, Math.SQRT1_2, frames);
    this.design.allpass(this.crossovers[first + turn], frequency, Math.SQRT1_2, frames);
    for (let lower = 0; lower < index; lower++) {
      this.design.allpass(this.turns[turnAt(lower, index)], frequency, Math.SQRT1_2, frames);
    }
  }

  /** Splits up to 256 frames; the bands stay where they are until the next call. */
  split(left: usize, right: usize, frames: i32): void {
    widen(left, right, this.rest, frames);
    const last = this.count - 1;
    for (let index = 0; index < last; index++) {
      const first = perCrossover * index;
      memory.copy(this.band, this.rest, 16 * frames);
      this.crossovers[first + low1].filterWith(this.crossovers[first + low2], this.band, frames);
      this.crossovers[first + turn].filter(this.rest, frames);
      this.takeBand(frames);
      for (let above = index + 1; above < last; above++) {
        this.turns[turnAt(index, above)].filter(this.band, frames);
      }
      narrow(this.band, this.left(index), this.right(index), frames);
    }
    narrow(this.rest, this.left(last), this.right(last), frames);
  }

  left(band: i32): usize {
    return pointerTo(this.bands, 2 * band * splitPiece);
  }

  right(band: i32): usize {
    return pointerTo(this.bands, (2 * band + 1) * splitPiece);
  }

  private takeBand(frames: i32): void {
    for (let at: usize = 0; at < 16 * <usize>frames; at += 16) {
      v128.store(this.rest + at, f64x2.sub(v128.load(this.rest + at), v128.load(this.band + at)));
    }
  }
}

/** The index of the all-pass that gives band `lower` the phase shift of the crossover above band `above`. */
function turnAt(lower: i32, above: i32): i32 {
  return (above * (above - 1)) / 2 + lower;
}

function makeSections(count: i32): StaticArray<Section> {
  const sections = new StaticArray<Section>(count);
  for (let i = 0; i < count; i++) sections[i] = new Section();
  return sections;
}
