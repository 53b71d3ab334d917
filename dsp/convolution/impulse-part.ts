import { addFloats, admitSamples, clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { PartitionSize, stepFrames } from './partition-size';

/** The partitions of one size that an impulse falls into, and their share of the echo. */
export class ImpulsePart {
  private count: i32 = 0;
  /**
   * The partitions of each impulse channel one after the other, each a row of real and one of imaginary
   * parts.
   */
  private spectra: usize = 0;
  /** How many of them are made: spectra of a new impulse are made when the sound first reaches them. */
  private leftReady: i32 = 0;
  private rightReady: i32 = 0;
  /** The spectrum of the block under way. */
  private sum: usize = 0;
  /** Both channels of the block that is heard, and of the one under way. */
  private heard: usize = 0;
  private made: usize = 0;
  /** Blocks begun, up to 2: the first one is heard when the second one begins. */
  private begun: i32 = 0;

  constructor(private size: PartitionSize) {}

  /** The bytes it needs for an impulse of this length. */
  need(length: i32, channels: i32): u32 {
    const rows = 2 * channels * this.partitions(length) + 2;
    return <u32>rows * <u32>this.size.rowBytes + <u32>pointerTo(0, 4 * this.size.frames);
  }

  /** Takes a new impulse. `place` has the bytes that it needs. */
  load(length: i32, channels: i32, place: usize): void {
    this.count = this.partitions(length);
    this.spectra = place;
    this.sum = place + <usize>(2 * channels * this.count) * this.size.rowBytes;
    this.heard = this.sum + 2 * this.size.rowBytes;
    this.made = pointerTo(this.heard, 2 * this.size.frames);
    this.leftReady = 0;
    this.rightReady = 0;
    this.begun = 0;
  }

  restart(): void {
    this.begun = 0;
  }

  /** Whether it is heard in full. */
  get running(): bool {
    return this.begun == 2 || this.count == 0;
  }

  /** Makes one more spectrum and answers true, or false when none is left to make. */
  prepare(samples: usize, length: i32, channels: i32): bool {
    const left = this.leftReady < this.count;
    if (!left && (channels == 1 || this.rightReady == this.count)) return false;
    if (left) this.makeSpectrum(samples, length, 0, this.leftReady++);
    else this.makeSpectrum(pointerTo(samples, length), length, 1, this.rightReady++);
    return true;
  }

  /** A new block of sound has arrived: what was made of the last one is heard from now on. */
  begin(): void {
    const heard = this.heard;
    this.heard = this.made;
    this.made = heard;
    this.begun = min(2, this.begun + 1);
  }

  /** Does one of `steps` parts of the work on a channel's block. */
  work(samples: usize, length: i32, channels: i32, channel: i32, step: i32, steps: i32): void {
    if (this.begun == 0 || this.count == 0) return;
    const size = this.size;
    const used = min(this.count, size.arrived);
    const to = (used * (step + 1)) / steps;
    const source = min(channel, channels - 1);
    if (source == 0) {
      while (this.leftReady < to) this.makeSpectrum(samples, length, 0, this.leftReady++);
    } else {
      while (this.rightReady < to)
        this.makeSpectrum(pointerTo(samples, length), length, 1, this.rightReady++);
    }
    if (step == 0) memory.fill(this.sum, 0, 2 * size.rowBytes);
    for (let age = (used * step) / steps; age < to; age++) {
      multiplyAdd(this.sum, size.spectrum(channel, age), this.spectrum(source, age), size.rowBytes);
    }
    if (step < steps - 1) return;
    size.fft.inverse(this.sum, this.sum + size.rowBytes, size.work);
    copyFloats(pointerTo(this.made, channel * size.frames), pointerTo(size.work, size.frames), size.frames);
  }

  /** Adds what is heard of a channel in the step that begins `offset` frames into the block. */
  hear(channel: i32, offset: i32, target: usize): void {
    if (this.begun < 2 || this.count == 0) return;
    addFloats(target, pointerTo(this.heard, channel * this.size.frames + offset), stepFrames);
  }

  private partitions(length: i32): i32 {
    const frames = this.size.frames;
    return min(this.size.most, max(0, (length - this.size.first + frames - 1) / frames));
  }

  private spectrum(channel: i32, partition: i32): usize {
    return this.spectra + <usize>(2 * (channel * this.count + partition)) * this.size.rowBytes;
  }

  private makeSpectrum(samples: usize, length: i32, channel: i32, partition: i32): void {
    const size = this.size;
    const first = size.first + partition * size.frames;
    const count = min(size.frames, length - first);
    copyFloats(size.work, pointerTo(samples, first), count);
    admitSamples(size.work, count);
    clearFloats(pointerTo(size.work, count), 2 * size.frames - count);
    const re = this.spectrum(channel, partition);
    size.fft.forward(size.work, re, re + size.rowBytes);
  }
}

/** Adds the product of two spectra to a third. Each is a row of real parts and one of imaginary parts. */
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
