import { FilterDesign } from './filter-design';
import { pointerTo } from './floats';
import { allocate, allocateFloats } from './memory';
import { deinterleave, interleave, Section } from './sections';

/** The largest block that is split at a time. */
export const maxSplitFrames: i32 = 256;

/** The sections of each crossover. */
const lowpass1 = 0;
const lowpass2 = 1;
const allpass = 2;
const sectionsPerCrossover = 3;

/**
 * Splits two channels into bands by Linkwitz-Riley crossovers with 24 dB per octave. The sum of the bands is an
 * all-pass, also if the crossover frequencies are not in order: a band whose upper edge lies below its lower one is
 * nearly silent.
 */
export class BandSplitter {
  private design: FilterDesign;
  private crossovers: StaticArray<Section>;
  /** All-passes that give the lower bands the phase shift of the crossovers above them. */
  private allpasses: StaticArray<Section>;
  private bands: usize;
  /**
   * The signal that is still to be split, and the band that is taken from it: two interleaved channels of 64-bit
   * floats.
   */
  private remainder: usize = allocate(16 * maxSplitFrames);
  private band: usize = allocate(16 * maxSplitFrames);

  constructor(
    rate: f32,
    readonly count: i32,
  ) {
    this.design = new FilterDesign(rate);
    this.crossovers = makeSections(sectionsPerCrossover * (count - 1));
    this.allpasses = makeSections(((count - 1) * (count - 2)) / 2);
    this.bands = allocateFloats(2 * count * maxSplitFrames);
  }

  clear(): void {
    for (let i = 0; i < this.crossovers.length; i++) this.crossovers[i].clear();
    for (let i = 0; i < this.allpasses.length; i++) this.allpasses[i].clear();
  }

  /**
   * Ramps the crossover frequency between band `index` and the next one in `frames` frames, or sets it at once if that
   * is 0.
   */
  setCrossover(index: i32, frequency: f32, frames: i32): void {
    const first = sectionsPerCrossover * index;
    this.design.lowpass(this.crossovers[first + lowpass1], frequency, Math.SQRT1_2, frames);
    this.design.lowpass(this.crossovers[first + lowpass2], frequency, Math.SQRT1_2, frames);
    this.design.allpass(this.crossovers[first + allpass], frequency, Math.SQRT1_2, frames);
    for (let lower = 0; lower < index; lower++) {
      this.design.allpass(this.allpasses[allpassIndex(lower, index)], frequency, Math.SQRT1_2, frames);
    }
  }

  /** Splits up to 256 frames. The bands are valid until the next call. */
  split(left: usize, right: usize, frames: i32): void {
    interleave(left, right, this.remainder, frames);
    const last = this.count - 1;
    for (let index = 0; index < last; index++) {
      const first = sectionsPerCrossover * index;
      memory.copy(this.band, this.remainder, 16 * frames);
      this.crossovers[first + lowpass1].filterWith(this.crossovers[first + lowpass2], this.band, frames);
      this.crossovers[first + allpass].filter(this.remainder, frames);
      this.subtractBand(frames);
      for (let above = index + 1; above < last; above++) {
        this.allpasses[allpassIndex(index, above)].filter(this.band, frames);
      }
      deinterleave(this.band, this.left(index), this.right(index), frames);
    }
    deinterleave(this.remainder, this.left(last), this.right(last), frames);
  }

  left(band: i32): usize {
    return pointerTo(this.bands, 2 * band * maxSplitFrames);
  }

  right(band: i32): usize {
    return pointerTo(this.bands, (2 * band + 1) * maxSplitFrames);
  }

  private subtractBand(frames: i32): void {
    for (let at: usize = 0; at < 16 * <usize>frames; at += 16) {
      v128.store(this.remainder + at, f64x2.sub(v128.load(this.remainder + at), v128.load(this.band + at)));
    }
  }
}

/** The index of the all-pass that gives band `lower` the phase shift of the crossover above band `above`. */
function allpassIndex(lower: i32, above: i32): i32 {
  return (above * (above - 1)) / 2 + lower;
}

function makeSections(count: i32): StaticArray<Section> {
  const sections = new StaticArray<Section>(count);
  for (let i = 0; i < count; i++) sections[i] = new Section();
  return sections;
}
