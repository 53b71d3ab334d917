import { clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { ImpulseResponse } from './impulse-response';
import { maxPartitionFrames, PartitionSize, partitionSizes, sizeCount, stepFrames } from './partition-size';

/** The length of the crossfade to a new impulse response, in steps. */
const crossfadeSteps: i32 = 20;

/** The number of spectra of a new impulse response that each step computes. */
const spectraPerStep: i32 = 2;

/** The latency in frames, for callers who pass each step when it is complete. */
export const convolverLatency: i32 = 2 * stepFrames;

/**
 * Convolves both channels with a long impulse response. The beginning is cut into short partitions and the end into
 * long ones, after Gardner: low latency, and about the same load in every live block.
 *
 * The spectra of a new impulse response are computed in small portions. It runs inaudibly until its output is complete,
 * and is then crossfaded in.
 */
export class Convolver {
  private partitions: StaticArray<PartitionSize>;
  private left: History = new History(2 * maxPartitionFrames, stepFrames);
  /** Blocks of the right channel begin half a block later than those of the left one, which spreads the load. */
  private right: History = new History(2 * maxPartitionFrames + maxPartitionFrames / 2, stepFrames);
  /** Frames since the last block of the largest size. */
  private time: i32 = 0;
  private started: bool = false;
  private current: ImpulseResponse;
  private next: ImpulseResponse;
  /** Loaded while `next` was in preparation. */
  private queued: ImpulseResponse;
  private prepared: bool = false;
  private fadedSteps: i32 = 0;
  private nextOutput: usize = allocateFloats(2 * stepFrames);

  constructor(private maxLength: i32) {
    const partitions = partitionSizes(maxLength);
    this.partitions = partitions;
    this.current = new ImpulseResponse(partitions);
    this.next = new ImpulseResponse(partitions);
    this.queued = new ImpulseResponse(partitions);
  }

  /** Switches to the latest impulse response without a crossfade. */
  clear(): void {
    const newest = this.queued.loaded ? this.queued : this.next;
    if (newest.loaded) {
      if (newest == this.queued) this.queued = this.current;
      else this.next = this.current;
      this.current = newest;
    }
    this.next.unload();
    this.queued.unload();
    this.prepared = false;
    this.current.restart();
    for (let i = 0; i < sizeCount; i++) this.partitions[i].clear();
    this.left.clear();
    this.right.clear();
    this.time = 0;
    this.started = false;
  }

  /** Loads an impulse response from a table that begins with its number of channels. Allocates. */
  load(table: usize, count: i32): void {
    // An impulse response is never replaced during its crossfade, or dragging a control would postpone the change
    // forever.
    const impulse = !this.started ? this.current : this.next.loaded ? this.queued : this.next;
    impulse.load(table, count, this.maxLength);
  }

  /** Replaces a step of both channels by the output. */
  process(left: usize, right: usize): void {
    this.started = true;
    const leftEnd = pointerTo(this.left.advance(stepFrames), stepFrames);
    const rightEnd = pointerTo(this.right.advance(stepFrames), stepFrames);
    copyFloats(leftEnd - pointerTo(0, stepFrames), left, stepFrames);
    copyFloats(rightEnd - pointerTo(0, stepFrames), right, stepFrames);
    this.time += stepFrames;
    if (this.next.loaded && !this.prepared) this.prepare();
    for (let size = 0; size < sizeCount; size++) {
      const frames = this.partitions[size].frames;
      const since = this.time & (frames - 1);
      if (since == 0) {
        this.partitions[size].advance();
        this.current.begin(size);
        if (this.prepared) this.next.begin(size);
      }
      if (this.partitions[size].inputBlocks == 0) continue;
      const steps = max(1, frames / stepFrames / 2);
      const step = since / stepFrames;
      if (step < steps) this.work(size, 0, step, steps, leftEnd - pointerTo(0, since));
      if (frames == stepFrames) this.work(size, 1, 0, 1, rightEnd);
      else if (step >= steps) this.work(size, 1, step - steps, steps, rightEnd - pointerTo(0, since));
    }
    if (this.time == maxPartitionFrames) this.time = 0;
    this.output(this.current, left, right);
    if (this.prepared && this.next.isOutputComplete) this.crossfade(left, right);
  }

  /** `end` is the address of the end of the channel's latest whole block. */
  private work(size: i32, channel: i32, step: i32, steps: i32, end: usize): void {
    const partitions = this.partitions[size];
    if (step == 0) partitions.transform(channel, end - pointerTo(0, 2 * partitions.frames));
    this.current.work(size, channel, step, steps);
    if (this.prepared) this.next.work(size, channel, step, steps);
  }

  private output(impulse: ImpulseResponse, left: usize, right: usize): void {
    clearFloats(left, stepFrames);
    clearFloats(right, stepFrames);
    for (let size = 0; size < sizeCount; size++) {
      const offset = this.time & (this.partitions[size].frames - 1);
      impulse.addOutput(size, 0, offset, left);
      impulse.addOutput(size, 1, offset, right);
    }
  }

  /** Computes some of the spectra of the next impulse response. */
  private prepare(): void {
    for (let i = 0; i < spectraPerStep; i++) {
      if (this.next.prepare()) continue;
      this.next.restart();
      this.prepared = true;
      this.fadedSteps = 0;
      return;
    }
  }

  private crossfade(left: usize, right: usize): void {
    const nextRight = pointerTo(this.nextOutput, stepFrames);
    this.output(this.next, this.nextOutput, nextRight);
    crossfadeStep(left, this.nextOutput, this.fadedSteps);
    crossfadeStep(right, nextRight, this.fadedSteps);
    if (++this.fadedSteps < crossfadeSteps) return;
    const previous = this.current;
    this.current = this.next;
    this.next = this.queued;
    this.queued = previous;
    previous.unload();
    this.prepared = false;
  }
}

/** Writes a step of the crossfade from a row to another one, in place. */
function crossfadeStep(from: usize, to: usize, step: i32): void {
  const slope: f32 = 1 / <f32>(crossfadeSteps * stepFrames);
  const four = f32x4.splat(4 * slope);
  let share = f32x4.add(f32x4.splat(<f32>step / <f32>crossfadeSteps), f32x4(0, slope, 2 * slope, 3 * slope));
  for (const end = pointerTo(from, stepFrames); from < end; from += 16, to += 16) {
    const old = v128.load(from);
    v128.store(from, f32x4.add(old, f32x4.mul(share, f32x4.sub(v128.load(to), old))));
    share = f32x4.add(share, four);
  }
}
