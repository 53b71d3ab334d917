import { BitReader } from './bit-reader';
import { leftAndSide, middleAndSide, sideAndRight } from './stereo-pair';

/** What a frame says about itself, as `writeFrameHeader` writes it. */
export class FrameHeader {
  /** Of the frame among others, or of its first sample where frames differ in length. */
  number: f64 = 0;
  isSampleNumber: bool = false;
  frames: i32 = 0;
  /** The count of channels less one, or one of the ways to store a stereo pair. */
  layout: i32 = 0;
  /** Bits a sample; 0 where only the stream has them. */
  depth: i32 = 0;

  get channels(): i32 {
    return this.layout < leftAndSide ? this.layout + 1 : 2;
  }

  /** The difference of two channels takes one bit more than they do. */
  extraBits(channel: i32): i32 {
    if (this.layout == sideAndRight) return channel == 0 ? 1 : 0;
    return this.layout >= leftAndSide && channel == 1 ? 1 : 0;
  }

  /** Answers whether there can be such a frame. */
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
    // The header's checksum.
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
