import { addFloats, clearFloats, copyFloats, pointerTo, sanitizeSamples } from '../kit/floats';
import { PartitionSize, stepFrames } from './partition-size';

/** The partitions of one size in an impulse response, and their output. */
export class ImpulseSegment {
  private count: i32 = 0;
  /** The spectra of the partitions, one channel after the other: for each, a row of real and one of imaginary parts. */
  private spectra: usize = 0;
  /** The number of computed spectra. Those of a new impulse response are computed when the input first reaches them. */
  private leftSpectra: i32 = 0;
  private rightSpectra: i32 = 0;
  /** The spectrum of the block that is being computed. */
  private sum: usize = 0;
  /** Both channels of the current block of output, and of the next one. */
  private output: usize = 0;
  private nextOutput: usize = 0;
  /** The number of blocks since the start, at most 2. The output begins with the second one. */
  private startedBlocks: i32 = 0;

  constructor(private size: PartitionSize) {}

  /** Returns the size of the buffers for an impulse response of this length. */
  requiredBytes(length: i32, channels: i32): u32 {
    const rows = 2 * channels * this.partitions(length) + 2;
    return <u32>rows * <u32>this.size.rowBytes + <u32>pointerTo(0, 4 * this.size.frames);
  }

  /** Loads a new impulse response. `address` has `requiredBytes` bytes. */
  load(length: i32, channels: i32, address: usize): void {
    this.count = this.partitions(length);
    this.spectra = address;
    this.sum = address + <usize>(2 * channels * this.count) * this.size.rowBytes;
    this.output = this.sum + 2 * this.size.rowBytes;
    this.nextOutput = pointerTo(this.output, 2 * this.size.frames);
    this.leftSpectra = 0;
    this.rightSpectra = 0;
    this.startedBlocks = 0;
  }

  restart(): void {
    this.startedBlocks = 0;
  }

  get isOutputComplete(): bool {
    return this.startedBlocks == 2 || this.count == 0;
  }

  /** Computes the next spectrum. False: all are there. */
  prepare(samples: usize, length: i32, channels: i32): bool {
    const left = this.leftSpectra < this.count;
    if (!left && (channels == 1 || this.rightSpectra == this.count)) return false;
    if (left) this.makeSpectrum(samples, length, 0, this.leftSpectra++);
    else this.makeSpectrum(pointerTo(samples, length), length, 1, this.rightSpectra++);
    return true;
  }

  /** Begins a new block of input: the output of the last one is due now. */
  begin(): void {
    const output = this.output;
    this.output = this.nextOutput;
    this.nextOutput = output;
    this.startedBlocks = min(2, this.startedBlocks + 1);
  }

  /** Does one of `steps` equal parts of the work on a block of a channel. */
  work(samples: usize, length: i32, channels: i32, channel: i32, step: i32, steps: i32): void {
    if (this.startedBlocks == 0 || this.count == 0) return;
    const size = this.size;
    const used = min(this.count, size.inputBlocks);
    const to = (used * (step + 1)) / steps;
    const source = min(channel, channels - 1);
    if (source == 0) {
      while (this.leftSpectra < to) this.makeSpectrum(samples, length, 0, this.leftSpectra++);
    } else {
      while (this.rightSpectra < to)
        this.makeSpectrum(pointerTo(samples, length), length, 1, this.rightSpectra++);
    }
    if (step == 0) memory.fill(this.sum, 0, 2 * size.rowBytes);
    for (let age = (used * step) / steps; age < to; age++) {
      multiplyAdd(this.sum, size.spectrum(channel, age), this.spectrum(source, age), size.rowBytes);
    }
    if (step < steps - 1) return;
    size.fft.inverse(this.sum, this.sum + size.rowBytes, size.scratch);
    copyFloats(
      pointerTo(this.nextOutput, channel * size.frames),
      pointerTo(size.scratch, size.frames),
      size.frames,
    );
  }

  /** Adds a step of the output of a channel, from `offset` frames into the block on. */
  addOutput(channel: i32, offset: i32, target: usize): void {
    if (this.startedBlocks < 2 || this.count == 0) return;
    addFloats(target, pointerTo(this.output, channel * this.size.frames + offset), stepFrames);
  }

  private partitions(length: i32): i32 {
    const frames = this.size.frames;
    return min(this.size.partitionCount, max(0, (length - this.size.first + frames - 1) / frames));
  }

  private spectrum(channel: i32, partition: i32): usize {
    return this.spectra + <usize>(2 * (channel * this.count + partition)) * this.size.rowBytes;
  }

  private makeSpectrum(samples: usize, length: i32, channel: i32, partition: i32): void {
    const size = this.size;
    const first = size.first + partition * size.frames;
    const count = min(size.frames, length - first);
    copyFloats(size.scratch, pointerTo(samples, first), count);
    sanitizeSamples(size.scratch, count);
    clearFloats(pointerTo(size.scratch, count), 2 * size.frames - count);
    const re = this.spectrum(channel, partition);
    size.fft.forward(size.scratch, re, re + size.rowBytes);
  }
}

/** Multiplies two spectra and accumulates the product. Each is a row of real and one of imaginary parts. */
function multiplyAdd(sum: usize, a: usize, b: usize, rowBytes: usize): void {
  for (const end = sum + rowBytes; sum < end; sum += 16, a += 16, b += 16) {
    const aRe = v128.load(a);
    const aIm = v128.load(a + rowBytes);
    const bRe = v128.load(b);
    const bIm = v128.load(b + rowBytes);
    const re = f32x4.sub(f32x4.mul(aRe, bRe), f32x4.mul(aIm, bIm));
    const im = f32x4.add(f32x4.mul(aRe, bIm), f32x4.mul(aIm, bRe));
    v128.store(sum, f32x4.add(v128.load(sum), re));
    v128.store(sum + rowBytes, f32x4.add(v128.load(sum + rowBytes), im));
  }
}
