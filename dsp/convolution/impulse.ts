import { copyFloats, floatAt, pointerTo } from '../kit/floats';
import { release, reserve } from '../kit/memory';
import { ImpulsePart } from './impulse-part';
import { PartitionSize, sizes } from './partition-size';

/** An impulse of one or two channels, cut into partitions of growing size. */
export class Impulse {
  private parts: StaticArray<ImpulsePart> = new StaticArray<ImpulsePart>(sizes);
  /** Everything that depends on its length, beginning with its samples. */
  private block: usize = 0;
  private length: i32 = 0;
  private channels: i32 = 1;

  constructor(partitions: StaticArray<PartitionSize>) {
    for (let i = 0; i < sizes; i++) this.parts[i] = new ImpulsePart(partitions[i]);
  }

  get loaded(): bool {
    return this.block != 0;
  }

  /** Takes a table: the number of channels, then one after the other. Nothing is worked out yet. */
  load(table: usize, count: i32, longest: i32): void {
    this.unload();
    this.channels = count > 0 && floatAt(table, 0) >= 2 ? 2 : 1;
    const given = max(0, count - 1) / this.channels;
    this.length = min(given, longest);
    let need = <u32>pointerTo(0, this.channels * this.length);
    for (let i = 0; i < sizes; i++) need += this.parts[i].need(this.length, this.channels);
    this.block = reserve(need);
    for (let channel = 0; channel < this.channels; channel++) {
      const source = pointerTo(table, 1 + channel * given);
      copyFloats(pointerTo(this.block, channel * this.length), source, this.length);
    }
    let place = pointerTo(this.block, this.channels * this.length);
    for (let i = 0; i < sizes; i++) {
      this.parts[i].load(this.length, this.channels, place);
      place += this.parts[i].need(this.length, this.channels);
    }
  }

  unload(): void {
    release(this.block);
    this.block = 0;
  }

  /** Forgets what was heard. */
  restart(): void {
    for (let i = 0; i < sizes; i++) this.parts[i].restart();
  }

  /** Whether all of it is heard. */
  get running(): bool {
    for (let i = 0; i < sizes; i++) if (!this.parts[i].running) return false;
    return true;
  }

  /** Makes one more spectrum and answers true, or false when all are made. */
  prepare(): bool {
    for (let i = 0; i < sizes; i++) {
      if (this.parts[i].prepare(this.block, this.length, this.channels)) return true;
    }
    return false;
  }

  /** A block of the given size has arrived. */
  begin(size: i32): void {
    this.parts[size].begin();
  }

  /** Does one of `steps` parts of the work on a channel's block. */
  work(size: i32, channel: i32, step: i32, steps: i32): void {
    this.parts[size].work(this.block, this.length, this.channels, channel, step, steps);
  }

  /** Adds what is heard of a channel `offset` frames into the block of the given size. */
  hear(size: i32, channel: i32, offset: i32, target: usize): void {
    this.parts[size].hear(channel, offset, target);
  }
}
