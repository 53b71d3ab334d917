import { allocate, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { BitWriter } from './bit-writer';
import { writeFrameHeader } from './frame-header';
import { effortOf, StereoSearch } from './levels';
import { StereoPair } from './stereo-pair';
import { StreamInfo } from './stream-info';
import { Predictors, Subframe } from './subframe';

const highestRate = 1048575;
const mostChannels = 8;

/** What an encoder needs at most, in bytes. */
const mostMemory = 4 << 20;

/** A lossless stream, written block by block. */
class Encoder {
  readonly blockSize: i32;
  /** The next block: planar 32-bit samples. */
  readonly input: usize;
  readonly info: StreamInfo;
  readonly out: BitWriter;
  private blocks: i32 = 0;
  private isPart: bool = false;
  /** Takes the channels one after the other, unless they are stored as a pair. */
  private single: Subframe;
  private pair: StereoPair | null = null;

  constructor(
    private rate: i32,
    private channels: i32,
    private depth: i32,
    level: i32,
  ) {
    const effort = effortOf(level);
    const predictors = new Predictors(effort);
    this.blockSize = effort.blockSize;
    this.input = allocate(4 * (channels * effort.blockSize + 4));
    this.info = new StreamInfo(rate, channels, depth, effort.blockSize);
    // No channel takes more than its samples as they are, and Rice codes miss their estimate by less than that.
    this.out = new BitWriter(channels * effort.blockSize * 5 + 64);
    this.single = new Subframe(predictors);
    if (channels == 2 && effort.stereo != StereoSearch.Off) this.pair = new StereoPair(predictors);
  }

  encode(frames: i32): i32 {
    const out = this.out;
    const pair = this.pair;
    const stride = 4 * this.blockSize;
    if (!this.isPart) this.info.addSamples(this.input, frames);
    out.restart();
    if (pair) {
      const layout = pair.fit(this.input, this.input + stride, frames, this.depth);
      writeFrameHeader(out, this.blocks, frames, this.rate, layout, this.depth);
      pair.write(out);
    } else {
      writeFrameHeader(out, this.blocks, frames, this.rate, this.channels - 1, this.depth);
      for (let channel = 0; channel < this.channels; channel++) {
        this.single.take(this.input + channel * stride, frames, this.depth);
        this.single.fit();
        this.single.write(out);
      }
    }
    out.align();
    out.write(out.checksum(), 16);
    this.info.addBytes(out.length);
    this.blocks++;
    return out.length;
  }

  startPart(block: i32): void {
    this.blocks = block;
    this.isPart = true;
  }
}

/** An encoder's handle, or 0 for settings that the format has no place for. */
export function flac_new(rate: i32, channels: i32, depth: i32, level: i32): usize {
  if (rate < 1 || rate > highestRate || channels < 1 || channels > mostChannels) return 0;
  if (depth < 8 || depth > 24 || !openInstance(mostMemory)) return 0;
  return closeInstance(new Encoder(rate, channels, depth, level));
}

export function flac_block_size(encoder: Encoder): i32 {
  return encoder.blockSize;
}

export function flac_input(encoder: Encoder): usize {
  return encoder.input;
}

/** Encodes the first `frames` frames of the input, and answers how many bytes they take. */
export function flac_encode(encoder: Encoder, frames: i32): i32 {
  return frames > 0 ? encoder.encode(min(frames, encoder.blockSize)) : 0;
}

/**
 * Makes this encoder one of several that encode parts of a stream side by side. Its own begins with that block. What
 * `flac_streaminfo` tells comes from an encoder that counts in the blocks of them all, in order.
 */
export function flac_start_part(encoder: Encoder, block: i32): void {
  encoder.startPart(block);
}

/** Counts in the first `frames` frames of the input, which another encoder has put into `bytes` bytes. */
export function flac_count(encoder: Encoder, frames: i32, bytes: i32): void {
  encoder.info.addSamples(encoder.input, min(frames, encoder.blockSize));
  encoder.info.addBytes(bytes);
}

export function flac_output(encoder: Encoder): usize {
  return encoder.out.start;
}

export function flac_streaminfo(encoder: Encoder): usize {
  return encoder.info.write();
}

export function flac_free(encoder: usize): void {
  freeInstance(encoder);
}
