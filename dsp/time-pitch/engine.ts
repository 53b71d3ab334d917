import { admitSamples, copyFloats, pointerTo } from '../kit/floats';
import { closeInstance, openInstance } from '../kit/memory';
import { evenFrames, SpeedReader } from './speed-reader';
import { Tape } from './tape';

/** Changes the time or pitch of sound that streams through, and makes exactly as much of it as was asked for. */
export abstract class TimePitchEngine {
  protected input: Tape;
  protected finished: bool = false;
  private sent: i64 = 0;

  constructor(
    channels: i32,
    private reader: SpeedReader,
  ) {
    this.input = new Tape(channels);
  }

  /** Lets the pitch follow `count` pairs of an input frame and a ratio. */
  abstract follow(points: usize, count: i32): void;

  /** Prepares what the input known so far allows. */
  protected abstract prepare(): void;

  /** How many frames the input becomes. */
  protected abstract get total(): i64;

  /** The frames that can be heard now that this much around each is known. */
  protected abstract framesWithin(reach: f64): f64;

  /** Where on the lines a frame is heard. */
  protected abstract placeAt(frame: i64): f64;

  /** The highest speed at which the lines are read. */
  protected abstract get fastest(): f64;

  /** The tapes that are read, for the channels in turn. */
  protected abstract get lines(): i32;
  protected abstract line(index: i32): Tape;

  protected abstract forget(place: f64): void;

  push(samples: usize, frames: i32): void {
    openInstance(0, changetype<usize>(this));
    const end = this.input.end;
    this.input.extend(frames);
    for (let channel = 0; channel < this.input.channels; channel++) {
      const target = this.input.at(channel, end);
      copyFloats(target, pointerTo(samples, channel * frames), frames);
      admitSamples(target, frames);
    }
    this.prepare();
    closeInstance(this);
  }

  finish(): void {
    openInstance(0, changetype<usize>(this));
    this.finished = true;
    this.prepare();
    closeInstance(this);
  }

  /** How far around the place of a frame the lines are read, at most. */
  protected get reach(): f64 {
    return this.reader.reachAt(this.fastest) + this.fastest * evenFrames;
  }

  /** Frames that can be pulled. */
  get available(): i32 {
    if (this.finished) return <i32>(this.total - this.sent);
    return <i32>max<i64>(0, <i64>Math.floor(this.framesWithin(this.reach)) - this.sent);
  }

  /** Writes up to `most` frames, the channels `most` apart, and answers how many. */
  pull(out: usize, most: i32): i32 {
    openInstance(0, changetype<usize>(this));
    const count = min(most, this.available);
    for (let written = 0; written < count; ) {
      const offset = <i32>(this.sent % evenFrames);
      const frames = min(count - written, evenFrames - offset);
      this.read(pointerTo(out, written), pointerTo(0, most), offset, frames);
      written += frames;
      this.sent += frames;
    }
    this.forget(this.placeAt(this.sent) - this.reach);
    closeInstance(this);
    return count;
  }

  /** Reads within a run of frames at an even speed, of which `offset` have been sent. */
  private read(out: usize, stride: usize, offset: i32, frames: i32): void {
    const start = this.placeAt(this.sent - offset);
    const speed = (this.placeAt(this.sent - offset + evenFrames) - start) / evenFrames;
    for (let index = 0; index < this.lines; index++) {
      const line = this.line(index);
      this.reader.read(line, start + speed * offset, speed, out, stride, frames);
      out += stride * <usize>line.channels;
    }
  }
}

/** No pitch is moved further than this. */
const mostRatio: f64 = 64;

/** A ratio as callers give it, made safe. */
export function ratioFrom(value: f64): f64 {
  return isFinite(value) ? Math.min(mostRatio, Math.max(1 / mostRatio, value)) : 1;
}
