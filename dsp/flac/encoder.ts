import { allocate, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { BitWriter } from './bit-writer';
import { effortOf, StereoSearch } from './effort';
import { writeFrameHeader } from './frame-header';
import { StereoPair } from './stereo-pair';
import { StreamInfo } from './stream-info';
import { Predictors, Subframe } from './subframe';

const maxRate = 1048575;
const maxChannels = 8;

/** The memory that an encoder needs at most, in bytes. */
const maxMemory = 4 << 20;

/** A FLAC encoder, which writes a stream block by block. */
class Encoder {
  readonly blockSize: i32;
  /** The next block: planar 32-bit samples. */
  readonly input: usize;
  readonly info: StreamInfo;
  readonly out: BitWriter;
  private blocks: i32 = 0;
  private isPart: bool = false;
  /** Encodes the channels one after the other, unless they are encoded as a pair. */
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
    // A channel is never larger than its uncompressed samples, and the estimated size of its Rice codes is exact to
    // less than that.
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
        this.single.load(this.input + channel * stride, frames, this.depth);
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

/** Returns the handle of a new encoder, or 0 for settings that the format does not support. */
export function flac_new(rate: i32, channels: i32, depth: i32, level: i32): usize {
  if (rate < 1 || rate > maxRate || channels < 1 || channels > maxChannels) return 0;
  if (depth < 8 || depth > 24 || !openInstance(maxMemory)) return 0;
  return closeInstance(new Encoder(rate, channels, depth, level));
}

export function flac_block_size(encoder: Encoder): i32 {
  return encoder.blockSize;
}

export function flac_input(encoder: Encoder): usize {
  return encoder.input;
}

/** Encodes the first `frames` frames of the input. Returns the size in bytes. */
export function flac_encode(encoder: Encoder, frames: i32): i32 {
  return frames > 0 ? encoder.encode(min(frames, encoder.blockSize)) : 0;
}

/**
 * Prepares one of several encoders that encode parts of a stream in parallel. Its part begins with that block.
 * `flac_streaminfo` comes from an encoder to which `flac_count` has reported all blocks in order.
 */
export function flac_start_part(encoder: Encoder, block: i32): void {
  encoder.startPart(block);
}

/**
 * Adds the first `frames` frames of the input to the stream info. Another encoder has encoded them to `bytes` bytes.
 */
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
