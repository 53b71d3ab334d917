import { allocate } from '../kit/memory';
import { BitWriter } from './bit-writer';
import { Md5 } from './md5';

const infoBytes = 34;

/** The STREAMINFO block: the format, the length, and the MD5 digest of all samples. */
export class StreamInfo {
  private frames: u64 = 0;
  private minBlockBytes: i32 = 0;
  private maxBlockBytes: i32 = 0;
  private digest: Md5 = new Md5();
  private block: BitWriter = new BitWriter(infoBytes);
  /** A block of interleaved little-endian samples, as the digest covers them. */
  private interleaved: usize;

  constructor(
    private rate: i32,
    private channels: i32,
    private depth: i32,
    private blockSize: i32,
  ) {
    this.interleaved = allocate(channels * blockSize * 3 + 4);
  }

  /** Adds a block of planar samples. */
  addSamples(samples: usize, frames: i32): void {
    const width = (this.depth + 7) >> 3;
    const stride = 4 * this.blockSize;
    const end = this.channels * stride;
    let to = this.interleaved;
    for (let frame = 0; frame < frames; frame++, samples += 4) {
      for (let channel = 0; channel < end; channel += stride, to += width) {
        // The next sample overwrites the excess bytes.
        store<i32>(to, load<i32>(samples + channel));
      }
    }
    this.digest.add(this.interleaved, to);
    this.frames += frames;
  }

  /** Adds the size of an encoded block. */
  addBytes(bytes: i32): void {
    this.minBlockBytes = this.minBlockBytes == 0 ? bytes : min(this.minBlockBytes, bytes);
    this.maxBlockBytes = max(this.maxBlockBytes, bytes);
  }

  /** Writes the block as of now, and returns its address. */
  write(): usize {
    const block = this.block;
    block.restart();
    block.write(this.blockSize, 16);
    block.write(this.blockSize, 16);
    block.write(this.minBlockBytes, 24);
    block.write(this.maxBlockBytes, 24);
    block.write(this.rate, 20);
    block.write(this.channels - 1, 3);
    block.write(this.depth - 1, 5);
    // A length that doesn't fit in 36 bits is given as unknown.
    block.write(this.frames >> 36 ? 0 : this.frames, 36);
    this.digest.write(block.start + block.length);
    return block.start;
  }
}
