import { allocate, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { BitReader } from './bit-reader';
import { crc8, crc16 } from './crc';
import { FrameHeader } from './frame-reader';
import { leftAndSide, sideAndRight } from './stereo-pair';
import { readSubframe } from './subframe-reader';

/** Zeros behind the input, which readers of whole words run into. */
const spareBytes = 64;

/** Reads the frames of a lossless stream, from wherever one begins. */
class Decoder {
  readonly input: usize;
  /** The last frame's samples, planar, as floats. */
  readonly output: usize;
  /** The difference of two channels where it has more bits than they have room for. */
  private wideSide: usize = 0;
  readonly header: FrameHeader = new FrameHeader();
  /** Where the last frame began, from the input's start. */
  frameStart: i32 = 0;
  private bits: BitReader = new BitReader();

  constructor(
    readonly inputBytes: i32,
    private channels: i32,
    private depth: i32,
    readonly longestBlock: i32,
  ) {
    this.input = allocate(inputBytes + spareBytes);
    this.output = allocate(4 * channels * longestBlock);
    if (depth == 32) this.wideSide = allocate(8 * longestBlock);
  }

  /** Reads the first whole frame from `at` on. Answers where it ends, or 0 when there is none. */
  read(at: i32, length: i32): i32 {
    const end = this.input + min(length, this.inputBytes);
    memory.fill(end, 0, spareBytes);
    for (let start = this.input + at; start + 2 < end; start++) {
      if (load<u8>(start) != 0xff || (load<u8>(start, 1) & 0xfe) != 0xf8) continue;
      const frameEnd = this.decode(start, end);
      if (frameEnd == 0) continue;
      this.frameStart = <i32>(start - this.input);
      return <i32>(frameEnd - this.input);
    }
    return 0;
  }

  /** Where the frame ends that begins at that byte; 0 when it is none, or damaged. */
  private decode(start: usize, end: usize): usize {
    const bits = this.bits;
    const header = this.header;
    bits.open(start, end);
    if (!header.read(bits) || header.channels != this.channels || header.frames > this.longestBlock) return 0;
    const soundStart = bits.align();
    if (soundStart > end || crc8(start, soundStart - 1) != load<u8>(soundStart - 1)) return 0;
    const depth = header.depth || this.depth;
    const stride = 4 * this.longestBlock;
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

  /** Makes left and right of their difference and one of them, or their middle, and floats of both. */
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

/** What a decoder needs at most beside its input and output, in bytes. */
const otherMemory = 1 << 16;
const mostChannels = 8;
const longestBlock = 65535;

/**
 * A decoder's handle, or 0 where memory has no room for it or the format none for such a stream. Takes as many bytes at
 * a time as the frames that belong together have.
 */
export function unflac_new(inputBytes: i32, channels: i32, depth: i32, blockFrames: i32): usize {
  const isPossible = channels >= 1 && channels <= mostChannels && depth >= 4 && depth <= 32;
  if (!isPossible || blockFrames < 1 || blockFrames > longestBlock || inputBytes < 0) return 0;
  if (!openInstance(inputBytes + 4 * (channels + 2) * blockFrames + otherMemory)) return 0;
  return closeInstance(new Decoder(inputBytes, channels, depth, blockFrames));
}

/** Where the stream's bytes go. */
export function unflac_input(decoder: Decoder): usize {
  return decoder.input;
}

/** Decodes the first whole frame behind `at` in `length` bytes of input. Answers where it ends, or 0 without one. */
export function unflac_read(decoder: Decoder, at: i32, length: i32): i32 {
  return decoder.read(at, length);
}

/** Where that frame begins in the input. */
export function unflac_start(decoder: Decoder): i32 {
  return decoder.frameStart;
}

/** Its first sample's place in the stream. */
export function unflac_position(decoder: Decoder): f64 {
  const header = decoder.header;
  return header.isSampleNumber ? header.number : header.number * decoder.longestBlock;
}

export function unflac_frames(decoder: Decoder): i32 {
  return decoder.header.frames;
}

/** Its samples as floats, each channel `blockFrames` after the one before. */
export function unflac_output(decoder: Decoder): usize {
  return decoder.output;
}

export function unflac_free(decoder: usize): void {
  freeInstance(decoder);
}
