/** The bytes that follow a frame's number, by the codes of its block size and sample rate. */
const blockSizeBytes: Readonly<Record<number, number>> = { 6: 1, 7: 2 };
const sampleRateBytes: Readonly<Record<number, number>> = { 12: 1, 13: 2, 14: 2 };

/**
 * One of the first frames among these bytes of a FLAC file, and its number. Only frames of one size are found, as
 * encoders write them. The next frame must follow: a single header may be chance.
 */
export function findFlacFrame(bytes: Uint8Array): { at: number; number: number } | null {
  let found = { at: -1, number: -2 };
  for (let at = bytes.indexOf(0xff); at >= 0; at = bytes.indexOf(0xff, at + 1)) {
    const number = bytes[at + 1] === 0xf8 ? frameNumber(bytes, at) : -1;
    if (number < 0) continue;
    if (number === found.number + 1) return found;
    found = { at, number };
  }
  return null;
}

/** The number of the frame that begins at that byte, or -1 when none does. */
function frameNumber(bytes: Uint8Array, at: number): number {
  const numberAt = at + 4;
  // Written like a character in UTF-8: the leading ones tell how many bytes there are.
  const ones = Math.clz32(~(bytes[numberAt] << 24));
  const numberBytes = Math.max(1, ones);
  let number = bytes[numberAt] & (0x7f >> ones);
  for (let i = 1; i < numberBytes; i++) number = number * 64 + (bytes[numberAt + i] & 63);
  const extra = (blockSizeBytes[bytes[at + 2] >> 4] ?? 0) + (sampleRateBytes[bytes[at + 2] & 15] ?? 0);
  const end = numberAt + numberBytes + extra;
  return end < bytes.length && checksum(bytes.subarray(at, end)) === bytes[end] ? number : -1;
}

function checksum(bytes: Uint8Array): number {
  let sum = 0;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit++) sum = ((sum << 1) ^ (sum & 0x80 ? 0x07 : 0)) & 0xff;
  }
  return sum;
}
