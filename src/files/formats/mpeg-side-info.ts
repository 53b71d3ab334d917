import { type MpegFrame, sideInfoBytes } from './mpeg-frame';

const headerBytes = 4;
const checksumBytes = 2;

/** A frame holds no more pairs of frequencies. */
const maxBigValues = 288;

/** A window other than the usual one, and then the usual one. */
const invalidBlockType = 0b100;

/** Where the sound of an MP3 frame lies. */
export interface MpegSideInfo {
  /** The side information lies from here up to `end`. Filled with zeros, it gives silence. */
  readonly start: number;
  /** Where the main data of the frame begins. */
  readonly end: number;
  /** The bit reservoir: how many bytes earlier its own main data begins, within previous frames. */
  readonly mainDataBegin: number;
}

/** Null for a frame with a valid header but impossible side information, which decoders would turn into noise. */
export function readSideInfo(bytes: Uint8Array, frame: MpegFrame): MpegSideInfo | null {
  const infoStart = headerBytes + (bytes[1] & 1 ? 0 : checksumBytes);
  const end = infoStart + sideInfoBytes(frame);
  if (end > bytes.length) return null;
  const isFull = frame.version === 1;
  const mainDataBegin = readBits(bytes, 8 * infoStart, isFull ? 9 : 8);
  // One part for each channel, and for each half of a full frame, stands at the end.
  const partBits = isFull ? 59 : 63;
  const parts = frame.channels * (isFull ? 2 : 1);
  let soundBits = 0;
  for (let part = 1; part <= parts; part++) {
    const at = 8 * end - part * partBits;
    const bigValues = readBits(bytes, at + 12, 9);
    const window = readBits(bytes, at + (isFull ? 33 : 38), 3);
    if (bigValues > maxBigValues || window === invalidBlockType) return null;
    soundBits += readBits(bytes, at, 12);
  }
  if (soundBits > 8 * (mainDataBegin + bytes.length - end)) return null;
  return { start: end - Math.ceil((parts * partBits) / 8), end, mainDataBegin };
}

/** Up to 16 bits from any bit on. */
function readBits(bytes: Uint8Array, at: number, count: number): number {
  const byte = at >> 3;
  const word = (bytes[byte] << 16) | ((bytes[byte + 1] ?? 0) << 8) | (bytes[byte + 2] ?? 0);
  return (word >> (24 - (at & 7) - count)) & ((1 << count) - 1);
}
