import { BitReader } from './bit-reader';
import { leftAndSide, middleAndSide, sideAndRight } from './stereo-pair';

/** The header of a frame, as `writeFrameHeader` writes it. */
export class FrameHeader {
  /** The index of the frame, or that of its first sample in streams with blocks of variable length. */
  number: f64 = 0;
  isSampleNumber: bool = false;
  frames: i32 = 0;
  /** The channel assignment: the number of channels less one, or a kind of stereo pair. */
  layout: i32 = 0;
  /** Bits per sample. 0: only the stream info has them. */
  depth: i32 = 0;

  get channels(): i32 {
    return this.layout < leftAndSide ? this.layout + 1 : 2;
  }

  /** The side signal has one bit more than the channels. */
  extraBits(channel: i32): i32 {
    if (this.layout == sideAndRight) return channel == 0 ? 1 : 0;
    return this.layout >= leftAndSide && channel == 1 ? 1 : 0;
  }

  /** Reads a header. False: it is invalid. */
  read(bits: BitReader): bool {
    if (bits.read(15) != 0x7ffc) return false;
    this.isSampleNumber = bits.read(1) == 1;
    const lengthCode = bits.read(4);
    const rateCode = bits.read(4);
    this.layout = bits.read(4);
    const depthCode = bits.read(3);
    if (bits.read(1) || lengthCode == 0 || rateCode == 15 || this.layout > middleAndSide || depthCode == 3) {
      return false;
    }
    this.depth = depthOf(depthCode);
    const leading = bits.read(8);
    const ones = clz(~(leading << 24));
    if (ones == 1 || ones > 7) return false;
    this.number = <f64>(leading & (0x7f >> ones));
    for (let more: u32 = 1; more < ones; more++) this.number = this.number * 64 + (bits.read(8) & 63);
    this.frames = lengthOf(lengthCode, bits);
    if (rateCode >= 12) bits.read(rateCode == 12 ? 8 : 16);
    // The CRC-8, which the decoder checks.
    bits.read(8);
    return true;
  }
}

function lengthOf(code: u32, bits: BitReader): i32 {
  if (code == 1) return 192;
  if (code < 6) return 144 << code;
  if (code == 6) return bits.read(8) + 1;
  if (code == 7) return bits.read(16) + 1;
  return 1 << code;
}

function depthOf(code: u32): i32 {
  switch (code) {
    case 1:
      return 8;
    case 2:
      return 12;
    case 4:
      return 16;
    case 5:
      return 20;
    case 6:
      return 24;
    case 7:
      return 32;
    default:
      return 0;
  }
}
