import { clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { History } from '../kit/history';
import { allocateFloats } from '../kit/memory';
import { Impulse } from './impulse';
import { largestFrames, PartitionSize, partitionSizes, sizes, stepFrames } from './partition-size';

/** A new impulse fades in over so many steps. */
const fadeSteps: i32 = 20;

/** Spectra of a new impulse that are made at each step until all are there. */
const preparedAtOnce: i32 = 2;

/** How late the echo of a sound comes out, for callers who hand over each step when it is full. */
export const convolverLatency: i32 = 2 * stepFrames;

/**
 * Convolves both channels with a long impulse: its beginning in short partitions, its end in long ones, after
 * Gardner. A live block costs about the same at any time. The echo comes out one step after the step that
 * caused it, and `convolverLatency` frames late in all.
 *
 * A new impulse is worked out in small portions, joins in unheard, and then fades over from the old one.
 */
export class Convolver {
  private partitions: StaticArray<PartitionSize>;
  private left: History = new History(2 * largestFrames, stepFrames);
  /** Its blocks are taken in half a block later than the left channel's. */
  private right: History = new History(2 * largestFrames + largestFrames / 2, stepFrames);
  /** Frames since the last block of the largest size. */
  private time: i32 = 0;
  private started: bool = false;
  private heard: Impulse;
  private coming: Impulse;
  /** Arrived while another one was on its way. */
  private waiting: Impulse;
  private prepared: bool = false;
  private faded: i32 = 0;
  private echoes: usize = allocateFloats(2 * stepFrames);

  constructor(private longestImpulse: i32) {
    const partitions = partitionSizes(longestImpulse);
    this.partitions = partitions;
    this.heard = new Impulse(partitions);
    this.coming = new Impulse(partitions);
    this.waiting = new Impulse(partitions);
  }

  /** Takes the newest impulse over at once. */
  clear(): void {
    const newest = this.waiting.loaded ? this.waiting : this.coming;
    if (newest.loaded) {
      if (newest == this.waiting) this.waiting = this.heard;
      else this.coming = this.heard;
      this.heard = newest;
    }
    this.coming.unload();
    this.waiting.unload();
    this.prepared = false;
    this.heard.restart();
    for (let i = 0; i < sizes; i++) this.partitions[i].clear();
    this.left.clear();
    this.right.clear();
    this.time = 0;
    this.started = false;
  }

  /** Takes a table that begins with its number of channels. Allocates. */
  load(table: usize, count: i32): void {
    // An impulse that is being faded in is never replaced: while a control is dragged, a newer one is always waiting.
    const impulse = !this.started ? this.heard : this.coming.loaded ? this.waiting : this.coming;
    impulse.load(table, count, this.longestImpulse);
  }

  /** Takes in a step of both channels and writes the echo that is due next over it. */
  process(left: usize, right: usize): void {
    this.started = true;
    const leftEnd = pointerTo(this.left.advance(stepFrames), stepFrames);
    const rightEnd = pointerTo(this.right.advance(stepFrames), stepFrames);
    copyFloats(leftEnd - pointerTo(0, stepFrames), left, stepFrames);
    copyFloats(rightEnd - pointerTo(0, stepFrames), right, stepFrames);
    this.time += stepFrames;
    if (this.coming.loaded && !this.prepared) this.prepare();
    for (let size = 0; size < sizes; size++) {
      const frames = this.partitions[size].frames;
      const since = this.time & (frames - 1);
      if (since == 0) {
        this.partitions[size].advance();
        this.heard.begin(size);
        if (this.prepared) this.coming.begin(size);
      }
      if (this.partitions[size].arrived == 0) continue;
      const steps = max(1, frames / stepFrames / 2);
      const step = since / stepFrames;
      if (step < steps) this.work(size, 0, step, steps, leftEnd - pointerTo(0, since));
      if (frames == stepFrames) this.work(size, 1, 0, 1, rightEnd);
      else if (step >= steps) this.work(size, 1, step - steps, steps, rightEnd - pointerTo(0, since));
    }
    if (this.time == largestFrames) this.time = 0;
    this.hear(this.heard, left, right);
    if (this.prepared && this.coming.running) this.fade(left, right);
  }

  /** `end` is where the newest whole block of the channel ends. */
  private work(size: i32, channel: i32, step: i32, steps: i32, end: usize): void {
    const partitions = this.partitions[size];
    if (step == 0) partitions.transform(channel, end - pointerTo(0, 2 * partitions.frames));
    this.heard.work(size, channel, step, steps);
    if (this.prepared) this.coming.work(size, channel, step, steps);
  }

  private hear(impulse: Impulse, left: usize, right: usize): void {
    clearFloats(left, stepFrames);
    clearFloats(right, stepFrames);
    for (let size = 0; size < sizes; size++) {
      const offset = this.time & (this.partitions[size].frames - 1);
      impulse.hear(size, 0, offset, left);
      impulse.hear(size, 1, offset, right);
    }
  }

  /** Works the new impulse out, a little at each step. */
  private prepare(): void {
    for (let i = 0; i < preparedAtOnce; i++) {
      if (this.coming.prepare()) continue;
      this.coming.restart();
      this.prepared = true;
      this.faded = 0;
      return;
    }
  }

  private fade(left: usize, right: usize): void {
    const comingRight = pointerTo(this.echoes, stepFrames);
    this.hear(this.coming, this.echoes, comingRight);
    blend(left, this.echoes, this.faded);
    blend(right, comingRight, this.faded);
    if (++this.faded < fadeSteps) return;
    const heard = this.heard;
    this.heard = this.coming;
    this.coming = this.waiting;
    this.waiting = heard;
    heard.unload();
    this.prepared = false;
  }
}

/** Goes from one sound to another over the steps of a fade. */
function blend(from: usize, to: usize, step: i32): void {
  const slope: f32 = 1 / <f32>(fadeSteps * stepFrames);
  const four = f32x4.splat(4 * slope);
  let share = f32x4.add(f32x4.splat(<f32>step / <f32>fadeSteps), f32x4(0, slope, 2 * slope, 3 * slope));
  for (const end = pointerTo(from, stepFrames); from < end; from += 16, to += 16) {
    const old = v128.load(from);
    v128.store(from, f32x4.add(old, f32x4.mul(share, f32x4.sub(v128.load(to), old))));
    share = f32x4.add(share, four);
  }
}
