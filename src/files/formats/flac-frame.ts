/** The sizes of optional header fields, by the codes of the block size and sample rate. */
const blockSizeBytes: Readonly<Record<number, number>> = { 6: 1, 7: 2 };
const sampleRateBytes: Readonly<Record<number, number>> = { 12: 1, 13: 2, 14: 2 };

/** The second byte of frames with variable block size, which contain a sample number instead of a frame number. */
const variableBlocks = 0xf9;

/**
 * Parses a FLAC frame header, and returns the position of its first sample. Recordings that were cut from longer ones
 * don't start at 0. Null: no valid frame header.
 */
export function readFlacPosition(bytes: Uint8Array, blockFrames: number): number | null {
  if (bytes[0] !== 0xff || (bytes[1] & 0xfe) !== 0xf8) return null;
  // Encoded like UTF-8: the number of leading ones is the number of bytes.
  const ones = Math.clz32(~(bytes[4] << 24));
  const numberBytes = Math.max(1, ones);
  let number = bytes[4] & (0x7f >> ones);
  for (let i = 1; i < numberBytes; i++) number = number * 64 + (bytes[4 + i] & 63);
  const extra = (blockSizeBytes[bytes[2] >> 4] ?? 0) + (sampleRateBytes[bytes[2] & 15] ?? 0);
  const end = 4 + numberBytes + extra;
  if (end >= bytes.length || crc8(bytes.subarray(0, end)) !== bytes[end]) return null;
  return bytes[1] === variableBlocks ? number : number * blockFrames;
}

function crc8(bytes: Uint8Array): number {
  let sum = 0;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit++) sum = ((sum << 1) ^ (sum & 0x80 ? 0x07 : 0)) & 0xff;
  }
  return sum;
}
