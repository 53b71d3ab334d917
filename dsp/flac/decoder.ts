import { allocate, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { BitReader } from './bit-reader';
import { crc8, crc16 } from './crc';
import { FrameHeader } from './frame-reader';
import { leftAndSide, sideAndRight } from './stereo-pair';
import { readSubframe } from './subframe-reader';

/** The number of zeros after the input, which `BitReader` needs. */
const paddingBytes = 64;

/** A FLAC decoder, which can start at any frame. */
class Decoder {
  readonly input: usize;
  /** The samples of the last frame, planar, as floats. */
  readonly output: usize;
  /** The side signal of 32-bit channels, which has 33 bits. */
  private wideSide: usize = 0;
  readonly header: FrameHeader = new FrameHeader();
  /** The offset of the last frame in the input. */
  frameStart: i32 = 0;
  private bits: BitReader = new BitReader();

  constructor(
    readonly inputBytes: i32,
    private channels: i32,
    private depth: i32,
    readonly maxBlockFrames: i32,
  ) {
    this.input = allocate(inputBytes + paddingBytes);
    this.output = allocate(4 * channels * maxBlockFrames);
    if (depth == 32) this.wideSide = allocate(8 * maxBlockFrames);
  }

  /** Decodes the first whole frame from `at` on. Returns the offset of its end, or 0 if there is none. */
  read(at: i32, length: i32): i32 {
    const end = this.input + min(length, this.inputBytes);
    memory.fill(end, 0, paddingBytes);
    for (let start = this.input + at; start + 2 < end; start++) {
      if (load<u8>(start) != 0xff || (load<u8>(start, 1) & 0xfe) != 0xf8) continue;
      const frameEnd = this.decode(start, end);
      if (frameEnd == 0) continue;
      this.frameStart = <i32>(start - this.input);
      return <i32>(frameEnd - this.input);
    }
    return 0;
  }

  /** Decodes the frame at an address. Returns the address of its end, or 0 if there is none or it is damaged. */
  private decode(start: usize, end: usize): usize {
    const bits = this.bits;
    const header = this.header;
    bits.open(start, end);
    if (!header.read(bits) || header.channels != this.channels || header.frames > this.maxBlockFrames)
      return 0;
    const soundStart = bits.align();
    if (soundStart > end || crc8(start, soundStart - 1) != load<u8>(soundStart - 1)) return 0;
    const depth = header.depth || this.depth;
    const stride = 4 * this.maxBlockFrames;
    for (let channel = 0; channel < this.channels; channel++) {
      const width = depth + header.extraBits(channel);
      const isRead =
        width > 32
          ? this.wideSide != 0 && readSubframe<i64>(bits, this.wideSide, header.frames, width)
          : readSubframe<i32>(bits, this.output + channel * stride, header.frames, width);
      if (!isRead) return 0;
    }
    const frameEnd = bits.align() + 2;
    if (frameEnd > end || crc16(start, frameEnd) != 0) return 0;
    const step = <f32>(1.0 / <f64>((<u64>1) << (depth - 1)));
    const sideAt = header.layout == sideAndRight ? 0 : stride;
    if (header.layout < leftAndSide) this.toFloats(stride, step);
    else if (depth == 32) this.pairToFloats<i64>(this.wideSide, stride, step);
    else this.pairToFloats<i32>(this.output + sideAt, stride, step);
    return frameEnd;
  }

  private toFloats(stride: i32, step: f32): void {
    const bytes = 4 * this.header.frames;
    for (let channel = 0; channel < this.channels; channel++) {
      const samples = this.output + channel * stride;
      for (let at = samples; at < samples + bytes; at += 4) store<f32>(at, <f32>load<i32>(at) * step);
    }
  }

  /** Converts two channels with a side signal to left and right floats. */
  private pairToFloats<Side>(sides: usize, stride: i32, step: f32): void {
    const layout = this.header.layout;
    const others = layout == sideAndRight ? this.output + stride : this.output;
    for (let i = 0; i < this.header.frames; i++) {
      const other = <Side>load<i32>(others + 4 * i);
      const side = load<Side>(sides + sizeof<Side>() * i);
      let left = other;
      let right = other;
      if (layout == leftAndSide) {
        right = other - side;
      } else if (layout == sideAndRight) {
        left = other + side;
      } else {
        const sum = (other << 1) | (side & 1);
        left = (sum + side) >> 1;
        right = (sum - side) >> 1;
      }
      const at = this.output + 4 * i;
      store<f32>(at, <f32>left * step);
      store<f32>(at + stride, <f32>right * step);
    }
  }
}

/** The memory that a decoder needs besides its input and output, in bytes. */
const otherMemory = 1 << 16;
const maxChannels = 8;
const formatMaxBlockFrames = 65535;

/**
 * Returns the handle of a new decoder, or 0 if the memory is full or the format does not support such a stream. The
 * input must have room for the largest frame.
 */
export function unflac_new(inputBytes: i32, channels: i32, depth: i32, blockFrames: i32): usize {
  const isPossible = channels >= 1 && channels <= maxChannels && depth >= 4 && depth <= 32;
  if (!isPossible || blockFrames < 1 || blockFrames > formatMaxBlockFrames || inputBytes < 0) return 0;
  if (!openInstance(inputBytes + 4 * (channels + 2) * blockFrames + otherMemory)) return 0;
  return closeInstance(new Decoder(inputBytes, channels, depth, blockFrames));
}

/** The address for the bytes of the stream. */
export function unflac_input(decoder: Decoder): usize {
  return decoder.input;
}

/**
 * Decodes the first whole frame from `at` on in `length` bytes of input. Returns the offset of its end, or 0 if there
 * is none.
 */
export function unflac_read(decoder: Decoder, at: i32, length: i32): i32 {
  return decoder.read(at, length);
}

/** The offset of that frame in the input. */
export function unflac_start(decoder: Decoder): i32 {
  return decoder.frameStart;
}

/** The position of the frame's first sample in the stream. */
export function unflac_position(decoder: Decoder): f64 {
  const header = decoder.header;
  return header.isSampleNumber ? header.number : header.number * decoder.maxBlockFrames;
}

export function unflac_frames(decoder: Decoder): i32 {
  return decoder.header.frames;
}

/** The samples of the frame as floats. Channels are `blockFrames` samples apart. */
export function unflac_output(decoder: Decoder): usize {
  return decoder.output;
}

export function unflac_free(decoder: usize): void {
  freeInstance(decoder);
}
