import { copyFloats, floatAt, pointerTo } from '../kit/floats';
import { release, reserve } from '../kit/memory';
import { ImpulseSegment } from './impulse-segment';
import { PartitionSize, sizeCount } from './partition-size';

/** An impulse response of one or two channels, cut into partitions of growing size. */
export class ImpulseResponse {
  private segments: StaticArray<ImpulseSegment> = new StaticArray<ImpulseSegment>(sizeCount);
  /** The memory of all data whose size depends on the length, beginning with the samples. */
  private block: usize = 0;
  private length: i32 = 0;
  private channels: i32 = 1;

  constructor(partitions: StaticArray<PartitionSize>) {
    for (let i = 0; i < sizeCount; i++) this.segments[i] = new ImpulseSegment(partitions[i]);
  }

  get loaded(): bool {
    return this.block != 0;
  }

  /** Loads a table: the number of channels, then one after the other. The spectra are computed later. */
  load(table: usize, count: i32, maxLength: i32): void {
    this.unload();
    this.channels = count > 0 && floatAt(table, 0) >= 2 ? 2 : 1;
    const given = max(0, count - 1) / this.channels;
    this.length = min(given, maxLength);
    let bytes = <u32>pointerTo(0, this.channels * this.length);
    for (let i = 0; i < sizeCount; i++) bytes += this.segments[i].requiredBytes(this.length, this.channels);
    this.block = reserve(bytes);
    for (let channel = 0; channel < this.channels; channel++) {
      const source = pointerTo(table, 1 + channel * given);
      copyFloats(pointerTo(this.block, channel * this.length), source, this.length);
    }
    let address = pointerTo(this.block, this.channels * this.length);
    for (let i = 0; i < sizeCount; i++) {
      this.segments[i].load(this.length, this.channels, address);
      address += this.segments[i].requiredBytes(this.length, this.channels);
    }
  }

  unload(): void {
    release(this.block);
    this.block = 0;
  }

  /** Clears the output. */
  restart(): void {
    for (let i = 0; i < sizeCount; i++) this.segments[i].restart();
  }

  get isOutputComplete(): bool {
    for (let i = 0; i < sizeCount; i++) if (!this.segments[i].isOutputComplete) return false;
    return true;
  }

  /** Computes the next spectrum. False: all are there. */
  prepare(): bool {
    for (let i = 0; i < sizeCount; i++) {
      if (this.segments[i].prepare(this.block, this.length, this.channels)) return true;
    }
    return false;
  }

  /** Begins a new block of input of the given size. */
  begin(size: i32): void {
    this.segments[size].begin();
  }

  /** Does one of `steps` equal parts of the work on a block of a channel. */
  work(size: i32, channel: i32, step: i32, steps: i32): void {
    this.segments[size].work(this.block, this.length, this.channels, channel, step, steps);
  }

  /** Adds a step of the output of a channel, from `offset` frames into the block of the given size on. */
  addOutput(size: i32, channel: i32, offset: i32, target: usize): void {
    this.segments[size].addOutput(channel, offset, target);
  }
}
