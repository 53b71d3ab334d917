/** The bytes that follow a frame's number, by the codes of its block size and sample rate. */
const blockSizeBytes: Readonly<Record<number, number>> = { 6: 1, 7: 2 };
const sampleRateBytes: Readonly<Record<number, number>> = { 12: 1, 13: 2, 14: 2 };

/** Marks a frame whose number is that of its first sample. Otherwise frames are counted. */
const variableBlocks = 0xf9;

/**
 * The first sample's place in its stream of a FLAC frame that begins with these bytes. Recordings that were cut out of a
 * longer one don't begin with 0. Null when no frame begins here.
 */
export function readFlacPosition(bytes: Uint8Array, blockFrames: number): number | null {
  if (bytes[0] !== 0xff || (bytes[1] & 0xfe) !== 0xf8) return null;
  // Written like a character in UTF-8: the leading ones tell how many bytes there are.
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
