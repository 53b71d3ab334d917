import { RealFft } from '../kit/fft';
import { pointerTo } from '../kit/floats';
import { allocateFloats, reserve } from '../kit/memory';

/** Frames between two steps of the work: a live block. */
export const stepFrames: i32 = 128;

/** How many sizes of partitions there are, and how much each exceeds the last. */
export const sizes: i32 = 3;
const growth: i32 = 8;
export const largestFrames: i32 = stepFrames * growth * growth;

/**
 * Partitions of one size, and the spectra of the sound that arrived in blocks of that size. The work on a
 * block is spread over the time in which the next one arrives: first the left channel's, then the right
 * one's.
 */
export class PartitionSize {
  /** Where in an impulse the partitions begin, and how many lie before the next size begins. */
  readonly first: i32;
  readonly most: i32;
  /** The bytes of one row of bins. */
  readonly rowBytes: usize;
  readonly fft: RealFft;
  /** Room for twice the frames. */
  readonly work: usize;
  /** Blocks that have arrived, as far back as impulses reach. */
  arrived: i32 = 0;
  /** Per channel a ring of spectra, each a row of real and one of imaginary parts. */
  private spectra: usize;
  private newest: i32 = 0;

  constructor(
    readonly frames: i32,
    longestImpulse: i32,
  ) {
    this.fft = new RealFft(2 * frames);
    this.work = allocateFloats(2 * frames);
    const first = 2 * (frames - stepFrames);
    const next = frames == largestFrames ? longestImpulse : 2 * (growth * frames - stepFrames);
    this.first = first;
    this.most = max(1, (next - first + frames - 1) / frames);
    this.rowBytes = pointerTo(0, frames + 4);
    this.spectra = reserve(<u32>(4 * this.most) * <u32>this.rowBytes);
  }

  clear(): void {
    this.arrived = 0;
  }

  /** A whole block has arrived. */
  advance(): void {
    this.newest = this.newest == 0 ? this.most - 1 : this.newest - 1;
    this.arrived = min(this.arrived + 1, this.most);
  }

  /** Takes in the newest block of a channel: `samples` are it and the block before it. */
  transform(channel: i32, samples: usize): void {
    const re = this.spectrum(channel, 0);
    this.fft.forward(samples, re, re + this.rowBytes);
  }

  /** The spectrum of the block that arrived `age` blocks before the newest one. */
  spectrum(channel: i32, age: i32): usize {
    let place = this.newest + age;
    if (place >= this.most) place -= this.most;
    return this.spectra + 2 * <usize>(channel * this.most + place) * this.rowBytes;
  }
}

export function partitionSizes(longestImpulse: i32): StaticArray<PartitionSize> {
  const all = new StaticArray<PartitionSize>(sizes);
  let frames = stepFrames;
  for (let i = 0; i < sizes; i++, frames *= growth) all[i] = new PartitionSize(frames, longestImpulse);
  return all;
}
