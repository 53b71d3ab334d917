import { type MpegFrame, sideInfoBytes } from './mpeg-frame';

const headerBytes = 4;
const checksumBytes = 2;

/** The valid maximum of big_values, the number of frequency pairs. */
const maxBigValues = 288;

/** Window switching is on, but the block type is that of normal windows, which the standard reserves. */
const invalidBlockType = 0b100;

/** The location of the audio data of an MP3 frame. */
export interface MpegSideInfo {
  /** The offset of the granules' side information. Zeros from here up to `end` give silence. */
  readonly start: number;
  /** The offset of the main data. */
  readonly end: number;
  /** The size of the bit reservoir that the frame uses: the bytes of its main data within previous frames. */
  readonly mainDataBegin: number;
}

/** Parses the side information of an MP3 frame. Null: invalid, and decoders would produce noise. */
export function readSideInfo(bytes: Uint8Array, frame: MpegFrame): MpegSideInfo | null {
  const infoStart = headerBytes + (bytes[1] & 1 ? 0 : checksumBytes);
  const end = infoStart + sideInfoBytes(frame);
  if (end > bytes.length) return null;
  const isMpeg1 = frame.version === 1;
  const mainDataBegin = readBits(bytes, 8 * infoStart, isMpeg1 ? 9 : 8);
  // The side information ends with a part for each granule and channel.
  const partBits = isMpeg1 ? 59 : 63;
  const parts = frame.channels * (isMpeg1 ? 2 : 1);
  let mainDataBits = 0;
  for (let part = 1; part <= parts; part++) {
    const at = 8 * end - part * partBits;
    const bigValues = readBits(bytes, at + 12, 9);
    const windowSwitching = readBits(bytes, at + (isMpeg1 ? 33 : 38), 3);
    if (bigValues > maxBigValues || windowSwitching === invalidBlockType) return null;
    mainDataBits += readBits(bytes, at, 12);
  }
  if (mainDataBits > 8 * (mainDataBegin + bytes.length - end)) return null;
  return { start: end - Math.ceil((parts * partBits) / 8), end, mainDataBegin };
}

/** Reads up to 16 bits at a bit offset. */
function readBits(bytes: Uint8Array, at: number, count: number): number {
  const byte = at >> 3;
  const word = (bytes[byte] << 16) | ((bytes[byte + 1] ?? 0) << 8) | (bytes[byte + 2] ?? 0);
  return (word >> (24 - (at & 7) - count)) & ((1 << count) - 1);
}
