import { RealFft } from '../kit/fft';
import { pointerTo } from '../kit/floats';
import { allocateFloats, reserve } from '../kit/memory';

/** Frames per step: the size of a live block. */
export const stepFrames: i32 = 128;

/** The number of partition sizes, and the ratio between them. */
export const sizeCount: i32 = 3;
const growth: i32 = 8;
export const maxPartitionFrames: i32 = stepFrames * growth * growth;

/**
 * The partitions of one size, and the spectra of the latest input blocks of that size. The work on a block is spread
 * over the duration of the next one: the left channel first, then the right one.
 */
export class PartitionSize {
  /** The offset of the first partition in an impulse response, and the maximum number of partitions of this size. */
  readonly first: i32;
  readonly partitionCount: i32;
  /** The bytes of one row of bins. */
  readonly rowBytes: usize;
  readonly fft: RealFft;
  /** A buffer of twice the frames. */
  readonly scratch: usize;
  /** The number of input blocks so far, at most `partitionCount`. */
  inputBlocks: i32 = 0;
  /** A ring buffer of spectra for each channel: for each, a row of real and one of imaginary parts. */
  private spectra: usize;
  private newest: i32 = 0;

  constructor(
    readonly frames: i32,
    maxImpulseFrames: i32,
  ) {
    this.fft = new RealFft(2 * frames);
    this.scratch = allocateFloats(2 * frames);
    const first = 2 * (frames - stepFrames);
    const next = frames == maxPartitionFrames ? maxImpulseFrames : 2 * (growth * frames - stepFrames);
    this.first = first;
    this.partitionCount = max(1, (next - first + frames - 1) / frames);
    this.rowBytes = pointerTo(0, frames + 4);
    this.spectra = reserve(<u32>(4 * this.partitionCount) * <u32>this.rowBytes);
  }

  clear(): void {
    this.inputBlocks = 0;
  }

  /** Begins a new block. */
  advance(): void {
    this.newest = this.newest == 0 ? this.partitionCount - 1 : this.newest - 1;
    this.inputBlocks = min(this.inputBlocks + 1, this.partitionCount);
  }

  /** Transforms the latest block of a channel. `samples` begins with the block before it. */
  transform(channel: i32, samples: usize): void {
    const re = this.spectrum(channel, 0);
    this.fft.forward(samples, re, re + this.rowBytes);
  }

  /** The spectrum of the block `age` blocks before the latest one. */
  spectrum(channel: i32, age: i32): usize {
    let index = this.newest + age;
    if (index >= this.partitionCount) index -= this.partitionCount;
    return this.spectra + 2 * <usize>(channel * this.partitionCount + index) * this.rowBytes;
  }
}

export function partitionSizes(maxImpulseFrames: i32): StaticArray<PartitionSize> {
  const all = new StaticArray<PartitionSize>(sizeCount);
  let frames = stepFrames;
  for (let i = 0; i < sizeCount; i++, frames *= growth) all[i] = new PartitionSize(frames, maxImpulseFrames);
  return all;
}
