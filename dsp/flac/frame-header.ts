import { BitWriter } from './bit-writer';
import { crc8 } from './crc';

/**
 * Writes the header of a frame. `layout` is the channel assignment: the number of channels less one, or a kind of
 * stereo pair.
 */
export function writeFrameHeader(
  out: BitWriter,
  index: i32,
  frames: i32,
  rate: i32,
  layout: i32,
  depth: i32,
): void {
  const rateCode = codeOfRate(rate);
  out.write(0xfff8, 16);
  out.write(7, 4);
  out.write(rateCode, 4);
  out.write(layout, 4);
  out.write(codeOfDepth(depth), 3);
  out.write(0, 1);
  writeIndex(out, index);
  out.write(frames - 1, 16);
  if (rateCode == 12) out.write(rate / 1000, 8);
  else if (rateCode == 13) out.write(rate, 16);
  else if (rateCode == 14) out.write(rate / 10, 16);
  out.write(crc8(out.start, out.start + out.length), 8);
}

/**
 * Returns 12, 13 or 14 for a rate that follows in kHz, in Hz or in tens of Hz, and 0 for one that only the stream info
 * has.
 */
function codeOfRate(rate: i32): i32 {
  switch (rate) {
    case 88200:
      return 1;
    case 176400:
      return 2;
    case 192000:
      return 3;
    case 8000:
      return 4;
    case 16000:
      return 5;
    case 22050:
      return 6;
    case 24000:
      return 7;
    case 32000:
      return 8;
    case 44100:
      return 9;
    case 48000:
      return 10;
    case 96000:
      return 11;
  }
  if (rate % 1000 == 0 && rate <= 255000) return 12;
  if (rate < 65536) return 13;
  return rate % 10 == 0 && rate <= 655350 ? 14 : 0;
}

/** Returns 0 for a depth that only the stream info has. */
function codeOfDepth(depth: i32): i32 {
  switch (depth) {
    case 8:
      return 1;
    case 12:
      return 2;
    case 16:
      return 4;
    case 20:
      return 5;
    case 24:
      return 6;
    default:
      return 0;
  }
}

/** Writes the index of the block in the variable-length code of UTF-8. */
function writeIndex(out: BitWriter, index: i32): void {
  if (index < 0x80) {
    out.write(index, 8);
    return;
  }
  let following = 1;
  while (index >> (5 * following + 6)) following++;
  out.write((4 << following) - 2, following + 2);
  out.write(index >> (6 * following), 6 - following);
  while (following-- > 0) {
    out.write(2, 2);
    out.write(index >> (6 * following), 6);
  }
}
