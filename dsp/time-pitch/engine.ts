import { copyFloats, pointerTo, sanitizeSamples } from '../kit/floats';
import { closeInstance, openInstance } from '../kit/memory';
import { StreamBuffer } from './stream-buffer';
import { segmentFrames, VariableResampler } from './variable-resampler';

/** Changes the duration or pitch of an audio stream. The output has exactly the requested length. */
export abstract class TimePitchEngine {
  protected input: StreamBuffer;
  protected finished: bool = false;
  private sent: i64 = 0;

  constructor(
    channels: i32,
    private resampler: VariableResampler,
  ) {
    this.input = new StreamBuffer(channels);
  }

  /** Sets a pitch curve of `count` points, each an input frame and a ratio. */
  abstract setCurve(points: usize, count: i32): void;

  /** Processes the input as far as it has arrived. */
  protected abstract processInput(): void;

  protected abstract get outputLength(): i64;

  /** The number of output frames that can be rendered if each needs `margin` source samples on both sides. */
  protected abstract completeFrames(margin: f64): f64;

  /** The position of an output frame in the sources. */
  protected abstract positionAt(frame: i64): f64;

  /** The highest speed at which the sources are resampled. */
  protected abstract get maxSpeed(): f64;

  /** The buffers that the output is resampled from, in the order of their channels. */
  protected abstract get sourceCount(): i32;
  protected abstract source(index: i32): StreamBuffer;

  protected abstract discardBefore(position: f64): void;

  push(samples: usize, frames: i32): void {
    openInstance(0, changetype<usize>(this));
    const end = this.input.end;
    this.input.extend(frames);
    for (let channel = 0; channel < this.input.channels; channel++) {
      const target = this.input.pointerAt(channel, end);
      copyFloats(target, pointerTo(samples, channel * frames), frames);
      sanitizeSamples(target, frames);
    }
    this.processInput();
    closeInstance(this);
  }

  finish(): void {
    openInstance(0, changetype<usize>(this));
    this.finished = true;
    this.processInput();
    closeInstance(this);
  }

  /** The maximum distance between a frame's position and the samples that it is interpolated from. */
  protected get margin(): f64 {
    return this.resampler.halfWidthAt(this.maxSpeed) + this.maxSpeed * segmentFrames;
  }

  /** The number of frames that can be pulled. */
  get available(): i32 {
    if (this.finished) return <i32>(this.outputLength - this.sent);
    return <i32>max<i64>(0, <i64>Math.floor(this.completeFrames(this.margin)) - this.sent);
  }

  /** Writes up to `maxFrames` frames, with that distance between the channels. Returns their number. */
  pull(out: usize, maxFrames: i32): i32 {
    openInstance(0, changetype<usize>(this));
    const count = min(maxFrames, this.available);
    for (let written = 0; written < count; ) {
      const offset = <i32>(this.sent % segmentFrames);
      const frames = min(count - written, segmentFrames - offset);
      this.resample(pointerTo(out, written), pointerTo(0, maxFrames), offset, frames);
      written += frames;
      this.sent += frames;
    }
    this.discardBefore(this.positionAt(this.sent) - this.margin);
    closeInstance(this);
    return count;
  }

  /** Resamples frames of one segment, of which `offset` have been sent. */
  private resample(out: usize, stride: usize, offset: i32, frames: i32): void {
    const start = this.positionAt(this.sent - offset);
    const speed = (this.positionAt(this.sent - offset + segmentFrames) - start) / segmentFrames;
    for (let index = 0; index < this.sourceCount; index++) {
      const source = this.source(index);
      this.resampler.read(source, start + speed * offset, speed, out, stride, frames);
      out += stride * <usize>source.channels;
    }
  }
}

/** The limit for pitch ratios. */
const maxRatio: f64 = 64;

/** Limits a caller's ratio. Invalid ones become 1. */
export function clampRatio(value: f64): f64 {
  return isFinite(value) ? Math.min(maxRatio, Math.max(1 / maxRatio, value)) : 1;
}
